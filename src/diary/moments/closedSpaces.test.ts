/*
 * Plays through the loss of a workspace in a simulated page. A posted moment, an unsaved change of
 * `m1` and a half-written draft all belong to `team`, which the replaced API refuses with 403.
 * Sending and leaving closed spaces then run together, after which the posted moment must have
 * gone to `personal` and the other two must be drafts there.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DiaryPostBody } from '@/api/routes/diary'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('moves unsent moments to the personal space when the author loses access to their workspace', async () => {
  const page = await openPage()
  const { api } = await import('@/api')
  const posted: (DiaryPostBody & { workspaceId?: string })[] = []
  const refuse = async () => {
    throw Object.assign(new Error('Closed'), { status: 403, code: 'FORBIDDEN' })
  }
  const postDiary: typeof api.postDiary = async (body, workspaceId) => {
    if (workspaceId === 'team') return refuse()
    posted.push({ ...body, workspaceId })
    return { ...body, id: 'new', createdAt: '' }
  }
  // The empty list of workspaces no longer contains `team`.
  Object.assign(api, { postDiary, getWorkspaces: async () => [], diaryImages: { refreshAddresses: async () => {} } })

  const store = page.openUnsentStore('moments')
  const words = { workspaceId: 'team', text: '', mood: '', time: '', media: [] }
  store.save('posted', { ...words, text: 'Posted without the server', postedAt: Date.now() })
  const base = { text: 'Theirs', mood: '', time: '', media: [] }
  page.openUnsentStore('moment-changes').save('m1', { ...words, text: 'Theirs and mine', base })
  const { openNewMoment } = await import('./newMoment')
  openNewMoment('team').change({ text: 'Half written' })

  const { startMoments } = await import('./start')
  startMoments()
  const { sendQueuedMoments } = await import('./sending')
  // Both start at once, so the refused attempt for `team` may overlap with the move. The moment
  // must still be posted exactly once.
  await Promise.all([sendQueuedMoments(), page.leaveClosedSpaces()])
  await vi.waitFor(() => expect(posted).toHaveLength(1))
  expect(posted).toMatchObject([{ contentText: 'Posted without the server', workspaceId: 'personal' }])
  expect(openNewMoment('team').get().text).toBe('')
  const { changedMoments, listUnsentMoments } = await import('./unsentMomentStore')
  expect(listUnsentMoments('personal').map((record) => record.content.text)).toEqual([
    'Half written',
    'Theirs and mine',
  ])
  // Nothing may stay behind, neither under the old workspace nor as a change.
  expect([...listUnsentMoments('team'), ...changedMoments.list()]).toEqual([])
})
