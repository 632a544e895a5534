/*
 * Checks that moments which a client sends again, or saves from an outdated state, neither
 * duplicate content nor undo what was changed elsewhere. The cases share one server and one
 * signed-in client, so each creates a moment of its own.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { DiaryPost, DiaryPostBody } from '@/api/routes/diary'
import { addPhoto } from '../tests/saves/moments'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

const empty: DiaryPostBody = { contentText: '', mood: '', media: [], images: [] }
const post = async (body: object) => (await ann.ask<DiaryPost>('/diary', { method: 'POST', body })).body
const save = async (id: string, body: object) =>
  (await ann.ask<DiaryPost>(`/diary/${id}`, { method: 'PUT', body })).body

it('stores a resent moment once, and keeps later removals', async () => {
  const [sea, hill] = [await addPhoto(ann), await addPhoto(ann)]
  const base = { ...empty, contentText: 'Out' }
  const { id } = await post(base)
  const form = { base, writer: 'desk' }
  await save(id, { ...form, ...base, contentText: 'Out at sea', mood: 'happy', media: [sea, hill] })
  await save(id, { contentText: 'Today: Out at sea' })
  // Still names the first base, although `desk` has saved since. The merge has to compare with
  // what `desk` sent last: then `sea` counts as removed, only "again" is new text, and "Today: "
  // from the other save survives.
  const stored = await save(id, { ...form, ...base, contentText: 'Out at sea again', media: [hill] })
  expect(stored).toMatchObject({ contentText: 'Today: Out at sea again', mood: '', images: [hill.id] })
})

it('a resent moment does not undo later changes', async () => {
  const first = { ...empty, contentText: 'A long walk', clientKey: 'walk' }
  const { id } = await post(first)
  await save(id, { contentText: 'A long walk home', mood: 'tired' })
  expect((await post(first)).id).toBe(id)
  // The writer equals the `clientKey` of the post, which links this save to what was posted.
  // Compared with that, only "very" is new, so "home" and the mood stay.
  const stored = await save(id, { ...first, contentText: 'A very long walk', base: {}, writer: 'walk' })
  expect(stored).toMatchObject({ contentText: 'A very long walk home', mood: 'tired' })
})
