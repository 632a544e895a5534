/*
 * Compares the HTML that `markdownToHtml` returns with expected results, using the default
 * conversion for pages. The first table pairs small Markdown texts with their exact output. The
 * second test puts the result for one long text into a DOM element, reads back which elements took
 * over the ids of the block markers, and checks that the markers are gone from the text. The last
 * table checks when lines between two `---` at the start become a code block.
 */
import { expect, test } from 'vitest'
import { markdownToHtml } from './markdownToHtml'

/**
 * Shared by the note link and embed cases and by the embed in the marker test.
 */
const id = '0a1b2c3d-1111-4222-8333-444455556666'

// Each row holds a name, the Markdown and the HTML. The strings must be identical, so the order of
// attributes, entities and remaining line breaks count too: a line break in a formula is `&#10;`
// in the attribute but stays a line break in the element.
test.each([
  ['blocks', '# T #\n\na\n=\n\nx  \ny\n\n***', '<h1>T</h1><h1>a</h1><p>x<br>y</p><hr>'],
  [
    'marks',
    '*a* **b** ~~c~~ ==d== \\*e\\* &amp; <u>f</u>',
    '<p><em>a</em> <strong>b</strong> <s>c</s> <mark>d</mark> *e* &amp; <u>f</u></p>',
  ],
  [
    'links and pictures',
    '[a](x "t") ![b\\_c](<y z>) <https://q.w> www.a.b or c@d.e',
    '<p><a href="x" title="t">a</a> <img src="y z" alt="b_c"> <a href="https://q.w">https://q.w</a> <a href="https://www.a.b">www.a.b</a> or <a href="mailto:c@d.e">c@d.e</a></p>',
  ],
  [
    'a URL as link text, as other programs write it',
    '[https://a.example/x\\_](https://a.example/x_)',
    '<p><a href="https://a.example/x_">https://a.example/x_</a></p>',
  ],
  ['brackets without a URL', '[now] read', '<p>[now] read</p>'],
  [
    'code',
    '```js x\n<a>\n```\n\n    b',
    '<pre><code class="language-js x">&lt;a&gt;</code></pre><pre><code>b</code></pre>',
  ],
  ['code spans', '`a  b` `` `c` `` `$d$ [^1]`', '<p><code>a  b</code> <code>`c`</code> <code>$d$ [^1]</code></p>'],
  ['ordered lists', '3. a\n4. b', '<ol start="3"><li><p>a</p></li><li><p>b</p></li></ol>'],
  [
    'task lists',
    '- [x] **a**\n- [ ] b [x]\n  - c',
    '<ul data-type="taskList"><li data-type="taskItem" data-checked="true"><p><strong>a</strong></p></li><li data-type="taskItem" data-checked="false"><p>b [x]</p><ul><li><p>c</p></li></ul></li></ul>',
  ],
  [
    'lists with some check boxes',
    '3. a\n4. [x] **b**\n5. c',
    '<ol start="3"><li><p>a</p></li></ol><ul data-type="taskList"><li data-type="taskItem" data-checked="true"><p><strong>b</strong></p></li></ul><ol start="5"><li><p>c</p></li></ol>',
  ],
  [
    'tables, empty cells included',
    '| a | b | c |\n| - | - | - |\n| 1 |  | `x\\|y` |\n| 2 |',
    '<table><thead><tr><th>a</th><th>b</th><th>c</th></tr></thead><tbody><tr><td>1</td><td></td><td><code>x|y</code></td></tr><tr><td>2</td><td></td><td></td></tr></tbody></table>',
  ],
  ['hidden comments', 'a <!-- b --> c\n\n<!-- d -->\n\ne', '<p>a  c</p><p>e</p>'],
  ['hidden attribute lists', '# a\n\n{: id="x"}\n\nb', '<h1>a</h1><p>b</p>'],
  ['HTML blocks', '<p style="text-align:center">**a**</p>', '<p style="text-align:center">**a**</p>'],
  [
    'formulas',
    'a $x_1$ 5$ b$c$\n\n$$\ny "\nz\n$$',
    '<p>a <span data-math-inline="true" data-latex="x_1">$x_1$</span> 5$ b$c$</p><div data-math-block="true" data-latex="y &quot;&#10;z">$$y &quot;\nz$$</div>',
  ],
  [
    'prices instead of formulas',
    '$5 or US$ 6, $x + A$ b',
    '<p>$5 or US$ 6, <span data-math-inline="true" data-latex="x + A">$x + A$</span> b</p>',
  ],
  ['an unclosed formula', '$$ a\n\n*b*', '<p>$$ a</p><p><em>b</em></p>'],
  [
    'footnotes',
    'a[^1]\n[^1]: one $x$\n    two\nb',
    '<p>a<sup data-footnote-ref="1" data-footnote-identifier="1">[1]</sup></p><div data-footnote-def="1" data-footnote-identifier="1" data-footnote-content="one $x$&#10;two">[1] one <span data-math-inline="true" data-latex="x">$x$</span>\ntwo</div><p>b</p>',
  ],
  [
    'note links and embeds',
    `[[note:${id}|*a*]]\n\n![[note:${id}#blk:blk_1]]`,
    `<p><a href="note:${id}" data-sorna-title-mode="alias" rel="noopener noreferrer nofollow sorna-title-alias">*a*</a></p><div data-sorna-block-embed="note:${id}#blk:blk_1"></div>`,
  ],
  [
    'videos without their link line',
    '> <div data-video-platform="file" data-src="a"></div>\n>\n> [🎬 视频链接](a)\n>\n> b',
    '<blockquote><div data-video-platform="file" data-src="a"></div><p>b</p></blockquote>',
  ],
])('%s', (_, markdown, html) => expect(markdownToHtml(markdown)).toBe(html))

test("assigns each marker's id to its block, and removes the marker", () => {
  // Blank lines separate the entries. After the code fence and the table, the marker follows on
  // the next line without a blank one, and must still reach that block. The last two digits
  // identify each marker in the expected list.
  const markdown = [
    '## T ^blk_000001',
    'a\nb ^blk_000002',
    '- c ^blk_000003\n  - d ^blk_000004',
    '- [x] e ^blk_000005',
    '```\n^blk_nocode\n```\n^blk_000006',
    '> f ^blk_000007\n>\n> g ^blk_000008',
    '> - h ^blk_000009\n>\n> ^blk_000010',
    '| i |\n| - |\n| j |\n^blk_000011',
    '$$\nk\n$$ ^blk_000012',
    `![[note:${id}#blk:blk_1]] ^blk_000013`,
    '<div>l</div> ^blk_000014',
  ].join('\n\n')
  // A real element is needed to query the owners and to read the text without attributes, where
  // the ids remain.
  const page = document.createElement('div')
  page.innerHTML = markdownToHtml(markdown)
  const owners = [...page.querySelectorAll<HTMLElement>('[data-block-id]')]
  // `querySelectorAll` returns document order, so an outer element precedes its content: quote 08
  // comes before its first paragraph 07, and quote 10 before list item 09.
  expect(owners.map((owner) => `${owner.dataset.blockId?.slice(-2)} ${owner.localName}`)).toEqual([
    '01 h2',
    '02 p',
    '03 li',
    '04 li',
    '05 li',
    '06 pre',
    '08 blockquote',
    '07 p',
    '10 blockquote',
    '09 li',
    '11 table',
    '12 div',
    '13 div',
    '14 div',
  ])
  // Text in a code block isn't a marker, so this one must survive, and no other.
  expect(page.textContent?.match(/\^blk_.{6}/g)).toEqual(['^blk_nocode'])
})

// `isCode` tells whether the settings are expected to become a code block. The last two rows
// contain colons as well, but are ordinary text.
test.each([
  ['标签: 花园\n作者: 安娜\n', true],
  ['Date read: 2024-05-01\ntags:\n  - a\n- b\n', true],
  ['# from the shelf\nauthor: Anna\n', true],
  ['# Shopping\n\nDon’t forget: milk\n', false],
  ['What I said: go home\nand he went\n', false],
])('turns front matter into code, but not other text between rules: %s', (settings, isCode) => {
  // The code block must be the very first output, as the settings are at the start of the text.
  expect(markdownToHtml(`---\n${settings}---\n\nText`).startsWith('<pre>')).toBe(isCode)
})
