/*
 * Runs `joinOtherFormat` on text typed in one format while the server's note is in the other, in
 * both directions. With a base, the typed change must appear in the server's text; without one,
 * the only question is whether that text already holds the typed words.
 */
import { expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { joinOtherFormat } from './otherFormat'

const rich = (...texts: string[]) =>
  JSON.stringify({
    type: 'doc',
    content: texts.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text }] })),
  })

// Base and typed text share one format, the server's content has the other. In the last row,
// "more" must arrive without undoing the bold that only the server has.
it.each([
  ['rich text', rich('one', 'two'), rich('one and more', 'two'), 'markdown', 'one\n\ntwo', 'one and more\n\ntwo'],
  ['Markdown', 'one\n\ntwo', 'one and more\n\ntwo', 'tiptap-json', rich('one', 'two'), 'one and more\n\ntwo'],
  ['words half of which were there', 'one', 'one and more', 'tiptap-json', rich('one and'), 'one and more'],
  ['a line with two spaces', 'a v1  b', 'a v1 v2 v  b', 'tiptap-json', rich('a v1 b'), 'a v1 v2 v b'],
  ['a word that goes on', 'a v1 v b', 'a v1 v2 v3 b', 'tiptap-json', rich('a v1 v b'), 'a v1 v2 v3 b'],
  [
    'beside a change of others',
    rich('one', 'two'),
    rich('one more', 'two'),
    'markdown',
    'one\n\n**two**',
    'one more\n\n**two**',
  ],
] as const)('%s typed last goes into the other format', (_, base, typed, contentFormat, content, expected) => {
  // Always the format that the server's note doesn't have.
  const own = { content: typed, contentFormat: contentFormat === 'markdown' ? 'tiptap-json' : 'markdown' } as const
  const joined = joinOtherFormat(own, { title: 'T', content, contentFormat } as Note, { base, sent: [] })
  if (contentFormat === 'markdown') expect(joined?.content).toBe(expected)
  else expect(joined?.contentText).toBe(expected)
})

// Without `base` nothing is merged: "one two" counts as delivered although "and" stands between,
// while "three" is missing, so the result is null.
it.each([
  ['one two', true],
  ['one three', false],
])('a text of which nobody knows what it grew from is there when its words are: "%s"', (content, isDelivered) => {
  const server = { title: 'T', content: rich('one', 'and two'), contentFormat: 'tiptap-json' } as Note
  const joined = joinOtherFormat({ content, contentFormat: 'markdown' }, server, { sent: [] })
  expect(joined?.isDelivered === true).toBe(isDelivered)
})
