/*
 * Checks merging at three levels: the fields of a save, the items of a list, and the order of
 * names. Strings split into letters stand for lists, so each letter is one item.
 */
import { expect, it } from 'vitest'
import { mergeChange, mergeLists } from './mergeChange'
import { mergeOrder } from './mergeOrder'

it('keeps only the changed fields of a save', () => {
  const base = { title: 'Call Ann', color: 'red', ids: ['a', 'b'], end: null }
  const now = { title: 'Call Ann today', ids: ['b', 'c'] }
  const sent = { title: 'Please call Ann', color: 'red', ids: ['a', 'b', 'd'], end: undefined }
  // `color` equals its base, and an undefined `end` counts as equal to null, so both are left out.
  // In `ids`, the stored list took out "a" and added "c", and the save adds "d".
  expect(mergeChange({ ...sent, base }, now)).toEqual({ title: 'Please call Ann today', ids: ['b', 'c', 'd'] })
  expect(mergeChange({ ...sent, base })).toEqual({ title: 'Please call Ann', ids: ['a', 'b', 'd'] })
  // Without a base nothing can be compared, so all fields pass unmerged.
  expect(mergeChange(sent, now)).toEqual(sent)
})

it.each([
  ['added by both', 'ab', 'axb', 'aby', 'axby'],
  ['taken out by one, and added by the other', 'abc', 'ac', 'abcd', 'acd'],
  ['moved by one, and added by the other', 'abc', 'cab', 'abxc', 'cabx'],
  ['moved by the others', 'abc', 'abcx', 'cba', 'cbax'],
  ['new to both', '', 'xy', 'z', 'zxy'],
])('joins lists: %s', (_, base, own, now, joined) => {
  expect(mergeLists([...base], [...own], [...now]).join('')).toBe(joined)
})

it('knows the things of a list by their ids', () => {
  const [ann, ben] = [
    { userId: 'ann', right: 'read' },
    { userId: 'ben', right: 'read' },
  ]
  const own = [{ ...ann, right: 'write' }, ben]
  const now = [ann, { ...ben, right: 'none' }]
  expect(mergeLists([ann, ben], own, now)).toEqual([own[0], now[1]])
  // Ann is gone from the stored list, so she stays out although the user changed her entry.
  expect(mergeLists([ann, ben], own, [ben])).toEqual([ben])
})

it.each([
  ['one to the top, another to the end', 'ACDEFB', 'BACDEF', 'ADEFBC', 'BADEFC'],
  ['behind what goes elsewhere', 'ABCDE', 'EABCD', 'ACDEB', 'EACDB'],
  ['before what stays', '345621', '634521', '345612', '634512'],
])('keeps places in a list that two have arranged: %s', (_, base, own, other, joined) => {
  // With "places", a moved name follows the last one that the other side hasn't moved. In the
  // first case C stands behind B, but B went to the top, so C follows F.
  const join = (...lists: string[]) =>
    mergeOrder([...base], ...(lists.map((list) => [...list]) as [string[], string[]]), () => true, undefined, 'places')
  // Swapping the two sides must not change the result.
  expect([join(own, other).join(''), join(other, own).join('')]).toEqual([joined, joined])
})
