/*
 * Checks that `findListedLinks` pairs default labels in a Markdown excerpt with the notes they
 * link to.
 */
import { expect, it } from 'vitest'
import { findListedLinks } from './listedLinks'

it('finds links without text at the start of a Markdown note, in text order', () => {
  const [plan, seeds] = ['11111111-1111-4111-8111-111111111111', '22222222-1111-4111-8111-111111111111']
  const content = `See [[note:${plan}]], [[note:${plan}|mine]] and [[note:${seeds}]].`
  const list = (contentText: string) => findListedLinks({ content, contentText, contentFormat: 'markdown' })
  expect(list('See Linked note, mine and Linked note.')).toEqual([
    ['Linked note', plan],
    ['Linked note', seeds],
  ])
  // The label occurs once in this excerpt, so only the first link without an alias is returned,
  // although the content has two.
  expect(list('See 关联笔记, mine')).toEqual([['关联笔记', plan]])
})
