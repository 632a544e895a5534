/*
 * Checks the HTML that shared notes are rendered to. Small helpers build editor nodes, and `shown`
 * wraps them in a document, serializes it and renders it, so a table row needs only one node and
 * its exact HTML. The other tests pass raw strings, await the preparation that formulas need, or
 * run the sanitizer on its own and read the result back from the DOM.
 */
import { expect, it } from 'vitest'
import { sanitizeGuestHtml } from '@/content/sanitize'
import { prepareRendering, renderSharedContentHtml } from './renderContent'

const text = (text: string, ...marks: object[]) => ({ type: 'text', text, marks })
const shown = (...content: object[]) => renderSharedContentHtml(JSON.stringify({ type: 'doc', content }))
const code = (language: string | null, text: string) => ({
  type: 'codeBlock',
  attrs: { language },
  content: [{ type: 'text', text }],
})

it.each([
  [{ type: 'paragraph' }, '<p><br></p>'],
  [{ type: 'paragraph', content: [text('10'), text('2', { type: 'superscript' })] }, '<p>10<sup>2</sup></p>'],
  [{ type: 'paragraph', content: [text('a', { type: 'underline' })] }, '<p><u>a</u></p>'],
  [{ type: 'orderedList', attrs: { start: 5 }, content: [] }, '<ol start="5"></ol>'],
  [{ type: 'orderedList', attrs: { start: 2, type: 'A' }, content: [] }, '<ol start="2" type="A"></ol>'],
  [{ type: 'heading', attrs: { level: 2, textAlign: 'center' }, content: [] }, '<h2 style="text-align: center"></h2>'],
  [{ type: 'tableCell', attrs: { align: 'right' }, content: [] }, '<td style="text-align: right"></td>'],
  [{ type: 'tableCell', attrs: { colspan: 2, rowspan: 1 }, content: [] }, '<td colspan="2"></td>'],
  [
    { type: 'tableRow', attrs: { height: 90 }, content: [{ type: 'tableCell', attrs: { colwidth: [60] } }] },
    '<tr style="height: 90px"><td style="min-width: min(60px, 66vw); max-width: min(60px, 66vw)"></td></tr>',
  ],
  [text('a', { type: 'bold' }, { type: 'link', attrs: { href: 'tel:1' } }), '<a href="tel:1"><strong>a</strong></a>'],
  [
    text('a', { type: 'textStyle', attrs: { color: 'red;x:y', fontSize: '14px' } }),
    '<span style="font-size:14px">a</span>',
  ],
])('renders %j', (node, html) => expect(shown(node)).toBe(html))

it('joins adjacent code of one language, and keeps HTML and plain text', () => {
  // Three blocks give two `pre` elements: the Python blocks are merged, while the one without a
  // language stays separate.
  expect(shown(code('python', 'a'), code('python', 'b'), code(null, 'c')).match(/<pre/g)).toHaveLength(2)
  // Valid JSON that is no document counts as plain text.
  expect(renderSharedContentHtml('[1, 2]')).toBe('<p>[1, 2]</p>')
  expect(renderSharedContentHtml('<b>x</b>')).toBe('<b>x</b>')
  // A `<` followed by a space starts no tag, so this is escaped as plain text, unlike `<b>` above.
  expect(renderSharedContentHtml('< b')).toBe('<p>&lt; b</p>')
})

it('renders formulas in footnotes', async () => {
  // Awaited first, because `shown` renders synchronously and can't wait for anything to load.
  await prepareRendering('"footnoteDefinition"')
  const content = 'About $x < "2"$'
  const html = shown({ type: 'footnoteDefinition', attrs: { identifier: '1', content } })
  const formula = shown({ type: 'mathInline', attrs: { latex: 'x < "2"' } })
  // The formula on its own has `&quot;` where the footnote has plain quotes. Both mean the same
  // within text, so they are aligned before comparing.
  expect(html).toContain(`About ${formula.replaceAll('&quot;', '"')}`)
})

it('removes scripts, event handlers and other active content', () => {
  const box = document.createElement('div')
  const html =
    '<input type="checkbox" disabled checked><input value="x"><button>no</button><a href="javascript:alert(1)">a</a>' +
    '<p class="fixed inset-0" onclick="x()">b</p><a href="sms:1">c</a><form><textarea></textarea></form>'
  box.append(sanitizeGuestHtml(html))
  // The checkbox is the only form control that stays. The `javascript:` link keeps its text but
  // loses its `href`, whereas the `sms:` link keeps both.
  expect(box.innerHTML).toBe('<input type="checkbox" disabled="" checked=""><a>a</a><p>b</p><a href="sms:1">c</a>')
})
