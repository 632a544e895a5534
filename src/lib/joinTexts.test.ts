/*
 * Checks how two edits of one text are joined, first with written examples and then with 500
 * generated rounds. The examples fix the exact result, including who comes first. The rounds only
 * compare which words are left, not their order.
 */
import { expect, it } from 'vitest'
import { joinTexts } from './joinTexts'

/**
 * Where both replace the same word, the other's comes first: "green" and "blue" give "green blue".
 * No space is put in after a Chinese character.
 */
const cases: [what: string, base: string, own: string, other: string, joined: string][] = [
  [
    'a paragraph and three words',
    'Buy milk.',
    'Buy milk and bread today.',
    'Buy milk.\n\nAnn pays.',
    'Buy milk and bread today.\n\nAnn pays.',
  ],
  ['two paragraphs at the end', 'List', 'List\nof mine', 'List\nof theirs', 'List\nof theirs\nof mine'],
  ['one writes on where the other begins a line', 'a\nfo', 'a\nfoo', 'a\nfo\nbar', 'a\nfoo\nbar'],
  ['the same change twice', 'old text', 'new text', 'new text', 'new text'],
  ['the same word', 'a red car', 'a blue car', 'a green car', 'a green blue car'],
  ['the same word in Chinese', '周三开会', '周四开会', '周五开会', '周五四开会'],
  ['one removes what the other leaves', 'one\ntwo\nthree\n', 'one\nthree\n', 'one\ntwo\nthree!\n', 'one\nthree!\n'],
  ['one removes what the other changes', 'one\ntwo\n', 'one\n', 'one\ntwo and a half\n', 'one\ntwo and a half\n'],
  ['both begin', '', 'mine', 'theirs', 'theirs mine'],
]

it.each(cases)('%s', (_, base, own, other, joined) => {
  expect(joinTexts(base, own, other)).toBe(joined)
})

it('no word of either is lost, wherever they write', () => {
  // A fixed seed repeats the same rounds in each run, so a failure can be reproduced. The products
  // stay far below 2 ** 53, so they are exact.
  let seed = 7
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  for (let round = 0; round < 500; round += 1) {
    const base = Array.from({ length: random(12) }, (_, index) => `w${index}${random(4) ? ' ' : '\n'}`).join('')
    const write = (who: string) => {
      let text = base
      for (let count = 1 + random(3); count > 0; count -= 1) {
        // Words go in only at the start, the end or a whitespace character, so no word of the base
        // is split.
        const places = [0, text.length, ...[...text.matchAll(/\s/g)].map(({ index }) => index)]
        const at = places[random(places.length)] as number
        // Writer, round and count make each added word unique.
        text = `${text.slice(0, at)} ${who}${round}x${count} ${text.slice(at)}`
      }
      return text
    }
    const [own, other] = [write('a'), write('b')]
    const words = joinTexts(base, own, other).match(/\w+/g) ?? []
    // The set drops base words that both texts share. The joined words are not reduced, so a word
    // that appears twice fails as well as a lost one.
    expect([...words].sort()).toEqual([...new Set(`${own} ${other}`.match(/\w+/g) ?? [])].sort())
  }
})
