/*
 * Runs the sending code against a stubbed `api` and the real moment store. The first test follows
 * one moment through two failures to success, then a second one through a rejection. The other
 * test edits a moment, removes it from the stubbed timeline and converts the edit.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DiaryPost, DiaryPostBody } from '@/api/routes/diary'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('retries after lost answers, and reports a rejection only when the server rejects the moment', async () => {
  await openPage()
  const { api } = await import('@/api')
  const { ApiError } = await import('@/api/request')
  // Each post takes one error from this list, so the first two attempts fail and the third
  // succeeds.
  const troubles = [new TypeError('The connection broke'), new ApiError('Request failed: 500', { status: 500 })]
  const posted: DiaryPostBody[] = []
  const postDiary = async (body: DiaryPostBody) => {
    posted.push(body)
    const trouble = troubles.shift()
    if (trouble) throw trouble
    // Echoes the body, so the stored content matches and `sendMoment` needs no further update.
    return { ...body, id: 'm1', createdAt: '' }
  }
  Object.assign(api, { postDiary })
  const { newMoments } = await import('./unsentMomentStore')
  const { sendMoment } = await import('./sending')
  const words = { workspaceId: 'personal', text: 'Seen a dog', mood: '', time: '', media: [], postedAt: Date.now() }
  newMoments.save('first', words)
  expect(await sendMoment('first', words)).toBe('unconfirmed')
  // The retries run in the background after `sendMoment` has returned. The store is empty only
  // once an attempt has succeeded.
  await vi.waitFor(() => expect(newMoments.list()).toEqual([]), { timeout: 8000 })
  // Every attempt carries the same key, which identifies them as one moment.
  expect(posted.map(({ clientKey }) => clientKey)).toEqual(['first', 'first', 'first'])

  troubles.push(new ApiError('Too long', { status: 400 }))
  newMoments.save('second', words)
  expect(await sendMoment('second', words)).toBe('refused')
  // Without `postedAt` the record is a draft again, and the queue skips it.
  expect(newMoments.read('second')?.postedAt).toBeUndefined()
})

it('converts the change of a deleted moment to a new moment', async () => {
  await openPage()
  const { api } = await import('@/api')
  const post: DiaryPost = {
    id: 'm1',
    contentText: 'Dog',
    mood: '',
    media: [],
    images: [],
    createdAt: '2026-03-10 08:30:12',
  }
  // The stub returns this same array each time, so the `pop` below makes the moment disappear from
  // the timeline.
  const there = [post]
  Object.assign(api, { getDiaryTimeline: async () => ({ items: there, hasMore: false, nextCursor: null }) })
  const { openMomentChange, convertChangeToNewMoment, isMomentDeleted } = await import('./momentChange')
  const { newMoments } = await import('./unsentMomentStore')
  openMomentChange(post, 'personal').change({ text: 'A brown dog' })
  expect(await isMomentDeleted(post, 'personal')).toBe(false)
  there.pop()
  expect(await isMomentDeleted(post, 'personal')).toBe(true)
  const free = await convertChangeToNewMoment(post.id)
  expect(newMoments.list()).toMatchObject([{ id: free, content: { text: 'A brown dog' } }])
})
