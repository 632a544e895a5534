/*
 * Checks that notes left by closed pages are joined into one, and that they give way once a window
 * keeps a note of its own.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('a note left by closed windows stands in every window, whole, until somebody goes on with it', async () => {
  // Notes of any other day would be dropped on opening, so the ones left here carry today's.
  const day = dateKeyFromToday()
  for (const note of ['two chapters', 'two chapters and a poem', 'aloud']) {
    const page = await openPage()
    page.openShelf('habit-notes').keep('read', { note, base: 'two', writer: note, day })
    page.leave()
  }
  await openPage()
  const { openTypedNote } = await import('./typedNotes')
  const [first, second] = [openTypedNote('read'), openTypedNote('read')]
  const whole = { note: 'two chapters and a poem aloud', base: 'two' }
  expect([first.typed, second.typed]).toMatchObject([whole, whole])
  first.keep({ note: 'all of it', base: '', writer: 'first' })
  expect(openTypedNote('read').typed?.note).toBe('all of it')
  // 'all' differs from the kept note, so nothing is dropped; text typed after sending survives
  // like this.
  first.drop('all')
  expect(openTypedNote('read').typed?.note).toBe('all of it')
  first.drop('all of it')
  expect(openTypedNote('read').typed).toBeNull()
})
