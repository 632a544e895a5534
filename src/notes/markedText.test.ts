import { expect, test } from 'vitest'
import { readMarkedText, stripHtmlTags } from './markedText'

test('keeps the marks of a search, and of everything else the text', () => {
  const html = '<mark class="x" onclick="y">a</mark> <b>&amp;</b> &lt;c&gt;<img src="x" onerror="y">'
  expect(readMarkedText(html).filter(({ isMarked }) => isMarked)).toEqual([{ text: 'a', isMarked: true }])
  expect(stripHtmlTags(html)).toBe('a & <c>')
  expect(stripHtmlTags(null)).toBe('')
})
