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
 * One note must not keep the server from everybody else. A search that starts again at each mark takes minutes here.
 * Only the work counts: other tests may keep the machine busy.
 */
test.each([
  ['blanks', ' '],
  ['blank lines', ' \n'],
  ['brackets', '[['],
  ['brackets within each other', '[', ']'],
  ['pictures', '![!['],
  ['links without an end', '[a]('],
  ['note links without an end', `[[${note}|`],
  ['comments without an end', '<!-- '],
  ['emphasis without an end', 'a* '],
  ['code spans', '` '],
  ['quotes within each other', '> '],
  ['parentheses behind an address', ')'],
])('a million characters of %s are read at once', (_, unit, end = '') => {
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

/** The server could not store what was written beside it. */
test('a picture of 15 MB in the text leaves the words around it, also in a process that holds many patterns', () => {
  // From some thousands of them on, the engine marks each character that a pattern has passed, and has no room for so many.
  setFlagsFromString('--no-regexp-optimization')
  try {
    const picture = `![view](data:image/png;base64,${'AAAA'.repeat(5_000_000)}==)`
    expect(markdownToPlainText(`Before ${picture} *after*`)).toBe('Before view after')
  } finally {
    setFlagsFromString('--regexp-optimization')
  }
})
