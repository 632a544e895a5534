/*
 * Checks how joinTitles merges two renamings of one title: fixed examples first, then a pair that
 * differs only in who typed a word, then 300 generated cases. The seed is the loop counter and
 * appears in no message; a failure prints the three word lists instead.
 */
import { expect, it } from 'vitest'
import { joinTitles } from './joinTitles'
import { dice } from './testBench'

it.each([
  ['Plan', 'Plan mine', 'Plan', 'Plan mine'],
  ['Plan', 'Plan mine', 'Plan theirs', 'Plan theirs mine'],
  ['Plan of 2026', 'My plan of 2026', 'Plan of 2027', 'My plan of 2027'],
  ['Plan of 2026', 'Plan', 'Plan of 2026 theirs', 'Plan theirs'],
  ['Plan', 'Plan half', 'Plan half a word', 'Plan half a word'],
  ['Plan', 'Plan of t', 'Plan of the team', 'Plan of the team t'],
  ['Plan', 'Plan?', 'Plan!', 'Plan!?'],
  ['Plan?', 'Plan', 'Plan. Now', 'Plan. Now'],
  ['Plan : a', 'Plan : b', 'Plan of May : a', 'Plan of May : b'],
  // An earlier name by this writer has arrived, and others have gone on from it.
  ['Plan', 'Plan one two', 'Plan one theirs', 'Plan one theirs two'],
  ['Plan', 'Plan a b c d e', 'Plan c d a b', 'Plan c d a b e'],
  ['会议', '会议记录', '会议纪要', '会议纪要记录'],
  ['会议 2026', '会议 2026 甲', '周会议 2026', '周会议 2026 甲'],
])('"%s" that became "%s" and "%s"', (base, own, other, joined) => {
  expect(joinTitles(base, own, other)).toBe(joined)
})

it.each([
  [false, 'Plan Anna Ann'],
  [true, 'Plan Anna'],
])(
  'a word that the other one begins with is half of it only where the same writer has typed both: %s',
  (isTyped, joined) => {
    // "Ann" begins "Anna". If the callback says yes, it counts as the unfinished word and
    // disappears; if no, it stays as a word of its own, after theirs.
    expect(joinTitles('Plan', 'Plan Ann', 'Plan Anna', ['Plan Ann'], () => isTyped)).toBe(joined)
  },
)

it('of any changes that two make, none is lost and none is there twice', () => {
  for (let seed = 1; seed <= 300; seed += 1) {
    const roll = dice(seed)
    // The closing dot keeps any generated word from being the beginning of another, so the rule
    // for half-typed words stays out of this test.
    const base = Array.from({ length: 1 + roll(5) }, (_, index) => `b${index}.`)
    const change = (name: string) => {
      const words = base.filter((_, index) => index === 0 || roll(4) > 0)
      for (let count = roll(3); count > 0; count -= 1) words.splice(roll(words.length + 1), 0, `${name}${count}.`)
      return words
    }
    const [own, other] = [change('own'), change('other')]
    const joined = joinTitles(base.join(' '), own.join(' '), other.join(' ')).split(' ')
    // An added word stays; a base word stays only if both kept it. From "b0. b1.", own "b0. own1."
    // and other "b0. b1. other1." leave b0., own1. and other1.
    const isKept = (word: string) => !base.includes(word) || (own.includes(word) && other.includes(word))
    const expected = [...new Set([...own, ...other])].filter(isKept)
    // Sorting leaves the order unchecked, but a doubled word still fails, as the joined list is
    // not made unique.
    expect(joined.sort(), `${base} | ${own} | ${other}`).toEqual(expected.sort())
  }
})
