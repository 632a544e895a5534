/*
 * Checks which stored moments outlive the window that wrote them: expiry of old drafts, and the
 * takeover of a draft in the former localStorage format. Each test fills the storage first and
 * imports the store module afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

const day = 24 * 60 * 60_000
const draft = { workspaceId: 'personal', mood: '', time: '', media: [] }

/** A separate window, whose drafts are left over when it closes. */
async function leave(words: object, keptAt: number): Promise<void> {
  const page = await openPage()
  // Only `Date` is faked, so the record gets the wished age while real timers keep running.
  vi.useFakeTimers({ now: keptAt, toFake: ['Date'] })
  page.openUnsentStore('moments').save(String(keptAt), words)
  vi.useRealTimers()
  page.leave()
}

// The limit is 30 days: the draft of 31 days goes, the one of a day stays, and the posted moment
// stays even after 32 days because `postedAt` exempts it.
it('keeps drafts for a month, and posted moments until they are sent', async () => {
  await leave({ ...draft, text: 'of last evening' }, Date.now() - day)
  await leave({ ...draft, text: 'long forgotten' }, Date.now() - 31 * day)
  await leave({ ...draft, text: 'posted', postedAt: 1 }, Date.now() - 32 * day)
  const { deleteExpiredDrafts, listUnsentMoments } = await import('./unsentMomentStore')
  expect(deleteExpiredDrafts()).toBe(1)
  // Oldest first, hence the posted moment leads.
  expect(listUnsentMoments('personal').map(({ content: draft }) => draft.text)).toEqual(['posted', 'of last evening'])
})

it('imports the draft of an earlier version together with its client key', async () => {
  const { getOfflineScope } = await import('@/offline')
  const media = [{ id: 'f1', type: 'image', mimeType: 'image/png' }]
  const former = { version: 1, workspaceId: 'w1', text: 'Old', mood: 'sad', media, updatedAt: 1, clientKey: 'k1' }
  localStorage.setItem(`sorna:diary:draft:${getOfflineScope()}:w1`, JSON.stringify(former))
  const { listUnsentMoments } = await import('./unsentMomentStore')
  // The second round shows that listing again neither loses nor duplicates the imported draft.
  for (const _ of [1, 2]) {
    expect(listUnsentMoments('w1')).toMatchObject([
      { id: 'k1', content: { text: 'Old', mood: 'sad', media: [{ id: 'f1' }] } },
    ])
  }
  expect(Object.keys(localStorage).filter((key) => key.startsWith('sorna:diary'))).toEqual([])
})
