import { expect, test } from 'vitest'
import { markdownToPlainText } from './markdownToPlainText'
import { listLinkTargets, listOutgoingLinks } from './outgoingLinks'

const link = '[x](note:0a1b2c3d-1111-4222-8333-444455556666)'
const backticks = Array.from({ length: 3000 }, (_, index) => `${'`'.repeat(index + 2)}a`).join('')

/** Each took minutes once, for which a whole server stood still. */
test.each([
  ['a paragraph of links', `${link}\n`.repeat(10_000), 10_000],
  ['links between code', `\`a\`${link}\n\n`.repeat(100_000), 10_000],
  ['backticks that nothing closes', `${backticks}${'`a`` '.repeat(500_000)}${link}`, 1],
])('%s is read at once', (_, text, count) => {
  const begun = process.cpuUsage()
  markdownToPlainText(text)
  listLinkTargets(text, 'markdown')
  expect(listOutgoingLinks(text, 'markdown')).toHaveLength(count)
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(15_000)
})

test('a text longer than any novel keeps all its words, and only its beginning loses its marks', () => {
  const picture = `![tea](data:image/png;base64,${'A'.repeat(2_000_000)})\n\n`
  const plain = markdownToPlainText(`${picture}**first** 🎉${'\n*word*'.repeat(200_000)}\nlast`)
  expect(plain).toMatch(/^tea\n\nfirst 🎉\nword\n/)
  expect(plain).toMatch(/\n\*word\*\nlast$/)
  expect(plain.match(/word/g)).toHaveLength(200_000)
})
