import { expect, it } from 'vitest'
import { matchExpression, queryTerms } from './searchText'

it('asks the index for little, whatever was pasted', () => {
  const words = (query: string) =>
    (matchExpression(queryTerms(query)) ?? '').replace(/["*]/g, '').split(/\s+/).filter(Boolean)
  expect(words('meeting Meeting meeting notes')).toEqual(['meeting', 'Meeting', 'notes'])
  for (const unit of ['a.', 'a ', '中', '中 ', 'word ']) {
    const found = words(unit.repeat(3000))
    expect(found.length).toBeLessThan(30)
    // Signs within a word are words of their own there.
    expect(new Set(found.filter((word) => !word.startsWith('ꙮ')))).toEqual(new Set([unit.replace(/\W$/u, '') || '中']))
  }
})
