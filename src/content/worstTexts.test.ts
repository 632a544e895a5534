/*
 * Runs the Markdown text and link functions on very large inputs. The first test bounds the
 * processor time and checks how many links come out, the second checks where the removal of markup
 * stops.
 */
import { expect, test } from 'vitest'
import { markdownToPlainText } from './markdownToPlainText'
import { listLinkTargets, listOutgoingLinks } from './outgoingLinks'

const link = '[x](note:0a1b2c3d-1111-4222-8333-444455556666)'
/**
 * Run lengths go from 2 to 3001, each once, so within this string no run meets another of equal
 * length.
 */
const backticks = Array.from({ length: 3000 }, (_, index) => `${'`'.repeat(index + 2)}a`).join('')

/** Each of these texts once blocked the server for minutes. */
test.each([
  ['a paragraph of links', `${link}\n`.repeat(10_000), 10_000],
  ['links between code', `\`a\`${link}\n\n`.repeat(100_000), 10_000],
  ['unclosed backticks', `${backticks}${'`a`` '.repeat(500_000)}${link}`, 1],
])('parses %s quickly', (_, text, count) => {
  const begun = process.cpuUsage()
  markdownToPlainText(text)
  listLinkTargets(text, 'markdown')
  expect(listOutgoingLinks(text, 'markdown')).toHaveLength(count)
  // Microseconds become milliseconds: at most 15 seconds of this process's own computing, so
  // waiting doesn't count.
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(15_000)
})

test('keeps all words of a very long text, but removes markup only at its start', () => {
  const picture = `![tea](data:image/png;base64,${'A'.repeat(2_000_000)})\n\n`
  const plain = markdownToPlainText(`${picture}**first** 🎉${'\n*word*'.repeat(200_000)}\nlast`)
  expect(plain).toMatch(/^tea\n\nfirst 🎉\nword\n/)
  expect(plain).toMatch(/\n\*word\*\nlast$/)
  expect(plain.match(/word/g)).toHaveLength(200_000)
})
