/*
 * Checks that a moment can be posted while its photo upload hangs and the server counts as
 * unavailable, and that the late answer to that upload is then used instead of a second one. The
 * API is replaced by stubs, and the modules under test are imported only after a user is signed in
 * and a page is open.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DiaryPostBody } from '@/api/routes/diary'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('posts a moment during a slow photo upload, and sends the photo once', async () => {
  await openPage()
  vi.stubGlobal('URL', Object.assign(URL, { createObjectURL: () => 'blob:photo', revokeObjectURL: () => {} }))
  const { api } = await import('@/api')
  const { isServerOffline } = await import('@/lib/serverOffline')
  // Holds the resolver of the pending upload, so the test decides when the server answers.
  let answer = (_: { id: string; type: 'image' }) => {}
  const upload = vi.fn(() => new Promise((resolve) => (answer = resolve)))
  const posted: DiaryPostBody[] = []
  const postDiary = async (body: DiaryPostBody) => {
    posted.push(body)
    return { ...body, id: 'm1', createdAt: '' }
  }
  Object.assign(api, { postDiary, diaryImages: { upload, refreshAddresses: async () => {} } })

  const { openNewMoment } = await import('./newMoment')
  const unsent = openNewMoment('personal')
  unsent.addFiles([new File(['sea'], 'sea.png', { type: 'image/png' })], 'composer')
  await vi.waitFor(() => expect(upload).toHaveBeenCalled())
  expect(unsent.canSend).toBe(false)
  // The stubbed request stays open, yet the item leaves `uploading`, which is what makes `canSend`
  // true.
  isServerOffline.set(true)
  await vi.waitFor(() => expect(unsent.canSend).toBe(true))
  isServerOffline.set(false)
  // Not awaited here, because the upload is answered only on the next line.
  const posting = unsent.post()
  answer({ id: 'sea', type: 'image' })
  await posting
  expect(posted).toMatchObject([{ images: ['sea'] }])
  expect(upload).toHaveBeenCalledTimes(1)
})
