/*
 * Tests how a passage becomes an anchor, how stored anchors are read, and how a passage is found
 * again in changed text. The tables hold the input and expected result of each case; offsets count
 * UTF-16 units from 0. Later cases build their anchors with the real builder, so they also depend
 * on its trimming and context.
 */
import { expect, it } from 'vitest'
import { buildCommentAnchor, type CommentAnchor, parseCommentAnchor, shortenCommentQuote } from './anchor'
import { anchoredText, locateAnchor, relocateAnchorQuote } from './relocate'

const build = (documentText: string, start: number, end: number) =>
  buildCommentAnchor({ editor: 'tiptap', documentText, start, end })

// In the first row, the range 2 to 15 has two blanks at either end, so the anchor shrinks to 4 to
// 13. In the long one, only `quote` is cut to 1200: `end` stays 1500, and the suffix is taken from
// there.
it.each([
  [
    'blanks around two words',
    'a   two words   z',
    2,
    15,
    { quote: 'two words', prefix: 'a   ', suffix: '   z', start: 4, end: 13 },
  ],
  ['the whole text', 'word', 0, 4, { quote: 'word', prefix: '', suffix: '' }],
  ['offsets beyond the text', 'word', -3.7, 99, { start: 0, end: 4 }],
  ['a very long passage', `${'x'.repeat(1500)}y`, 0, 1500, { quote: 'x'.repeat(1200), end: 1500, suffix: 'y' }],
  ['nothing', 'word', 2, 2, null],
  ['an end before its start', 'word', 3, 1, null],
  ['blanks alone', 'a \u3000\u00a0 b', 1, 5, null],
])('makes an anchor of %s', (_, text, start, end, expected) => {
  const anchor = build(text, start, end)
  // Rows list only the fields that matter to them, so the match is partial.
  if (expected) expect(anchor).toMatchObject(expected)
  else expect(anchor).toBeNull()
})

it('shortens long stored anchors, and returns null for invalid ones', () => {
  const stored = { version: 1, kind: 'text', editor: 'markdown', quote: 'q', start: -4, end: 7.9 }
  // What reading makes of `stored`: -4 is raised to 0, 7.9 loses its fraction, missing context
  // becomes empty, and a missing `createdAt` becomes 0. The unknown field `more` must disappear.
  const read = { ...stored, prefix: '', suffix: '', start: 0, end: 7, createdAt: 0 }
  expect(parseCommentAnchor(JSON.stringify({ ...stored, more: true }))).toEqual(read)
  // Of 40 characters, the last 32 stay, since those stand next to the passage.
  expect(parseCommentAnchor({ ...stored, prefix: `${'a'.repeat(8)}${'b'.repeat(32)}` })?.prefix).toBe('b'.repeat(32))
  // Each entry spoils one field of a valid anchor. Numbers in strings count as invalid and aren't
  // converted.
  const wrong = [{ version: '1' }, { kind: 'Text' }, { editor: 'html' }, { quote: ' ' }, { start: '4' }, { end: null }]
  for (const fields of wrong) expect(parseCommentAnchor({ ...stored, ...fields }), JSON.stringify(fields)).toBeNull()
  for (const text of ['', 'null', '{', null, undefined]) expect(parseCommentAnchor(text)).toBeNull()
})

it('shows quotes on one line, without hidden block markers', () => {
  const quote = 'One  line ^blk_01234567-89ab-cdef-0123-456789abcdef\nand more'
  // The marker is still part of the stored quote and is removed only for display.
  const anchor = buildCommentAnchor({ editor: 'markdown', documentText: quote, start: 0, end: quote.length })!
  expect(shortenCommentQuote(anchor)).toBe('One line and more')
  expect(shortenCommentQuote(anchor, 8)).toBe('One line…')
})

/**
 * Starts from a valid anchor for `x`, so that a row names just the fields it is about.
 */
const anchor = (fields: Partial<CommentAnchor>) => ({
  ...build('x', 0, 1)!,
  quote: 'here',
  prefix: '',
  suffix: '',
  ...fields,
})

// Expected are the start and whether the match is exact. For `here......here` with a start of 9,
// the places 0 and 10 are 9 and 1 away, so 10 wins. For `aa.aa` with 1.5, both are equally far,
// and the earlier one is taken.
it.each([
  ['where it was, though another place looks more alike', 'here, not here', { start: 0, prefix: 'not ' }, [0, true]],
  ['behind text that was added', 'New. Was here.', { start: 4, prefix: 'Was ' }, [9, false]],
  [
    'where more of what stood around it still does',
    'a here b, c here d',
    { start: 3, prefix: 'c ', suffix: ' d' },
    [12, false],
  ],
  ['at the nearer of two equal places', 'here......here', { start: 9 }, [10, false]],
  ['at the nearer one far away, too', `here${' '.repeat(30_000)}here`, { start: 14_000 }, [0, false]],
  ['at the earlier one between two', 'aa.aa', { quote: 'aa', start: 1.5 }, [0, false]],
  ['nowhere', 'gone', { start: 0 }, null],
  ['nowhere in an empty text', '', { start: 0 }, null],
])('finds a passage %s', (_, text, fields, expected) => {
  const match = relocateAnchorQuote(text, anchor(fields))
  // `match &&` passes null through, so the rows without a match compare with null.
  expect(match && [match.start, match.exact]).toEqual(expected)
})

it.each([
  [
    'rich text that has become Markdown',
    'tiptap',
    'One bold wordSee the plan, it is good.',
    'wordSee the plan, it',
    'One **bold word** ^blk_01234567-89ab-cdef-0123-456789abcdef\n\nSee [the plan](https://a.test/plan), it is good.',
    'word** ^blk_01234567-89ab-cdef-0123-456789abcdef\n\nSee [the plan](https://a.test/plan), it',
  ],
  [
    'Markdown that has become rich text',
    'markdown',
    'it is **good**\n\n- it is [**good**](https://a.test) for 你好',
    '[**good**](https://a.test) for 你好',
    'it is goodit is good for 你好',
    'good for 你好',
  ],
  ['its last words', 'tiptap', 'So it ends (here).', '(here).', 'So it ends (**here**).', '(**here**).'],
  ['its last words, back', 'markdown', 'It ends **here\\!**', 'ends **here\\!**', 'It ends here!', 'ends here!'],
] as const)('finds a passage in %s', (_, editor, before, quote, text, found) => {
  const start = before.indexOf(quote)
  const anchor = buildCommentAnchor({ editor, documentText: before, start, end: start + quote.length })!
  // The text is searched as the other editor's kind, not the one the anchor was made in.
  const kind = editor === 'tiptap' ? 'markdown' : 'tiptap'
  const match = locateAnchor(anchoredText(kind, text), anchor)
  // Compares the slice rather than offsets: the range has to take in whole Markdown marks, such as
  // both pairs of asterisks around `here`.
  expect(match && text.slice(match.start, match.end)).toBe(found)
})
