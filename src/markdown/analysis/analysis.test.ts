/*
 * Checks headings, plain text, limits and speed of `analyzeMarkdown` on short samples and on texts
 * of about a million characters.
 */
import { expect, it } from 'vitest'
import { analyzeMarkdown, fallbackPlainText } from './analyzeMarkdown'

/**
 * `pos` counts in the original text, line ends included: "Plain" after "first\r\n" is at 5 + 2 =
 * 7.
 */
const headingsOf = (text: string) => analyzeMarkdown(text).headings.map(({ level, text, pos }) => [level, text, pos])

it.each([
  ['# Title #', [[1, 'Title', 0]]],
  ['# Learning C#', [[1, 'Learning C#', 0]]],
  ['#Title\n#', []],
  ['first\r\nPlain\r\n===', [[1, 'Plain', 7]]],
  ['# A\n---', [[1, 'A', 0]]],
  ['***\n---', []],
  ['````\n```\n# code\n~~~\n````\n## **Behind** it ^blk_12345678-1234-1234-1234-123456789012', [[2, 'Behind it', 25]]],
])('headings of %j', (text, headings) => {
  expect(headingsOf(text)).toEqual(headings)
})

it.each([
  ['', ''],
  ['- [x] Buy milk\n> Quote\n3) [site](https://a.b/c_(d)) ![cat](c.png)', 'Buy milk\nQuote\nsite cat'],
  ['<b>bold</b>, a < b and c > d, <https://a.b>', 'bold, a < b and c > d, https://a.b'],
  ['```js\nsnake_case **x**\n```\n\n\nend', 'snake_case **x**\n\nend'],
  ['fam\u200bily 👨\u200d👩\u200d👧', 'family 👨\u200d👩\u200d👧'],
])('plain text of %j', (text, plain) => {
  expect(analyzeMarkdown(text).plainText).toBe(plain)
})

it('keeps the beginning and end of huge texts, and counts them completely', () => {
  // Each line has 3 words (two Chinese characters and "world") and 9 characters with its line
  // feed, without "# ". The counts are taken before the text is cut to 1,000,000 characters plus 5
  // for the mark of the gap.
  const { plainText, stats, headings } = analyzeMarkdown(`${'# 你好 world\n'.repeat(401)}${'x'.repeat(1_000_001)}`)
  expect(headings).toHaveLength(400)
  expect(stats).toMatchObject({ words: 401 * 3 + 1, chars: 401 * 9 + 1_000_001 })
  expect(plainText).toHaveLength(1_000_005)
  expect(fallbackPlainText('y'.repeat(1_000_001))).toBe(`${'y'.repeat(800_000)}\n\n…\n\n${'y'.repeat(200_000)}`)
})

it('analyzes a line of a million marks as fast as other text', () => {
  // Processor time in microseconds, which depends less on other programs than the clock does.
  // Unclosed marks are the worst case for patterns that search on for an end.
  const begin = process.cpuUsage()
  for (const mark of ['[', '![', '](', '<a', '# ', '\\', ' ', '- ', '`']) {
    analyzeMarkdown(mark.repeat(1_000_000 / mark.length))
  }
  expect(process.cpuUsage(begin).user / 1000).toBeLessThan(5000)
})
