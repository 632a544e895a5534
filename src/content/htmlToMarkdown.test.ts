/*
 * Compares the Markdown written for pieces of HTML with the exact expected text, including blank
 * lines, escapes and block ids. Two further tests cover the stricter escaping for files, and a
 * round trip from rich text through Markdown and back.
 */
import { expect, test } from 'vitest'
import { markdownToTiptapJSON, tiptapJsonToMarkdown } from './contentFormat'
import { htmlToMarkdown } from './htmlToMarkdown'

/**
 * Target of the links below, which differ only in `rel` and text. The link text is kept after `|`,
 * unless `rel` marks the title as automatic; then the id stands alone. A `]` in the text is
 * escaped, as it could end the link early.
 */
const id = 'note:0a1b2c3d-1111-4222-8333-444455556666'

// Several results avoid a second meaning in Markdown. Code with four backticks gets a fence of
// five. A task list after a bullet list uses `*`, because a different sign starts a new list.
// `Go!` before a link gets a backslash, since `![` would start an image. Blank lines in a table
// kept as HTML become `&#10;`, because a real one could end the HTML block. Styles without a
// Markdown form stay as HTML.
test.each([
  ['<p style="text-align: Center">a <b>b</b></p>', '<p style="text-align:center">a <b>b</b></p>'],
  ['<h2 style="text-align:right">a</h2>', '<h2 style="text-align:right">a</h2>'],
  ['<p style="text-align:center" data-block-id="blk_1">a</p>', '<p style="text-align:center">a</p>\n^blk_1'],
  [
    '<p>a <mark>b</mark> <mark style="background-color: red; x: y">c</mark></p>',
    'a ==b== <mark data-color="red" style="background-color:red">c</mark>',
  ],
  [
    '<p><span style="background-color:red">a</span> <span style="color:#111;font-size:20px">b</span></p>',
    'a <span style="font-size:20px;color:#111">b</span>',
  ],
  [
    '<img src="a" alt="b" style="width: 320px"><img src="a" width="x"><img src="a" alt="b">',
    '<img src="a" alt="b" width="320" />\n\n<img src="a" alt="" />\n\n![b](a)',
  ],
  [
    '<p>x <img src="a" data-image-rotation="90" style="transform:rotate(90deg);"></p>',
    'x <img src="a" data-image-rotation="90" style="transform:rotate(90deg);">',
  ],
  [
    `<p><a href="${id}" rel="nofollow sorna-title-alias"> Plan [1] </a> <a href="${id}">x</a> <a href="${id}" rel="sorna-title-auto">Its title</a></p>`,
    `[[${id}|Plan [1\\]]] [[${id}|x]] [[${id}]]`,
  ],
  [`<div data-sorna-block-embed="${id}"></div><span data-math-inline data-latex="x"></span>`, `![[${id}]]\n\n$x$`],
  ['<pre data-block-id="blk_1"><code class="language-js">a ````\n</code></pre>', '`````js\na ````\n`````\n^blk_1'],
  [
    '<ol><li data-block-id="blk_1"><p>a</p></li><li data-block-id="blk_2"><p>b</p><p>c</p></li></ol>',
    '1. a ^blk_1\n1. b ^blk_2\n\n   c',
  ],
  [
    '<ul><li>a</li></ul><ul data-type="taskList"><li data-type="taskItem" data-checked="true">b</li></ul>',
    '- a\n\n* [x] b',
  ],
  [
    '<ul><li>a\u2028b</li></ul><blockquote><p>c\u2029d</p></blockquote><ul><li>e</li><ul><li>f\u2028g</li></ul></ul>',
    '- a\u2028b\n\n> c\u2029d\n\n- e\n  - f\u2028g',
  ],
  ['<ul><li>a<br>b<ul><li>c</li></ul></li></ul>', '- a  \n  b\n  - c'],
  [
    '<blockquote data-block-id="blk_q"><p data-block-id="blk_1">a</p><p data-block-id="blk_2">b</p></blockquote>',
    '> a ^blk_1\n>\n> b ^blk_q',
  ],
  [
    '<table><tr><th>a</th></tr><tr><td><p data-block-id="blk_1">b|c<br>d</p></td></tr></table>',
    '| a |\n| --- |\n| b\\|c<br>d |',
  ],
  [
    '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td></td></tr></table>',
    '|  |  |\n| --- | --- |\n| a | b |\n| c |  |',
  ],
  [
    '<table><tr><td>a\n\n<pre>b\n\nc</pre></td></tr></table>',
    '<table><tbody><tr><td>a&#10;&#10;<pre>b&#10;&#10;c</pre></td></tr></tbody></table>',
  ],
  ['<p>Now!</p><p>Go!<a href="/a">b</a></p><p>Oh!<br><a href="/a">c</a></p>', 'Now!\n\nGo\\![b](/a)\n\nOh!  \n[c](/a)'],
  ['<div>a<p>b</p><section>c <del>d</del></section></div><p> </p><style>e</style>', 'a\n\nb\n\nc ~~d~~'],
])('converts %s', (html, markdown) => expect(htmlToMarkdown(html)).toBe(markdown))

test('escapes brackets in files that would start a link definition or footnote', () => {
  const html = '<p>[Anna] and [Ben] met</p><p>[Anna]: Hello</p><ul><li>[张三]: 你好</li></ul><p>C:\\[^1]</p>'
  // Only the brackets that could be misread are escaped: `[Anna]:` at the start of a paragraph or
  // list item, and `[^1]` anywhere. `[Anna] and` stays unchanged. In the last paragraph the
  // backslash of the text is doubled first and the bracket then gets its own, which makes three.
  const written = '[Anna] and [Ben] met\n\n\\[Anna]: Hello\n\n- \\[张三]: 你好\n\nC:\\\\\\[^1]'
  expect(htmlToMarkdown(html, { isForFiles: true })).toBe(written)
})

test('preserves consecutive blanks in Markdown', () => {
  // Four blanks in a row, which Markdown would normally display as one.
  const content = [{ type: 'text', text: '姓名：    张三' }]
  const markdown = tiptapJsonToMarkdown({ type: 'doc', content: [{ type: 'paragraph', content }] })
  const [line] = markdownToTiptapJSON(markdown).content ?? []
  // Non-breaking blanks count as ordinary ones, so the test fixes the number of blanks but not how
  // Markdown stores them.
  expect(line?.content?.[0]?.text?.replaceAll('\u00a0', ' ')).toBe('姓名：    张三')
})
