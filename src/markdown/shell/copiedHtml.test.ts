/*
 * Tests how copied HTML becomes Markdown, first by calling the converter with the text around the
 * cursor, then through paste events on a CodeMirror view. The HTML is either cut from a sample
 * note by `copy` or written out as a fragment of a page or another program. Several paste tests
 * give `text/html` and `text/plain` different content, so the result shows which of the two was
 * used. The last test covers the insert anchors alone.
 */
import { EditorView } from '@codemirror/view'
import { expect, it, onTestFinished } from 'vitest'
import { block, doc, openEditor, p } from '@/editor/testEditor'
import { copiedHtmlToMarkdown } from './copiedHtml'
import { copiedHtmlHandlers } from './copiedHtmlInput'
import { createInsertAnchors } from './insertAnchors'

// CodeMirror measures text through ranges; an empty list tells it that there is no geometry to
// read.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList

/**
 * Has no text, so `copy` can't start or end here. It is only reached by a selection that spans it,
 * as from ` three` to `four`.
 */
const picture = { type: 'paragraph', content: [{ type: 'image', attrs: { src: '/api/attachments/1', width: 320 } }] }
const bold = (text: string) => ({ type: 'text', text, marks: [{ type: 'bold' }] })
/**
 * Each word passed to `copy` must occur in one text node only, because a later match overwrites an
 * earlier one. The `*` in the heading reveals whether text was escaped.
 */
const note = doc(
  { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: 'Head 2*3' }] },
  { type: 'paragraph', content: [{ type: 'text', text: 'one ' }, bold('two'), { type: 'text', text: ' three' }] },
  picture,
  p('four'),
  block(
    'bulletList',
    block('listItem', p('five')),
    block('listItem', p('six'), block('codeBlock', { type: 'text', text: 'a\n\nb' })),
  ),
  block(
    'taskList',
    { type: 'taskItem', attrs: { checked: true }, content: [p('seven')] },
    block('taskItem', p('eight')),
  ),
  { type: 'paragraph', content: [bold('wait:')] },
)

/** As the editor copies it, and the browser hands it on. With `breaks` the selection begins at the end of the line before, and ends in the next. */
function copy(from: string, to: string, breaks = 0): string {
  const { editor } = openEditor(note)
  const places: number[] = []
  editor.state.doc.descendants((node, position) => {
    for (const [index, word] of [from, to].entries()) {
      const at = node.text?.indexOf(word) ?? -1
      // The position of a text node is the one just before its first character. The heading's text
      // is at 1, so `Head` starts at 1 + 0 = 1, and `2*3` ends at 1 + 5 + 3 = 9.
      if (at >= 0) places[index] = position + at + (index ? word.length : 0)
    }
  })
  // `true` keeps the parent nodes in the slice, so a selection within a heading or list still
  // knows what it was cut from.
  const slice = editor.state.doc.slice((places[0] ?? 0) - breaks, (places[1] ?? 0) + breaks, true)
  // The serializer puts `data-pm-slice` on the first element, by which the converter tells a note
  // from a web page.
  return `<meta charset='utf-8'>${editor.view.serializeForClipboard(slice).dom.innerHTML}`
}

/**
 * The picture is expected as an HTML tag, which keeps the width of 320.
 */
const image = '<img src="/api/attachments/1" alt="" width="320" />'

// `[]` marks the cursor in the third column; in the fourth the brackets enclose what is inserted,
// which shows the line breaks the converter adds. Behind `a ` a heading continues the line without
// `##` or escapes, but on an empty line it stays a heading with `2\*3`. Behind an existing `- ` or
// `- [ ] ` the first marker isn't repeated, so the checked `seven` takes over the unchecked box
// that is already there. Behind a table row, a blank line keeps the text from becoming another
// row.
it.each([
  ['one', 'three', 'a [] b', 'a [one **two** three] b'],
  ['wait:', 'wait:', '他说[]吧', '他说[<strong>wait:</strong>]吧'],
  ['two', ' th', 'a []', 'a [**two** th]'],
  [' three', 'four', 'a[]b', `a[ three\n\n${image}\n\nfour]b`],
  [' 2*3', '2*3', 'a[]', 'a[ 2*3]'],
  ['Head', '2*3', 'a []', 'a [Head 2*3]'],
  ['Head', '2*3', 'a\n\n[]', 'a\n\n[## Head 2\\*3]'],
  ['Head', 'one', 'a[]', 'a[\n\n## Head 2\\*3\n\none]'],
  ['Head', 'one', 'a\n[]', 'a\n[\n## Head 2\\*3\n\none]'],
  ['four', 'six', '> a []', '> a [four\n>\n> - five\n> - six]'],
  ['five', 'b', '- a\n- []\n- c', '- a\n- [five\n- six\n\n  ```\n  a\n\n  b\n  ```]\n- c'],
  ['seven', 'eight', '  - [ ] []', '  - [ ] [seven\n  - [ ] eight]'],
  ['one', 'two', '| a | b |[]\nc', '| a | b |[\n\none **two**]\nc'],
  ['seven', 'eight', 'a[]b', 'a[\n\n- [x] seven\n- [ ] eight\n\n]b'],
])('from "%s" to "%s" into %j', (from, to, place, expected) => {
  // The `[ ]` of a task contains a space, so it doesn't split the text.
  const [before = '', after = ''] = place.split('[]')
  expect(`${before}[${copiedHtmlToMarkdown(copy(from, to), before, after)}]${after}`).toBe(expected)
})

it('a formula between Chinese letters stays between dollar signs', () => {
  const html = '<p data-pm-slice="1 1 []"><span data-math-inline="true" data-latex="x^2"></span></p>'
  // The converter places `量` and `是` beside the formula to choose the notation, then cuts them off
  // again.
  expect(copiedHtmlToMarkdown(html, '质量', '是')).toBe('$x^2$')
})

it('a copied table gets a header and one alignment for each column', () => {
  const number = (text: string) => `<td style="text-align: right">${text}</td>`
  // The header cells have no alignment, so the second row decides: `30` makes the whole column
  // `---:`, although `unknown` below it isn't aligned.
  const rows = [`<td>Name</td><td>Age</td>`, `<td>Ann</td>${number('30')}`, '<td>Bob</td><td>unknown</td>']
  const html = `<table>${rows.map((row) => `<tr>${row}</tr>`).join('')}</table>`
  expect(copiedHtmlToMarkdown(html, '', '')).toBe('| Name | Age |\n| --- | ---: |\n| Ann | 30 |\n| Bob | unknown |')
})

// The brackets mark the selection in the editor. The plain text is `2*3` in each case, so finding
// that in the result means the editor pasted it without conversion.
it.each([
  [
    'what is typed over the selection before the converter is there stays behind',
    '[two]',
    ['two', 'two'],
    '**two** typed',
  ],
  ['words without formatting are as they were written', '[two]', ['four', 'four'], '2*3 typed'],
  ['code is over behind its fence', '```\n```[]', ['two', 'two'], '```\n```\n\n**two** typed'],
  ['in code all is plain', '```\n[two]', ['two', 'two'], '```\n2*3 typed'],
])('%s', async (_, marked, [from = '', to = ''], expected) => {
  const places = createInsertAnchors()
  // Removing `[` shifts the end of the selection by one. In `[two]` the brackets are at 0 and 4,
  // which gives the range 0 to 3.
  const anchor = marked.indexOf('[')
  const view = new EditorView({
    doc: marked.replace(/[[\]]/g, ''),
    selection: { anchor, head: marked.indexOf(']') - 1 },
    extensions: [places.extension, copiedHtmlHandlers(places)],
    parent: document.body,
  })
  onTestFinished(() => view.destroy())
  const data: Record<string, string> = { 'text/html': copy(from, to), 'text/plain': '2*3' }
  const clipboardData = { getData: (type: string) => data[type] ?? '' }
  view.contentDOM.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  // Runs right after the event, while the converter is still awaited. In the first case `two` is
  // still selected and gets replaced, yet the converted text must end up before ` typed`.
  view.dispatch(view.state.replaceSelection(' typed'))
  // The paste handler returns no promise to the test, so the document is polled until the
  // conversion has arrived.
  await expect.poll(() => view.state.doc.toString()).toBe(expected)
})

// The HTML supplies what the plain text has lost: `1011` becomes `10¹¹`, and a superscript link
// becomes `[3]`. After an opening fence the plain text must stay as it is.
it.each([
  ['', '2×10¹¹ stars,\n40 km² (10^0.5), since 1969[3], $\\frac{1}{2}$'],
  ['```\n', '```\n2×1011 stars,\n40 km2 (100.5), since 19693, \n1\n2'],
])('powers and formulas of a page stay what they are, unless they become code: %j', (doc, expected) => {
  const places = createInsertAnchors()
  const extensions = [places.extension, copiedHtmlHandlers(places)]
  const view = new EditorView({ doc, selection: { anchor: doc.length }, extensions, parent: document.body })
  onTestFinished(() => view.destroy())
  const html =
    '<p>2×10<sup>11</sup> stars,</p><p>40 km<sup>2</sup>\n(10<sup>0.5</sup>), since 1969<sup><a href="#3">3</a></sup>, <math><mfrac><mn>1</mn><mn>2</mn></mfrac></math></p>'
  const data: Record<string, string> = {
    'text/html': html,
    'text/plain': '2×1011 stars,\n40 km2 (100.5), since 19693, \n1\n2',
  }
  const clipboardData = { getData: (type: string) => data[type] ?? '' }
  view.contentDOM.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  // Can be read at once, because here the editor inserts the plain text during the event.
  expect(view.state.doc.toString()).toBe(expected)
})

const vsCode = (line: string) =>
  `<div style="color: #d4d4d4;font-family: Consolas, 'Courier New', monospace;font-weight: normal;"><div>${line}</div></div>`

// The plain text is `leaves at 9:40` unless a case brings its own. The list does, with tabs behind
// its numbers, so `1. tea` can only come from the conversion. The footnote ends with a blank line,
// since text typed directly after it would belong to it.
it.each([
  ['a tag', '<div dir="ltr">leaves at <b>9:40</b></div>', 'leaves at **9:40**'],
  [
    'a weight, as in online word processors',
    '<b style="font-weight:normal;" id="docs-internal-guid-1"><p dir="ltr"><span style="font-size:11pt;font-family:Arial,sans-serif;font-weight:400;font-style:normal;">leaves at </span><span style="font-size:11pt;font-family:Arial,sans-serif;font-weight:700;font-style:normal;white-space:pre;white-space:pre-wrap;">9:40</span></p></b>',
    'leaves at **9:40**',
  ],
  [
    'no mark but the look of the whole page',
    '<b style="font-weight:normal;"><span style="font-size:11pt;font-weight:700">leaves at 9:40</span></b>',
    'leaves at 9:40',
  ],
  [
    'a tag within one that counts for nothing',
    '<b style="font-weight: normal; -webkit-text-stroke-width: 0px">leaves <i>at</i> 9:40</b>',
    'leaves *at* 9:40',
  ],
  [
    'the bold words of a code editor',
    vsCode('leaves <span style="font-weight: bold;">at</span> 9:40'),
    'leaves at 9:40',
  ],
  ['a line through them', 'leaves at <strike>8:40</strike> 9:40', 'leaves at ~~8:40~~ 9:40'],
  [
    'a footnote of a word processor',
    '<p>leaves at 9:40<a class="sdfootnoteanc" name="sdfootnote1anc" href="#sdfootnote1sym"><sup>1</sup></a></p><div id="sdfootnote1"><p class="sdfootnote"><a class="sdfootnotesym" name="sdfootnote1sym" href="#sdfootnote1anc">1</a>50 km</p></div>',
    'leaves at 9:40[^1]\n\n[^1]: 50 km\n\n',
  ],
  [
    'the numbers of a word processor’s list',
    [1, 2, 3]
      .map((n) => `<p class=MsoNormal style='mso-list:l0 level1 lfo1'><i style='mso-list:Ignore'>${n}.</i>tea</p>`)
      .join('\n'),
    '1. tea\n2. tea\n3. tea',
    '1.\ttea\n2.\ttea\n3.\ttea',
  ],
])('words of a page that are marked by %s', async (_, html, expected, text = 'leaves at 9:40') => {
  const places = createInsertAnchors()
  const view = new EditorView({ extensions: [places.extension, copiedHtmlHandlers(places)], parent: document.body })
  onTestFinished(() => view.destroy())
  const data: Record<string, string> = { 'text/html': html, 'text/plain': text }
  const clipboardData = { getData: (type: string) => data[type] ?? '' }
  view.contentDOM.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  await expect.poll(() => view.state.doc.toString()).toBe(expected)
})

it('removes font sizes of web pages', () => {
  const size = (text: string) => `<p dir="ltr"><span style="font-size:11pt;font-weight:400">${text}</span></p>`
  // Neither the size nor the normal weight may leave a tag or `**` behind.
  expect(copiedHtmlToMarkdown(`<h2>Trip</h2>${size('one')}${size('two')}`, '', '')).toBe('## Trip\n\none\n\ntwo')
})

it('keeps links, lists, code and images of web pages', () => {
  // Only what Markdown can express should remain: colors, the link's title and the line through
  // the finished task are dropped, while the language of the code moves to its fence.
  const page = `<h2 data-md-pos="0" style="color: rgb(17, 24, 39); font-weight: 600">Flat</h2>
    <p style="color: rgb(31, 41, 55)">See <a href="https://a.org/x" title="Open in a new tab" data-hint="true">the list</a>.</p>
    <div class="shared-code-block"><pre><code class="language-python">a = "x*y*z"</code></pre></div>
    <ul class="contains-task-list"><li class="task-list-item" style="text-decoration: line-through"><input type="checkbox" checked disabled>one</li></ul>
    <p><img src="https://a.org/b.png" alt="Kitchen"></p>`
  expect(copiedHtmlToMarkdown(page, '', '')).toBe(
    '## Flat\n\nSee [the list](https://a.org/x).\n\n```python\na = "x*y*z"\n```\n\n- [x] one\n\n![Kitchen](https://a.org/b.png)',
  )
  // A link alone continues the line, and the surrounding words aren't part of the result.
  expect(copiedHtmlToMarkdown('<a href="https://a.org/x">the list</a>', 'See ', ' now')).toBe(
    '[the list](https://a.org/x)',
  )
})

it('keeps line breaks at the ends of the copied text', () => {
  // Two positions further on each side cross one paragraph boundary, into the heading before and
  // the picture's paragraph after, without taking any of their content.
  expect(copiedHtmlToMarkdown(copy('one', 'three', 2), 'a', 'b')).toBe('\n\none **two** three\n\n')
})

it('keeps the selected text if others have changed it in the meantime', () => {
  const places = createInsertAnchors()
  const view = new EditorView({ doc: 'one two', extensions: places.extension, parent: document.body })
  onTestFinished(() => view.destroy())
  const place = places.create({ from: 0, to: 7 })
  // Position 4 lies inside the range 0 to 7, so replacing that range would also delete the new
  // word. The `!` therefore goes to its end, which is now 11.
  view.dispatch({ changes: { from: 4, insert: 'new ' } })
  places.insert(view, place, () => '!')
  expect(view.state.doc.toString()).toBe('one new two!')
})
