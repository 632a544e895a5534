/*
 * Checks how queries and texts are turned into index words, and how matches are counted and
 * excerpted in long or differently encoded texts.
 */
import { expect, it } from 'vitest'
import { countMatches, excerpt, matchExpression, queryTerms, toIndexedText } from './searchText'

it('limits the number of words of a query', () => {
  const words = (query: string) =>
    (matchExpression(queryTerms(query)) ?? '').replace(/["*]/g, '').split(/\s+/).filter(Boolean)
  // Duplicates are dropped by exact comparison, so the capitalized form remains as a second term.
  expect(words('meeting Meeting meeting notes')).toEqual(['meeting', 'Meeting', 'notes'])
  for (const unit of ['a.', 'a ', '中', '中 ', 'word ']) {
    const found = words(unit.repeat(3000))
    expect(found.length).toBeLessThan(30)
    // Symbols within a word are indexed as separate words.
    expect(new Set(found.filter((word) => !word.startsWith('ꙮ')))).toEqual(new Set([unit.replace(/\W$/u, '') || '中']))
  }
})

it('finds matches in long texts, regardless of accents and spaces', () => {
  const line = 'Nothing to see, naïve reader.\n'
  // Each repeated line has 30 characters, so the matching line starts at 270,000, in the third
  // chunk that `excerpt` and `countMatches` examine.
  const text = `${line.repeat(9000)}The café opens.\n${line.repeat(9000)}`
  expect(excerpt(text, ['cafe'])).toMatch(/^….*The café opens\. Nothing.*…$/)
  expect(countMatches(text, ['cafe'])).toBe(1)
  // 18,000 lines contain the word, but counting stops at `maxMatches`.
  expect(countMatches(text, ['naive'])).toBe(10_000)
  // This used to overflow the stack.
  expect(countMatches(`汉${' '.repeat(8_000_000)}汉 字`, ['汉字'])).toBe(1)
})

it.each(['Чайковский', 'ガラス', '한국어', 'Ελλάδα', 'café'])('finds %s as macOS writes it in file names', (word) => {
  // NFD stores "é" as "e" and a combining accent, which must be treated like the single character.
  const title = `1 ${word} 2`.normalize('NFD')
  expect(toIndexedText(title)).toBe(toIndexedText(`1 ${word} 2`))
  expect(countMatches(title, queryTerms(word))).toBe(1)
})
