import { setFlagsFromString } from 'node:v8'
import { expect, test } from 'vitest'
import { listHeadings } from './headingSections'
import { scanMarkdownHeadings } from './markdownBlocks'
import { markdownToHtml } from './markdownToHtml'
import { markdownToPlainText } from './markdownToPlainText'
import { listMarkdownBlocks } from './noteBlocks'

const listMarkdownHeadings = (text: string) => listHeadings(text, 'markdown')
const note = 'note:0a1b2c3d-1111-4222-8333-444455556666'

/**
 * A single note must not block the server. Quadratic searches would take minutes for these texts. Measures CPU time,
 * since other tests run in parallel.
 */
test.each([
  ['blanks', ' '],
  ['blank lines', ' \n'],
  ['brackets', '[['],
  ['nested brackets', '[', ']'],
  ['pictures', '![!['],
  ['unclosed links', '[a]('],
  ['unclosed note links', `[[${note}|`],
  ['unclosed comments', '<!-- '],
  ['unclosed emphasis', 'a* '],
  ['code spans', '` '],
  ['nested quotes', '> '],
  ['parentheses after a URL', ')'],
])('parses a million characters of %s quickly', (_, unit, end = '') => {
  const repeated = unit.repeat(1_000_000 / unit.length) + end.repeat(1_000_000)
  const text = `# A https://a.b/c${repeated}b ^blk_000001`
  for (const read of [
    markdownToPlainText,
    listMarkdownBlocks,
    scanMarkdownHeadings,
    listMarkdownHeadings,
    markdownToHtml,
  ]) {
    const start = process.cpuUsage()
    read(text)
    expect(process.cpuUsage(start).user / 1000, read.name).toBeLessThan(6000)
  }
})

/** Otherwise, the server couldn't store the note. */
test('removes an embedded image of 15 MB without a stack overflow', () => {
  // Forces the mode that the regular expression engine uses once a process has many patterns. It needs stack space for each
  // character then.
  setFlagsFromString('--no-regexp-optimization')
  try {
    const picture = `![view](data:image/png;base64,${'AAAA'.repeat(5_000_000)}==)`
    expect(markdownToPlainText(`Before ${picture} *after*`)).toBe('Before view after')
  } finally {
    setFlagsFromString('--regexp-optimization')
  }
})
