import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DiaryPostBody } from '@/api/routes/diary'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('what somebody wrote for a team goes on in their own space once the team is closed to them', async () => {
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
  Object.assign(api, { postDiary, getDiaryTimeline: refuse, diaryImages: { refreshAddresses: async () => {} } })

  const shelf = page.openShelf('moments')
  const words = { workspaceId: 'team', text: '', mood: '', time: '', media: [] }
  shelf.keep('posted', { ...words, text: 'Posted without the server', postedAt: Date.now() })
  const base = { text: 'Theirs', mood: '', time: '', media: [] }
  page.openShelf('moment-changes').keep('m1', { ...words, text: 'Theirs and mine', base })
  const { unsentFor } = await import('./newMoment')
  unsentFor('team').change({ text: 'Half written' })

  const { sendPosted } = await import('./sending')
  const { leaveClosedSpaces } = await import('./closedSpaces')
  await Promise.all([sendPosted(), leaveClosedSpaces()])
  await vi.waitFor(() => expect(posted).toHaveLength(1))
  expect(posted).toMatchObject([{ contentText: 'Posted without the server', workspaceId: 'personal' }])
  expect(unsentFor('team').get().text).toBe('')
  const { changedMoments, listKept } = await import('./kept')
  expect(listKept('personal').map((record) => record.words.text)).toEqual(['Half written', 'Theirs and mine'])
  expect([...listKept('team'), ...changedMoments.list()]).toEqual([])
})
