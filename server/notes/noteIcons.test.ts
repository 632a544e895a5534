/*
 * Tests the icons of notes and folders through HTTP requests to one running server with an owner,
 * a reader and a single note. The note's icons belong to a user and are set through the
 * preferences route, while a folder's icon is a field of the folder itself. The tests share the
 * note and run in order: the first shares it with the reader and withdraws that again, and the
 * third leaves it locked, so tests that change its icon have to come before that one. The last two
 * tests use only folders.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let owner: TestClient
let reader: TestClient
let note: Note

beforeAll(async () => {
  server = await startTestServer()
  owner = await server.register('owner')
  reader = await server.register('reader')
  const { body: notebook } = await owner.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Shared' } })
  const body = { notebookId: notebook.id, title: 'Plan' }
  note = (await owner.ask<Note>('/notes', { method: 'POST', body })).body
})
afterAll(() => server.close())

const put = (visitor: TestClient, icon: unknown) =>
  visitor.ask(`/user-preferences/note-icons/${note.id}`, { method: 'PUT', body: { icon } })

/**
 * Asks for the note twice and for an unknown id between, so each use also checks that duplicate
 * and unknown ids neither fail nor add entries.
 */
const iconsOf = async (visitor: TestClient) =>
  (await visitor.ask<{ icons: object }>(`/user-preferences/note-icons?ids=${note.id},x,${note.id}`)).body.icons

/**
 * Grants or withdraws read access on the note's own node, since its folder stays private to the
 * owner. The status check stops a test whose setup failed.
 */
async function share(isShared: boolean): Promise<void> {
  const { body } = await reader.ask<{ id: string }>('/me')
  const path = `/knowledge-tree/nodes/note:${note.id}/permissions`
  const answer = isShared
    ? await owner.ask(path, { method: 'PUT', body: { subject: body.id, rolePreset: 'readonly' } })
    : await owner.ask(`${path}/${body.id}`, { method: 'DELETE' })
  expect(answer.status).toBe(200)
}

it('stores note icons per user, and notifies only the pages of that user', async () => {
  // Without read access to the note, setting an icon gives 404.
  expect((await put(reader, '🍎')).status).toBe(404)
  await share(true)
  // The pages have to listen before the icons change, or they would miss the events. The reader
  // has two, since each open page of a user gets the event.
  const [ownerPage, readerPage, secondPage] = await Promise.all([owner.listen(), reader.listen(), reader.listen()])
  // Spaces around an icon are cut off before it is stored.
  expect((await put(owner, ' 🚀 ')).body).toEqual({ icon: '🚀' })
  expect((await put(reader, '🍎')).status).toBe(200)
  for (const page of [readerPage, secondPage]) {
    expect((await page.next('note:list-updated')).note).toEqual({ id: note.id, icon: '🍎' })
  }
  expect((await ownerPage.next('note:list-updated')).note).toEqual({ id: note.id, icon: '🚀' })
  // Each page has taken its one event by now, so an event about the other user's icon would still
  // be waiting here.
  expect([ownerPage, readerPage].flatMap((page) => page.waiting())).toEqual([])
  expect([await iconsOf(owner), await iconsOf(reader)]).toEqual([{ [note.id]: '🚀' }, { [note.id]: '🍎' }])

  // Once access is withdrawn, the reader's icon is no longer returned, although nobody cleared it.
  await share(false)
  expect(await iconsOf(reader)).toEqual({})
})

it('accepts short texts and small pictures as icons', async () => {
  const picture = (size: number) => `data:image/png;base64,${'A'.repeat(size)}`
  // 32 characters is the longest text accepted. The family emoji is one visible sign but 11 UTF-16
  // units, so a check for a single character would refuse it.
  for (const icon of ['a'.repeat(32), '👩‍👩‍👧‍👦', picture(1000)])
    expect((await put(owner, icon)).body).toEqual({ icon })
  // One character too many, control characters, a number, a picture that is too large, and a data
  // URL whose type isn't an image.
  for (const icon of [
    'a'.repeat(33),
    'a\nb',
    'a\tb',
    7,
    picture(2 ** 21),
    'data:text/html;base64,AAAAAAAAAAAAAAAAAAAAAAAA',
  ]) {
    expect((await put(owner, icon)).status).toBe(400)
  }
  // null clears the icon, and the note then has no entry in the map instead of an empty one.
  expect((await put(owner, null)).body).toEqual({ icon: null })
  expect(await iconsOf(owner)).toEqual({})
})

it('refuses to change the icon of a locked note', async () => {
  // The icon has to be set before the lock, so that the last line can show that the refused change
  // left it as it was.
  await put(owner, '🔒')
  await owner.ask(`/notes/${note.id}`, { method: 'PUT', body: { isLocked: 1 } })
  expect(await put(owner, '🔓')).toMatchObject({ status: 409, body: { code: 'NOTE_LOCKED' } })
  expect(await iconsOf(owner)).toEqual({ [note.id]: '🔒' })
})

it('accepts pictures as folder icons within the limits of the icon and the space', async () => {
  const save = (method: string, path: string, icon: string) =>
    owner.ask<Notebook>(path, { method, body: { name: 'Folder', icon } })
  const picture = (size: number) => `data:image/png;base64,${'A'.repeat(size)}`
  const { body: folder } = await save('POST', '/notebooks', picture(300_000))
  // The prefix of the data URL has 22 characters, and 300,000 follow.
  expect(folder.icon).toHaveLength(300_022)
  expect((await save('PUT', `/notebooks/${folder.id}`, picture(500_000))).status).toBe(400)

  // An icon from before the limit can be saved again.
  const db = openDatabase(server.dataFolder)
  // Writes to the database directly, because the server would refuse an icon of this size. The
  // next request then sends exactly the stored value, which counts as unchanged.
  db.prepare('UPDATE notebooks SET icon = ? WHERE id = ?').run(picture(500_000), folder.id)
  expect((await save('PUT', `/notebooks/${folder.id}`, picture(500_000))).status).toBe(200)
  // This one icon uses up the space's allowance. A picture that was accepted above is now refused,
  // while an emoji still fits.
  db.prepare('UPDATE notebooks SET icon = ? WHERE id = ?').run(picture(16 * 2 ** 20), folder.id)
  db.close()
  expect((await save('POST', '/notebooks', picture(300_000))).status).toBe(400)
  expect((await save('POST', '/notebooks', '🍎')).status).toBe(200)
})

it('refuses a long text as a folder icon, and omits large icons in long lists of shared folders', async () => {
  const sender = await server.register('sender')
  const make = (icon: string) => sender.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'x', icon } })
  const picture = `data:image/png;base64,${'A'.repeat(390_000)}`
  expect((await make('a'.repeat(65))).status).toBe(400)
  const { body: member } = await reader.ask<{ id: string }>('/me')
  // Eight icons of 390,022 characters make about 3.1 million in the reader's list. Five of them
  // (1,950,110) are kept, and a sixth would bring the total to 2,340,132.
  for (let count = 0; count < 8; count += 1) {
    const { id } = (await make(picture)).body
    const path = `/knowledge-tree/nodes/notebook:${id}/permissions`
    await sender.ask(path, { method: 'PUT', body: { subject: member.id, rolePreset: 'readonly' } })
  }
  const shared = (await reader.ask<Notebook[]>('/notebooks/shared-with-me')).body
  expect(shared.filter(({ icon }) => icon).length).toBe(5)
  // Folders beyond the limit stay in the list and lose only their icon.
  expect(shared.length).toBeGreaterThanOrEqual(8)
})
