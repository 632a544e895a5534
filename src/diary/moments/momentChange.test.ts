/*
 * Checks that an edit left unsaved by one page is restored by the next and saved against the
 * content it started from. The `updateDiary` stub records its arguments, so the test can compare
 * both the changed body and the base.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { DiaryPost } from '@/api/routes/diary'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

const moment: DiaryPost = {
  id: 'm1',
  contentText: 'We saw a dog',
  mood: '',
  media: [{ id: 'sea', type: 'image' }],
  images: ['sea'],
  createdAt: '2026-03-10 08:30:12',
}

async function openEditor(post: DiaryPost) {
  const page = await openPage()
  const { api } = await import('@/api')
  const sent: unknown[][] = []
  // Drops the moment's id and records the rest: new body, base body and writer.
  const updateDiary = async (_: string, ...call: unknown[]) => {
    sent.push(call)
    return moment
  }
  Object.assign(api, { updateDiary, diaryImages: { refreshAddresses: async () => {} } })
  const { openMomentChange } = await import('./momentChange')
  return { page, sent, change: openMomentChange(post, 'personal') }
}

it('merges a delayed change based on the original moment with later changes of others', async () => {
  const first = await openEditor(moment)
  first.change.change({ text: 'We saw a brown dog' })
  first.page.leave()
  // The post now differs in text, mood and media, yet the form must show the stored edit.
  const { change, sent } = await openEditor({ ...moment, contentText: 'We saw a dog at sea', mood: 'happy', media: [] })
  expect(change.get()).toMatchObject({ text: 'We saw a brown dog', mood: '' })
  change.change({ text: 'We saw a brown dog there' })
  await change.save()
  const { contentText, mood, media, images } = moment
  // The form's time has no seconds, so 08:30:12 becomes 08:30:00.
  const base = { contentText, mood, media, images, createdAt: '2026-03-10T08:30:00.000Z' }
  expect(sent).toEqual([[{ ...base, contentText: 'We saw a brown dog there' }, base, expect.any(String)]])
})
