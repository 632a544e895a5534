/*
 * Tests the export of task calendars to object storages through one test server that both tests
 * share. The first test plays a form that was opened before another device changed the connection.
 * The second runs a tiny storage of its own and follows the public link to see that it leads to
 * the uploaded file.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { CalendarExportTarget, CalendarFeed } from '@/api/routes/habits'
import { startTestServer, type TestServer } from '../tests/testServer'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

it('keeps a storage that another device has set, and reports the conflict to an outdated form', async () => {
  const ann = await server.register('ann')
  const at = '/task-calendar/export-targets'
  // The calendar has to exist first, since a target can only be created with its feed's id.
  const { feed } = (await ann.ask<{ feed: CalendarFeed }>('/task-calendar/feed', { method: 'POST' })).body
  const storage = { endpoint: 'https://s3.example.com', region: 'auto', bucket: 'old', accessKeyId: 'ann' }
  const form = { ...storage, publicBaseUrl: 'https://files.example.com' }
  const body = { ...form, feedId: feed.id, secretAccessKey: 'old' }
  const { target } = (await ann.ask<{ target: CalendarExportTarget }>(at, { method: 'POST', body })).body
  // `base` always describes the target as it was first created, so each call acts like a form that
  // was loaded before all of the changes below.
  const save = (fields: object) =>
    ann.ask<{ code?: string }>(`${at}/${target.id}`, {
      method: 'PUT',
      body: { ...form, ...fields, base: { ...form, connection: target.connection } },
    })
  // A new secret changes the connection, so from here on the fingerprint in `base` is outdated.
  expect((await save({ secretAccessKey: 'new' })).status).toBe(200)
  expect(await save({ accessKeyId: 'ben' })).toMatchObject({ status: 409, body: { code: 'CONNECTION_CHANGED' } })
  // The outdated form may still change the name, because that isn't part of the connection.
  expect((await save({ name: 'Phone' })).status).toBe(200)
  const { targets } = (await ann.ask<{ targets: object[] }>(at)).body
  expect(targets).toMatchObject([{ accessKeyId: 'ann', name: 'Phone' }])
})

it('links to the exported file, whatever characters its path has', async () => {
  const objects = new Map<string, string>()
  const storage = createServer((request, response) => {
    const path = decodeURIComponent(new URL(request.url ?? '', 'http://storage').pathname)
    // Only the path matters: it is kept in decoded form, so a link works if it decodes to the path
    // that was uploaded to.
    if (request.method === 'PUT') objects.set(path, '')
    // The body has to be read to its end before the answer, or the uploading client could see a
    // broken connection.
    request.resume().once('end', () => response.writeHead(objects.has(path) ? 200 : 404).end())
  })
  await new Promise<void>((resolve) => storage.listen(0, '127.0.0.1', resolve))
  const endpoint = `http://127.0.0.1:${(storage.address() as AddressInfo).port}`
  // Has to be the administrator, as only their targets may use private addresses such as the one
  // of this storage.
  const admin = await server.signIn()
  const { feed } = (await admin.ask<{ feed: CalendarFeed }>('/task-calendar/feed', { method: 'POST' })).body
  const at = '/task-calendar/export-targets'
  const form = { endpoint, bucket: 'a', accessKeyId: 'a', secretAccessKey: 'a', publicBaseUrl: `${endpoint}/a` }
  // Each special character would break a link in its own way if it weren't encoded: `#`, for
  // example, would cut off the rest of the path.
  const body = { ...form, feedId: feed.id, pathPrefix: 'my #1 日历 50%' }
  const { target } = (await admin.ask<{ target: CalendarExportTarget }>(at, { method: 'POST', body })).body
  expect((await admin.ask(`${at}/${target.id}/export-now`, { method: 'POST' })).body).toEqual({ success: true })
  const { targets } = (await admin.ask<{ targets: CalendarExportTarget[] }>(at)).body
  expect((await fetch(targets[0]?.publicUrl ?? '')).status).toBe(200)
  storage.close()
})
