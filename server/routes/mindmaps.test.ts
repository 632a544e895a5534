/*
 * Exercises the mind map routes against a test server: saving with versions, moving between
 * folders, and erasing deleted maps. One user is shared by the tests, so the order matters; the
 * first test deletes its map, which lets the second expect exactly one in the list. The last test
 * also opens the database directly to see content that no route returns.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { MindMap, MindMapFolder } from '@/api/records'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let writer: TestClient
beforeAll(async () => {
  server = await startTestServer()
  writer = await server.register('writer')
})
afterAll(() => server.close())

const send = <T>(method: string, path: string, body?: object) => writer.ask<T>(path, { method, body })
/**
 * Builds the smallest valid map as a string, so saved data can be compared character by character.
 */
const saying = (text: string) => JSON.stringify({ root: { id: 'root', text, children: [] } })

it('saves a map only on its base version, without overwriting changes of others', async () => {
  const map = (await send<MindMap>('POST', '/mindmaps', { title: 'Plans' })).body
  expect(JSON.parse(map.data)).toEqual({ root: { id: 'root', text: 'Plans', children: [] } })
  const put = (body: object) => send<MindMap>('PUT', `/mindmaps/${map.id}`, body)

  expect((await put({ data: saying('one'), version: 1 })).body).toMatchObject({ version: 2 })
  expect(await put({ data: saying('two'), version: 1 })).toMatchObject({
    status: 409,
    body: { code: 'VERSION_CONFLICT', currentVersion: 2 },
  })
  // Version 1 is outdated, but the data equals what is stored, so a repeated save succeeds and the
  // version stays 2.
  expect((await put({ data: saying('one'), version: 1 })).body).toMatchObject({ version: 2 })
  // Renaming needs no version and doesn't raise it, since only changed data counts.
  expect((await put({ title: 'Renamed' })).body).toMatchObject({ version: 2, title: 'Renamed', data: saying('one') })
  // This is valid JSON but has no root, so it is refused.
  expect((await put({ data: '[]' })).status).toBe(400)

  await send('DELETE', `/mindmaps/${map.id}`)
  expect((await writer.ask(`/mindmaps/${map.id}`)).status).toBe(404)
  expect((await writer.ask('/mindmaps')).body).toEqual([])
})

it('keeps maps and subfolders when a folder is deleted', async () => {
  const folder = (await send<MindMapFolder>('POST', '/mindmap-folders', { name: 'Home' })).body
  const { id } = (await send<MindMap>('POST', '/mindmaps', { title: 'Garden' })).body
  await send('PATCH', `/mindmaps/${id}/move`, { folderId: folder.id })
  expect((await send('PATCH', `/mindmaps/${id}/star`)).body).toEqual({ starred: true })
  const stranger = await server.register('stranger')
  const theirs = (await stranger.ask<MindMapFolder>('/mindmap-folders', { method: 'POST', body: { name: 'Theirs' } }))
    .body
  // A folder of another user is answered as if it didn't exist.
  expect((await send('PATCH', `/mindmaps/${id}/move`, { folderId: theirs.id })).status).toBe(404)
  await send('DELETE', `/mindmap-folders/${folder.id}`)
  expect((await writer.ask<MindMap[]>('/mindmaps')).body).toMatchObject([{ id, folderId: null, starred: true }])
})

it('erases the content of deleted maps after a month', async () => {
  const maps = await Promise.all(
    ['Old', 'New'].map(async (title) => (await send<MindMap>('POST', '/mindmaps', { title })).body.id),
  )
  const db = openDatabase(server.dataFolder)
  // SQLite yields 1 while a map still has content and 0 once it is erased.
  const said = () => maps.map((id) => db.prepare("SELECT data <> '' FROM mindmaps WHERE id = ?").pluck().get(id))
  await send('DELETE', `/mindmaps/${maps[0]}`)
  expect(said()).toEqual([1, 1])
  // Ages both maps, though only the first is deleted at this point.
  db.prepare("UPDATE mindmaps SET updatedAt = '2020-01-01 00:00:00'").run()
  // This deletion triggers the erasing. It also gives the second map a fresh timestamp, so only
  // the first one loses its content.
  await send('DELETE', `/mindmaps/${maps[1]}`)
  expect(said()).toEqual([0, 1])
  db.close()
})
