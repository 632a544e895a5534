import { afterEach, beforeEach, expect, it } from 'vitest'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('a note left by closed windows stands in every window, whole, until somebody goes on with it', async () => {
  const day = dateKeyFromToday()
  for (const note of ['two chapters', 'two chapters and a poem', 'aloud']) {
    const page = await openPage()
    page.openShelf('habit-notes').keep('read', { note, day })
    page.leave()
  }
  await openPage()
  const { openTypedNote } = await import('./typedNotes')
  const [first, second] = [openTypedNote('read'), openTypedNote('read')]
  expect([first.text, second.text]).toEqual(Array(2).fill('two chapters and a poem aloud'))
  first.keep('all of it')
  expect(openTypedNote('read').text).toBe('all of it')
  first.drop('all')
  expect(openTypedNote('read').text).toBe('all of it')
  first.drop('all of it')
  expect(openTypedNote('read').text).toBeUndefined()
})
