/*
 * Runs each sanitizer profile on short HTML strings and compares the serialized result exactly, so
 * the order of attributes and of the words in `rel` counts too. The editor profile must return the
 * first table unchanged and clean the second. Rows that end up without a link must come out of the
 * display profile the same way. The later tests cover what differs between profiles: links of
 * displayed notes, SVG markup, and SVG data in images.
 */
import { expect, test } from 'vitest'
import { sanitizeDisplayHtml, sanitizeEditorHtml, sanitizeGuestHtml, sanitizeSvg } from './sanitize'

const kept = [
  '<a href="note:x" target="_blank" rel="noopener sorna-title-auto">x</a>',
  '<img src="/api/attachments/1" alt="" width="320" height="20">',
  '<img src="data:image/png;base64,AA==">',
  '<table><tbody><tr><td colspan="2" data-any="1" style="text-align: right">x</td></tr></tbody></table>',
  '<details><summary>x</summary></details>',
  '<div data-math-block="true" data-latex="a:b"></div>',
]

test.each(kept)('keeps %s in the editor', (html) => expect(sanitizeEditorHtml(html)).toBe(html))

// `#top` and `/x` match no alternative of the editor's URL pattern, so only the `href` goes and
// the text stays.
test.each([
  ['<a href="javascript:x">x</a>', '<a>x</a>'],
  ['<a href="#top">x</a><a href="/x">y</a>', '<a>x</a><a>y</a>'],
  ['<p onclick="x">a<script>b</script><iframe src="https://a.b"></iframe></p>', '<p>a</p>'],
  ['<a class="fixed inset-0" href="https://a.b">x</a>', '<a href="https://a.b">x</a>'],
  ['<code class="ui-overlay language-js">x</code>', '<code class="language-js">x</code>'],
  ['<img src="data:text/html,x" alt="x">', '<img alt="x">'],
  ['<video src="data:image/svg+xml,x"></video>', '<video></video>'],
  [
    '<a href="https://a.b" target="main" rel="opener nofollow">x</a>',
    '<a href="https://a.b" target="main" rel="nofollow noopener noreferrer">x</a>',
  ],
  ['<form><button>x</button></form><style>p{}</style>', 'x'],
])('sanitizes %s to %s', (html, clean) => {
  expect(sanitizeEditorHtml(html)).toBe(clean)
  // The display profile adds `target` and `rel` to web links, so a row that keeps its `href` would
  // differ there.
  if (!clean.includes('href')) expect(sanitizeDisplayHtml(html)).toBe(clean)
})

test.each([
  ['<a href="https://a.b">x</a>', '<a href="https://a.b" target="_blank" rel="noopener noreferrer">x</a>'],
  [
    '<a href="https://a.b" target="_top" rel="opener">x</a>',
    '<a href="https://a.b" target="_blank" rel="noopener noreferrer">x</a>',
  ],
  ['<a href="note:x">x</a>', '<a href="note:x">x</a>'],
])('opens links of displayed notes in a new tab: %s', (html, shown) => {
  expect(sanitizeDisplayHtml(html)).toBe(shown)
})

test('removes scripts from SVG', () => {
  const svg =
    '<svg viewBox="0 0 1 1"><text x="1">a</text><script>x</script><foreignObject><p>y</p></foreignObject></svg>'
  expect(sanitizeSvg(svg)).toBe('<svg viewBox="0 0 1 1"><text x="1">a</text></svg>')
})

test('allows SVG in image elements', () => {
  const html = '<img src="data:image/svg+xml,x" alt="x">'
  expect(sanitizeDisplayHtml(html)).toBe(html)
  // The guest profile returns a fragment instead of a string.
  expect(sanitizeGuestHtml(html).querySelector('img')?.outerHTML).toBe(html)
  expect(sanitizeEditorHtml(html)).toBe(html)
})
