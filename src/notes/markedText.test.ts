/*
 * Checks that text with search marks is read correctly, and that the fast path and the document
 * parser agree on the result.
 */
import { expect, test } from 'vitest'
import { readMarkedText, stripHtmlTags } from './markedText'

test('keeps the marks of a search, and only the text of other elements', () => {
  const html = '<mark class="x" onclick="y">a</mark> <b>&amp;</b> &lt;c&gt;<img src="x" onerror="y">'
  expect(readMarkedText(html).filter(({ isMarked }) => isMarked)).toEqual([{ text: 'a', isMarked: true }])
  expect(stripHtmlTags(html)).toBe('a & <c>')
  expect(stripHtmlTags(null)).toBe('')
})

test('the fast path reads text from the server like an inert document', () => {
  // `&amp;lt;` must be decoded once, to `&lt;`, and not on to `<`.
  const text = 'a <mark>b &amp; c</mark><mark>d</mark> &lt;mark&gt; &amp;lt; &quot;e&quot;'
  const pieces = readMarkedText(text)
  expect(pieces.map((piece) => (piece.isMarked ? `[${piece.text}]` : piece.text))).toEqual([
    'a ',
    '[b & c]',
    '[d]',
    ' <mark> &lt; "e"',
  ])
  // The comment forces the slow path through a document.
  expect(readMarkedText(`${text}<!---->`)).toEqual(pieces)
  // Unknown entities and unpaired tags don't qualify for the fast path, so a leading comment,
  // which also rules it out, must not change the result.
  for (const odd of ['a &nbsp; b', '<mark>a', 'a</mark> b', '<mark>&copy;</mark>']) {
    expect(readMarkedText(odd)).toEqual(readMarkedText(`<!---->${odd}`))
  }
})
