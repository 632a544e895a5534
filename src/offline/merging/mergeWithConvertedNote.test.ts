/*
 * Checks mergeWithConvertedNote with unsent text in one format and a stored note in the other.
 * With a merge base, changes of both sides can be told apart, so the tests expect joined text; the
 * last table leaves the base out, and then only the order of words can show that a text was saved.
 * `sent` stays empty because the function reads only `base` from that argument.
 */
import { expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { mergeWithConvertedNote } from './mergeWithConvertedNote'

const rich = (...texts: string[]) =>
  JSON.stringify({
    type: 'doc',
    content: texts.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text }] })),
  })

it.each([
  ['rich text', rich('one', 'two'), rich('one and more', 'two'), 'markdown', 'one\n\ntwo', 'one and more\n\ntwo'],
  ['Markdown', 'one\n\ntwo', 'one and more\n\ntwo', 'tiptap-json', rich('one', 'two'), 'one and more\n\ntwo'],
  ['partly saved text', 'one', 'one and more', 'tiptap-json', rich('one and'), 'one and more'],
  ['a line with two spaces', 'a v1  b', 'a v1 v2 v  b', 'tiptap-json', rich('a v1 b'), 'a v1 v2 v b'],
  ['a continued word', 'a v1 v b', 'a v1 v2 v3 b', 'tiptap-json', rich('a v1 v b'), 'a v1 v2 v3 b'],
  [
    'beside a change of others',
    rich('one', 'two'),
    rich('one more', 'two'),
    'markdown',
    'one\n\n**two**',
    'one more\n\n**two**',
  ],
] as const)('merges the latest text into the other format: %s', (_, base, typed, contentFormat, content, expected) => {
  // Base and typed text in each row are in the format that the server's note doesn't have.
  const own = { content: typed, contentFormat: contentFormat === 'markdown' ? 'tiptap-json' : 'markdown' } as const
  const joined = mergeWithConvertedNote(own, { title: 'T', content, contentFormat } as Note, { base, sent: [] })
  // Merged rich text is JSON with block structure, so its plain text is compared instead.
  if (contentFormat === 'markdown') expect(joined?.content).toBe(expected)
  else expect(joined?.contentText).toBe(expected)
})

// Each row has a base and two states of the same typing. The last word of "mid v1 v" is incomplete
// and must count as the start of "v2" in "mid v1 v2 v3", or the merge would contain both.
it.each([
  ['at the start of a line', 'mid end', 'v1 v2 v1mid end', 'v1 v2 v18 v19 mid end'],
  ['before a space', 'mid end', 'mid v1 v end', 'mid v1 v2 v3 end'],
  ['at the end', 'mid', 'mid v1 v', 'mid v1 v2 v3'],
  ['before a word that begins the same', 'mid', 'mmid', 'more mid'],
  ['as more letters of a word', 'mid', 'midd', 'middle'],
  ['in Chinese', '世界', '你世界', '你好世界'],
  ['in a new paragraph', 'mid\n\nend', 'mid\n\nnew wo\n\nend', 'mid\n\nnew words\n\nlast\n\nend'],
])('merges text typed %s only once, whether its older or newer state is first', (_, base, older, newer) => {
  const write = (text: string) => rich('one', ...text.split('\n\n'))
  for (const [typed, stored] of [
    [older, newer],
    [newer, older],
  ] as const) {
    // The base has only "one" here, so this change by others must survive while outdated typing is
    // dropped.
    const server = { title: 'T', content: `one by others\n\n${stored}`, contentFormat: 'markdown' } as Note
    const own = { content: write(typed), contentFormat: 'tiptap-json' } as const
    const joined = mergeWithConvertedNote(own, server, { base: write(base), sent: [] })
    expect(joined?.content).toBe(`one by others\n\n${newer}`)
    // If the older state is stored, the merged text differs from it and still has to be sent.
    expect(joined?.isDelivered).toBe(stored === newer)
  }
})

it('keeps removed text removed, and other text at the same place', () => {
  const join = (base: string, typed: string, content: string) =>
    mergeWithConvertedNote(
      { content: rich(typed), contentFormat: 'tiptap-json' },
      { title: 'T', content, contentFormat: 'markdown' } as Note,
      { base: rich(base), sent: [] },
    )?.content
  expect(join('one two three', 'one three', 'one two three four')).toBe('one three four')
  // "meet" begins "meeting", but that word is already in the base, so this counts as a removal and
  // not as an older state.
  expect(join('meeting today', 'meet today', 'meeting today at ten')).toBe('meet today at ten')
  expect(join('mid', 'mid v1?', 'mid v1')).toBe('mid v1?')
  // The space typed after "at" ends the word, so it isn't an incomplete "attic". Sorting leaves
  // open which insertion comes first.
  expect(join('mid', 'at mid', 'attic mid')?.match(/\w+/g)?.sort()).toEqual(['at', 'attic', 'mid'])
  expect(join('mid', 'at mid', 'a bat mid')?.match(/\w+/g)?.sort()).toEqual(['a', 'at', 'bat', 'mid'])
})

it.each([
  ['one two', true],
  ['one three', false],
])(
  'without a merge base, treats a text as saved only if the note has all of its words: "%s"',
  (content, isDelivered) => {
    const server = { title: 'T', content: rich('one', 'and two'), contentFormat: 'tiptap-json' } as Note
    const joined = mergeWithConvertedNote({ content, contentFormat: 'markdown' }, server, { sent: [] })
    // "one two" is found in order across both paragraphs; "one three" gives null, which the
    // comparison turns into false.
    expect(joined?.isDelivered === true).toBe(isDelivered)
  },
)
