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
  const { feed } = (await ann.ask<{ feed: CalendarFeed }>('/task-calendar/feed', { method: 'POST' })).body
  const storage = { endpoint: 'https://s3.example.com', region: 'auto', bucket: 'old', accessKeyId: 'ann' }
  const form = { ...storage, publicBaseUrl: 'https://files.example.com' }
  const body = { ...form, feedId: feed.id, secretAccessKey: 'old' }
  const { target } = (await ann.ask<{ target: CalendarExportTarget }>(at, { method: 'POST', body })).body
  const save = (fields: object) =>
    ann.ask<{ code?: string }>(`${at}/${target.id}`, {
      method: 'PUT',
      body: { ...form, ...fields, base: { ...form, connection: target.connection } },
    })
  expect((await save({ secretAccessKey: 'new' })).status).toBe(200)
  expect(await save({ accessKeyId: 'ben' })).toMatchObject({ status: 409, body: { code: 'CONNECTION_CHANGED' } })
  expect((await save({ name: 'Phone' })).status).toBe(200)
  const { targets } = (await ann.ask<{ targets: object[] }>(at)).body
  expect(targets).toMatchObject([{ accessKeyId: 'ann', name: 'Phone' }])
})
