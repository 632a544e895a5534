/*
 * Drives the journal routes through a test server as one registered user. Its single test builds
 * up state step by step: a journal lies in an inner folder, the outer folder gets a password, and
 * each request relies on the ones before it. With the folder locked, the journal has to vanish
 * from the lists while the day check still reports it.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { JournalAnswer, JournalArchiveMonth, JournalCheck } from '@/api/routes/journals'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

const day = '2026-05-06'
const send = async <T>(path: string, method: string, body: object) => (await ann.ask<T>(path, { method, body })).body

it('hides journals in locked folders from all lists, and neither moves nor replaces them', async () => {
  const journal = await send<JournalAnswer>('/journals/today', 'POST', { localDate: day })
  const safe = await send<Notebook>('/notebooks', 'POST', { name: 'Safe' })
  const inner = await send<Notebook>('/notebooks', 'POST', { name: 'Inner', parentId: safe.id })
  // The password goes on the outer folder while the journal lies in the inner one, so the lock has
  // to reach down the tree.
  const folder = `/knowledge-tree/nodes/notebook:${safe.id}`
  await send(`/knowledge-tree/nodes/note:${journal.id}/move`, 'PUT', { parentId: `notebook:${inner.id}` })
  await send(`${folder}/password`, 'PUT', { newPassword: 'tulip' })
  const { unlockToken } = await send<{ unlockToken: string }>(`${folder}/unlock`, 'POST', { password: 'tulip' })

  async function read(headers: Record<string, string> = {}) {
    const get = async <T>(path: string) => (await ann.ask<T>(path, { headers })).body
    const { items } = await get<{ items: { id: string }[] }>('/journals/list')
    const { archive } = await get<{ archive: JournalArchiveMonth[] }>('/journals/archive')
    // One journal counts twice here, once from the list and once from the archive, so the unlocked
    // result holds its id two times.
    const listed = [...items, ...archive.flatMap(({ journals }) => journals)].map(({ id }) => id)
    return { check: await get<JournalCheck>(`/journals/check?date=${day}`), listed }
  }
  const found = { exists: true, noteId: journal.id, canWrite: true, isBehindPassword: true }
  expect(await read()).toEqual({ check: { ...found, lockedFolder: { id: safe.id, name: 'Safe' } }, listed: [] })
  const unlocked = { 'X-Folder-Unlock-Tokens': unlockToken }
  expect(await read(unlocked)).toEqual({ check: found, listed: [journal.id, journal.id] })

  // The token is left out on purpose: even with the folder locked, the day's journal must be found
  // and not created again.
  expect(await send('/journals/today', 'POST', { localDate: day })).toMatchObject({ id: journal.id, existed: true })
  expect(await send('/journals/organize', 'POST', {})).toMatchObject({ moved: 0 })
  expect((await ann.ask<Note>(`/notes/${journal.id}`)).body.notebookId).toBe(inner.id)
})
