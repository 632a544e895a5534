/*
 * Runs mergeTexts on a base and two edits of it. The table states the exact merged text for each
 * case, then swaps the two sides and compares only letters and digits. Later tests pass the
 * `isTyped` and `sent` hints, repeat merges behind a long unchanged prefix, and limit the CPU time
 * for large insertions. The last one generates edits from seeds and checks which words survive
 * instead of the exact text.
 */
import { expect, it } from 'vitest'
import { mergeTexts } from './threeWayMerge'

/**
 * Where both sides insert different text at one place, `other` goes first unless the part from
 * `own` ranks lower in orderParts. With an empty base, 'mine' and 'theirs' both rank 0, so
 * 'theirs' leads and addMissingSpaces puts the space between them.
 */
const cases: [what: string, base: string, own: string, other: string, joined: string][] = [
  ['a word goes on, and another follows it', 'the cat', 'the cats', 'the cat sleeps', 'the cats sleeps'],
  ['the same in Russian', 'кот', 'коты', 'кот спит', 'коты спит'],
  ['one writes', 'Plan', 'Plan mine', 'Plan', 'Plan mine'],
  ['both write at the end', 'Plan', 'Plan mine', 'Plan theirs', 'Plan theirs mine'],
  ['both begin', '', 'mine', 'theirs', 'theirs mine'],
  ['in two places', 'Plan of 2026', 'My plan of 2026', 'Plan of 2027', 'My plan of 2027'],
  ['one takes words out, the other writes behind them', 'Plan of 2026', 'Plan', 'Plan of 2026 theirs', 'Plan theirs'],
  ['letters put into one word', 'color', 'colour', 'colors', 'colours'],
  ['letters put into one word at one place', 'car', 'cart', 'cars', 'cars cart'],
  ['digits of two numbers', '20', '200', '120', '120 200'],
  ['a word taken back in Chinese', '会议记录', '会议', '会议记录二', '会议二'],
  [
    'a paragraph and three words',
    'Buy milk.',
    'Buy milk and bread today.',
    'Buy milk.\n\nAnn pays.',
    'Buy milk and bread today.\n\nAnn pays.',
  ],
  ['two lines at the end', 'List', 'List\nof mine', 'List\nof theirs', 'List\nof theirs\nof mine'],
  ['one writes on where the other begins a line', 'a\nfo', 'a\nfoo', 'a\nfo\nbar', 'a\nfoo\nbar'],
  ['the same change twice', 'old text', 'new text', 'new text', 'new text'],
  ['the same word', 'a red car', 'a blue car', 'a green car', 'a green blue car'],
  ['the same word in Chinese', '周三开会', '周四开会', '周五开会', '周五四开会'],
  ['one removes what the other leaves', 'one\ntwo\nthree\n', 'one\nthree\n', 'one\ntwo\nthree!\n', 'one\nthree!\n'],
  ['one removes what the other changes', 'one\ntwo\n', 'one\n', 'one\ntwo and a half\n', 'one\ntwo and a half\n'],
  ['the same in the last line', 'one\ntwo', 'one', 'one\ntwo and a half', 'one\ntwo and a half'],
  // Text sent without an answer and then edited by others is kept once.
  ['words that went on', 'Plan', 'Plan half', 'Plan half a word', 'Plan half a word'],
  ['in another order', 'Plan', 'Plan a b c d e', 'Plan c d a b', 'Plan c d a b e'],
  ['with the signs behind its words', '', 'a. b. c.', 'x. y. a. b.', 'x. y. a. b. c.'],
  // Two people may well begin with the same words: what each has written stays in one piece.
  ['alike', '', 'from the first', 'from the second', 'from the second from the first'],
  ['alike in a line', 'Plan\n', 'Plan: call Ann\n', 'Plan: call Bert\n', 'Plan: call Bert: call Ann\n'],
  ['before and behind', 'one', 'one\ntwo', 'zero\none\ntwo\nthree', 'zero\none\ntwo\nthree'],
  ['among others', '', 'mine', 'theirs, mine, theirs', 'theirs, mine, theirs'],
  ['in lines', 'a 1\nb', 'a 1 2\nb 3', 'a 1 2\nb 3 4', 'a 1 2\nb 3 4'],
  ['a line before one that both have written', 'old', 'mine\nboth\nold', 'both\nold', 'mine\nboth\nold'],
  ['a line that went on', '', 'one\nmilk', 'one\nmilk and tea', 'one\nmilk and tea'],
  ['lines of which one is in both', 'List', 'List\nmilk\ntea', 'List\nmilk\nbread', 'List\nmilk\nbread\ntea'],
  ['sentences that share a word', '', 'I like the cat', 'We saw the dog', 'We saw the dog I like the cat'],
  // Different words are both kept, even if they begin alike.
  ['half a word', 'Plan', 'Plan of t', 'Plan of the team', 'Plan of the team t'],
  ['a name like another', '', 'an', 'another', 'another an'],
  // Signs and spaces.
  ['a sign at the end', 'Plan', 'Plan?', 'Plan!', 'Plan!?'],
  ['a sign that is gone', 'Plan?', 'Plan', 'Plan. Now', 'Plan. Now'],
  ['words before a sign', 'Plan : a', 'Plan : b', 'Plan of May : a', 'Plan of May : b'],
  ['Chinese', '会议', '会议记录', '会议纪要', '会议纪要记录'],
  ['Chinese with spaces', '会议 2026', '会议 2026 甲', '周会议 2026', '周会议 2026 甲'],
  ['a space that one misses', 'one two ', 'one two three', 'one two', 'one two three'],
]

it.each(cases)('%s', (_, base, own, other, joined) => {
  expect(mergeTexts(base, own, other)).toBe(joined)
  // Sorting the characters makes order, spaces and signs irrelevant. The swapped merge may place
  // the insertions the other way round, but must keep the same letters and digits.
  const said = (text: string) => (text.match(/[\p{L}\p{N}]/gu) ?? []).sort().join('')
  expect(said(mergeTexts(base, other, own))).toBe(said(joined))
})

it.each([
  // Half a word, finished in another window, and the other way round.
  [true, 'Plan Ann', 'Plan Anna and Bert', 'Plan Anna and Bert'],
  [true, 'Plan Anna', 'Plan Ann', 'Plan Anna'],
  [false, 'Plan Ann', 'Plan Anna', 'Plan Anna Ann'],
])(
  'a word that another one begins with is half of it only where the same writer has typed both: %s',
  (isTyped, ...texts) => {
    const [own, other, joined] = texts
    // The hint is only asked when the shorter part is the last of its text and the longer one goes
    // on with more letters, as 'Ann' does in 'Anna'.
    expect(mergeTexts('Plan', own, other, { isTyped: () => isTyped })).toBe(joined)
  },
)

it('recognizes own text that arrived without an answer, and removes it when it is deleted here', () => {
  // Both versions are found in `other` but not in the base 'Buy', and the longest becomes the
  // merge base. Against it, `own` has deleted ' and bread' and `other` has added ', Ann pays'.
  const sent = ['Buy milk and bread', 'Buy milk']
  expect(mergeTexts('Buy', 'Buy milk', 'Buy milk and bread, Ann pays', { sent })).toBe('Buy milk, Ann pays')
  expect(mergeTexts('Plan', 'Plan one two', 'Plan one theirs', { sent: ['Plan one'] })).toBe('Plan one theirs two')
})

it.each([0, 100_000])('keeps text contained in both versions once, also after %i characters', (length) => {
  // The line has 26 characters with its line break, so 100,000 gives 4,000 lines, or 104,000
  // characters, and 0 gives no prefix.
  const before = 'Nobody changes this line.\n'.repeat(length / 25)
  const write = (...lines: readonly [string, string, string]) =>
    `${before}one${lines[0]}\n\ntwo${lines[1]}\n\nthree${lines[2]}\n`
  const base = write('', '', '')
  const own = write('', ' mine', '')
  expect(mergeTexts(base, own, write('', ' mine', ' theirs'))).toBe(write('', ' mine', ' theirs'))
  expect(mergeTexts(base, own, write(' theirs', ' theirs mine', ''))).toBe(write(' theirs', ' theirs mine', ''))
  const later = write('', ' mine', ' later')
  expect(mergeTexts(base, later, own)).toBe(later)
  // Both sides add to the third paragraph, so the text from `other` comes first there: ' theirs
  // later'.
  expect(mergeTexts(base, later, write(' theirs', ' mine', ' theirs'))).toBe(write(' theirs', ' mine', ' theirs later'))
})

it('merges two long texts at one place quickly', () => {
  // The numbers repeat after 49,999 words, so each text goes through its words a little over three
  // times. Together the texts exceed `maxInPlace`, which makes each insertion a single part.
  const write = (seed: number) =>
    Array.from({ length: 160_000 }, (_, index) => ((index * seed) % 49_999).toString(36)).join(' ')
  const [own, other] = [write(7), write(11)]
  const start = process.cpuUsage()
  expect(mergeTexts('', own, other).length).toBeGreaterThan(own.length)
  // cpuUsage counts microseconds, so the limit is 10 seconds of user CPU time, not of waiting.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(10_000)
})

it('of any changes that two make, no word is lost and none is there twice', () => {
  for (let seed = 1; seed <= 500; seed += 1) {
    let state = seed
    const roll = (below: number) => {
      // A fixed sequence for each seed keeps failures repeatable. The product stays below 2^53, so
      // it is exact. Seed 1 gives 48,271, and its remainder by 8 is 7, so that base has 8 words.
      state = (state * 48_271) % 2_147_483_647
      return state % below
    }
    const base = Array.from({ length: 1 + roll(8) }, (_, index) => `b${index}${roll(3) ? '' : '.'}`)
    const gaps = base.map(() => [' ', ' ', '  ', '\n', ' \n'][roll(5)])
    const write = (name: string) => {
      // The first word always stays. Any other is dropped, along with its gap, in one of five
      // rolls.
      const words = base.map((word, index) => (index > 0 && roll(5) === 0 ? '' : word + gaps[index]))
      // The side and the count make each inserted word unique, so a repeated word in the result
      // can only come from the merge.
      for (let count = roll(4); count > 0; count -= 1) words.splice(roll(words.length + 1), 0, `${name}${count} `)
      const text = words.join('').trim()
      // In one of four rolls, spaces before other whitespace go, so the sides may also differ in
      // whitespace alone.
      return roll(4) ? text : text.replace(/ (?=\s)/g, '')
    }
    const texts = [
      base
        .map((word, index) => word + gaps[index])
        .join('')
        .trim(),
      write('own'),
      write('other'),
    ] as const
    const joined = mergeTexts(...texts)
    const wordsOf = (text: string): readonly string[] => text.match(/\w+/g) ?? []
    const [before, own, other] = [wordsOf(texts[0]), wordsOf(texts[1]), wordsOf(texts[2])]
    const now = wordsOf(joined)
    const known = new Set([...own, ...other])
    // A base word that only one side removed may stay or go, since an edit can win over a removal.
    // New words and those that both sides kept must be there.
    const isNeeded = (word: string) => !before.includes(word) || (own.includes(word) && other.includes(word))
    const message = JSON.stringify([...texts, joined])
    expect(now.length, message).toBe(new Set(now).size)
    expect(
      [...known].filter((word) => isNeeded(word) && !now.includes(word)),
      message,
    ).toEqual([])
    // This also catches words that both sides removed, and two words joined without a space, such
    // as 'own1b2'.
    expect(
      now.filter((word) => !known.has(word)),
      message,
    ).toEqual([])
  }
})
