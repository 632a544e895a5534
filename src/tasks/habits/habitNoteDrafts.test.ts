/*
 * Checks how note drafts outlive their window and their day. Pages are opened and left to orphan
 * drafts, which are then read through `openHabitNoteDraft` or collected by `takeOrphanedNotes`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { getOfflineScope } from '@/offline'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

const day = dateKeyFromToday()
const success = { checkinDate: day, status: 'success' } as const

it('shows an orphaned note in every window until it is edited', async () => {
  for (const note of ['two chapters', 'two chapters and a poem', 'aloud']) {
    const page = await openPage()
    const words = { note, base: 'two', writer: note, tick: null, habitId: 'read', workspace: 'personal' }
    // The key ends in a space because it joins the habit id and the date of the check-in, and here
    // there is no check-in.
    page.openUnsentStore('habit-notes').save('read ', words)
    page.leave()
  }
  await openPage()
  const { openHabitNoteDraft } = await import('./habitNoteDrafts')
  const open = () => openHabitNoteDraft({ id: 'read' })
  const [first, second] = [open(), open()]
  // The second note contains the first, so the first isn't repeated; 'aloud' is new and gets
  // appended.
  const whole = { note: 'two chapters and a poem aloud', base: 'two' }
  expect([first.draft, second.draft]).toMatchObject([whole, whole])
  first.save({ note: 'all of it', base: '', writer: 'first', tick: success })
  expect(open().draft?.note).toBe('all of it')
  // The argument has to equal the whole draft. 'all' doesn't, as if the user had typed on since
  // sending it.
  first.drop('all')
  expect(open().draft?.note).toBe('all of it')
  first.drop('all of it')
  expect(open().draft).toBeNull()
})

it('assigns a note from an earlier day to its check-in, or keeps it for the next one', async () => {
  const page = await openPage()
  const { openHabitNoteDraft } = await import('./habitNoteDrafts')
  const tick = { ...success, checkinDate: dateKeyFromToday(-1) }
  openHabitNoteDraft({ id: 'read' }).save({ note: 'two chapters', base: '', writer: 'field', tick })
  openHabitNoteDraft({ id: 'walk' }).save({ note: 'to the lake', base: '', writer: 'field', tick: null })
  page.leave()
  await openPage()
  const later = await import('./habitNoteDrafts')
  // Moves only the date one day on, so the note without a check-in now counts as typed on an
  // earlier day.
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ['Date'] })
  expect(later.openHabitNoteDraft({ id: 'read' }).draft).toBeNull()
  expect(later.openHabitNoteDraft({ id: 'walk' }).draft?.note).toBe('to the lake')
  // Today's check-in exists already, so the older note no longer belongs to it and is hidden.
  expect(later.openHabitNoteDraft({ id: 'walk', todayStatus: 'partial' }).draft).toBeNull()
  const keep = vi.fn()
  // The second round must find nothing, because the first deleted what it passed on. The 'walk'
  // note has no check-in and is left out.
  for (let time = 0; time < 2; time += 1) later.takeOrphanedNotes(getOfflineScope(), keep)
  expect(keep.mock.calls).toMatchObject([['personal', 'read', { note: 'two chapters', base: '', tick }]])
  vi.useRealTimers()
})
