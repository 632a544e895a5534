/*
 * Checks how texts and comments that a guest left in one window turn up in the next. `openLink`
 * opens a page and returns the draft functions with two helpers, `leave` and `look`. The tests
 * keep something, leave, then open the link again, since a record is offered as orphaned only once
 * its page has gone.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'
import type { GuestDraft } from './guestDrafts'

afterEach(() => {
  closeAllPages()
  vi.unstubAllGlobals()
})

const draft = (content: string): GuestDraft => ({
  title: '',
  content,
  contentText: content,
  contentFormat: 'markdown',
  writtenAt: 1,
})

/** Opens the link in a new window. */
async function openLink() {
  const { leave } = await openPage()
  const drafts = await import('./guestDrafts')
  const look = (isOpen = true) => drafts.takeOverGuestDrafts('link', { isOpen }).map(({ content }) => content)
  return { ...drafts, leave, look }
}

it('offers orphaned drafts of a guest, also after they have signed in', async () => {
  const first = await openLink()
  first.keepGuestDrafts('link', { pending: draft('on its way'), aside: [draft('aside')] })
  first.keepGuestComment('link', { id: 'c1', text: 'half a comment' })
  expect((await openLink()).look()).toEqual([])
  first.leave()

  signIn('u1')
  const next = await openLink()
  // The aside draft comes first because `draftsOf` puts the pending one last. The expectation is
  // repeated until the orphans are found.
  await vi.waitFor(() => expect(next.look()).toEqual(['aside', 'on its way']))
  expect(next.takeOverGuestComment('link')).toEqual({ id: 'c1', text: 'half a comment' })
  // Keeping empty drafts deletes the stored record, so the last window finds nothing.
  next.keepGuestDrafts('link', { pending: null, aside: [] })
  next.keepGuestComment('link', { id: '', text: '' })
  next.leave()
  const last = await openLink()
  expect([last.look(), last.takeOverGuestComment('link').text]).toEqual([[], ''])
})

it('hides drafts of a note with a password until the note is open', async () => {
  const first = await openLink()
  first.keepGuestDrafts('link', { pending: draft('secret'), aside: [], isGuarded: true })
  first.leave()
  const next = await openLink()
  expect(next.look(false)).toEqual([])
  await vi.waitFor(() => expect(next.look()).toEqual(['secret']))
})
