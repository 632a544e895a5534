/*
 * Fills one user's quota of running jobs, then uploads to three import routes and expects a
 * refusal with no file left in the data folder.
 */
import { readdirSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { createLongWork } from './longWork'

let server: TestServer
let user: TestClient

beforeAll(async () => {
  server = await startTestServer()
  user = await server.register('busy')
  const { userId: id } = JSON.parse(Buffer.from(user.token.split('.')[1] ?? '', 'base64url').toString())
  const { start } = createLongWork(server.dataFolder)
  // These jobs never settle and reach `maxRunning`. `jobs` belongs to the module, so they count
  // for every instance of `createLongWork`, not just this one.
  for (let index = 0; index < 100; index += 1) start({ id }, () => new Promise(() => {}))
})
afterAll(() => server.close())

test.each([
  '/attachments/import-wechat-favorites-package',
  '/settings/import-batches/package',
  '/export/import/siyuan-package',
])('%s deletes the upload and frees its slot if the user has too many jobs', async (path) => {
  // Two uploads of a user may run at the same time. A third one would wait for a slot.
  for (let index = 0; index < 3; index += 1) {
    const body = new FormData()
    body.append('file', new File(['x'], 'a.zip'))
    expect((await user.fetch(`/api${path}`, { method: 'POST', body })).status).toBe(429)
  }
  const files = readdirSync(server.dataFolder, { recursive: true }).map(String)
  // Needs a character after the slash, so the empty folders themselves may remain.
  expect(files.filter((name) => /(?:incoming|imports)\/./.test(name))).toEqual([])
})
