/*
 * Builds a diary post with photos that two forms change at once, one removing a photo and the
 * other adding one. The photos are uploaded before the post, because the post refers to them by
 * id. Reading back combines the saved post with a check on the added photo.
 */
import type { DiaryPost, MomentMedia } from '@/api/routes/diary'
import type { TestClient } from '../testServer'
import type { Saves } from './save'

export const momentSaves: Saves = {
  'PUT /diary/:id': {
    clientFunction: 'MomentChange',
    async setUp({ ann }) {
      const [sea, hill, cat] = [await addPhoto(ann), await addPhoto(ann), await addPhoto(ann)]
      // The cat photo is uploaded but left out here so that theirs can add it. Mine drops sea, so
      // [sea, hill] has to end as [hill, cat].
      const base = form('We saw a dog', '', [sea, hill])
      const { body: moment } = await ann.ask<DiaryPost>('/diary', { method: 'POST', body: base })
      return {
        path: `/diary/${moment.id}`,
        base,
        mine: form('We saw a brown dog', '', [hill]),
        theirs: form('We saw a dog at sea', 'happy', [sea, hill, cat]),
        read: async () => {
          const { body } = await ann.ask<{ items: DiaryPost[] }>('/diary/timeline')
          const [saved] = body.items.filter(({ id }) => id === moment.id)
          // A post could still list the cat photo after its file is gone, so the file itself is
          // fetched too.
          const photo = await ann.fetch(`/api/attachments/${cat.id}`)
          return { ...saved, isPhotoThere: photo.ok }
        },
        merged: {
          contentText: 'We saw a brown dog at sea',
          mood: 'happy',
          images: [hill.id, cat.id],
          isPhotoThere: true,
        },
      }
    },
  },
}

/**
 * The ids in images are derived from media, so both lists name the same photos in the same order.
 */
const form = (contentText: string, mood: string, media: MomentMedia[]) => ({
  contentText,
  mood,
  media,
  images: media.map(({ id }) => id),
})

export async function addPhoto(client: TestClient): Promise<MomentMedia> {
  const body = new FormData()
  const start = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]
  body.append('file', new File([new Uint8Array(start)], 'photo.png', { type: 'image/png' }))
  const answer = await client.fetch('/api/diary/attachments', { method: 'POST', body })
  const { id, type } = (await answer.json()) as MomentMedia
  return { id, type }
}
