import { existsSync, readdirSync, utimesSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import type { AttachmentStorageStatus } from '@/api/routes/admin'
import type { FileStats } from '@/api/routes/files'
import { defaultAdminPassword, type Services } from '../services'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { createFileMover } from './fileMover'

/** A bucket in memory. */
const objects = new Map<string, Buffer>()
let isDown = false
const bucket = createServer((request, response) => {
  if (isDown) return void request.socket.destroy()
  const key = decodeURIComponent((request.url ?? '').split('?')[0] ?? '')
  const chunks: Buffer[] = []
  request.on('data', (chunk: Buffer) => chunks.push(chunk))
  request.on('end', () => {
    const found = objects.get(key)
    if (request.method === 'PUT') objects.set(key, Buffer.concat(chunks))
    else if (request.method === 'DELETE') objects.delete(key)
    else if (!found) return response.writeHead(404).end()
    const length = request.method === 'GET' || request.method === 'HEAD' ? (found?.length ?? 0) : 0
    response.writeHead(200, { 'Content-Length': length, ETag: '"x"' }).end(request.method === 'GET' ? found : undefined)
  })
})

let server: TestServer
let admin: TestClient
let endpoint: string

const { spy } = vi.hoisted(() => ({ spy: { services: undefined as unknown } }))
vi.mock('./fileMover', async (original) => {
  const real = await original<{ createFileMover: typeof createFileMover }>()
  return {
    createFileMover: (services: Services) => {
      const mover = real.createFileMover(services)
      spy.services = mover
      return mover
    },
  }
})
const mover = () => spy.services as ReturnType<typeof createFileMover>

beforeAll(async () => {
  await new Promise<void>((resolve) => bucket.listen(0, '127.0.0.1', resolve))
  endpoint = `http://127.0.0.1:${(bucket.address() as AddressInfo).port}`
  server = await startTestServer()
  admin = await server.signIn()
})
afterAll(async () => {
  await server.close()
  bucket.close()
})

async function sudo() {
  const password = { method: 'POST', body: { password: defaultAdminPassword } }
  const { body } = await admin.ask<{ sudoToken: string }>('/auth/sudo', password)
  return { 'X-Sudo-Token': body.sudoToken }
}

async function configure(enabled: boolean): Promise<void> {
  const settings = { enabled, endpoint, bucket: 'files', accessKeyId: 'id', secretAccessKey: 'secret', prefix: 'notes' }
  const headers = await sudo()
  const answer = await admin.ask('/attachments/_storage/config', { method: 'PUT', body: settings, headers })
  expect(answer.status).toBe(200)
  expect(JSON.stringify(answer.body)).not.toContain('"secret"')
}

test('moves files to a bucket and back, and serves them meanwhile', async () => {
  const [notebook] = (await admin.ask<Notebook[]>('/notebooks')).body
  const { body: note } = await admin.ask<Note>('/notes', { method: 'POST', body: { notebookId: notebook?.id } })
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new Blob(['words'], { type: 'text/plain' }), 'a.txt')
  const sent = await admin.fetch('/api/attachments', { method: 'POST', body: form })
  const { id } = (await sent.json()) as Attachment
  const onDisk = join(server.dataFolder, 'files', id.slice(0, 2), id)
  const read = async () => (await admin.fetch(`/api/attachments/${id}`)).text()
  const past = new Date(Date.now() - 3 * 3_600_000)

  await configure(true)
  utimesSync(onDisk, past, past)
  await mover().runRound()
  expect([...objects.keys()]).toEqual([`/files/notes/${id.slice(0, 2)}/${id}`])
  expect(existsSync(onDisk)).toBe(false)
  const storage = async () => (await admin.ask<FileStats>('/files/stats')).body.storage
  expect(await storage()).toEqual({ mode: 'object', bucket: 'files', prefix: 'notes' })
  isDown = true
  const away = await admin.fetch(`/api/attachments/${id}`)
  expect([away.status, await away.json()]).toEqual([502, expect.objectContaining({ code: 'STORAGE_AWAY' })])
  isDown = false
  expect(await read()).toBe('words')
  expect(await mover().check(50, ({ en }) => en)).toMatchObject({ ok: true, checked: 1, exists: 1 })

  // Uploads succeed while the bucket is down.
  isDown = true
  const next = await admin.fetch('/api/attachments', { method: 'POST', body: form })
  const { id: waiting } = (await next.json()) as Attachment
  const waitingPath = join(server.dataFolder, 'files', waiting.slice(0, 2), waiting)
  utimesSync(waitingPath, past, past)
  await mover().runRound()
  expect(existsSync(waitingPath)).toBe(true)
  const lastFailure = async () =>
    (await admin.ask<AttachmentStorageStatus>('/attachments/_storage/status')).body.failure
  expect(await lastFailure()).toMatch('not responding')
  expect(await mover().check(50, ({ en }) => en)).toMatchObject({ ok: false, errors: [{}, { path: 'files' }] })
  isDown = false
  await mover().runRound()
  expect(objects.size).toBe(2)
  expect(await lastFailure()).toBeUndefined()

  // A file that the bucket has lost is reported as missing. Its replacement is moved to the bucket as well.
  objects.delete(`/files/notes/${waiting.slice(0, 2)}/${waiting}`)
  expect((await admin.fetch(`/api/attachments/${waiting}`)).status).toBe(404)
  const replacement = new FormData()
  replacement.append('file', new Blob(['words']), 'a.txt')
  const address = `/api/attachments/_repair/missing/${waiting}/upload`
  const repaired = await admin.fetch(address, { method: 'POST', body: replacement, headers: await sudo() })
  expect(repaired.status).toBe(200)
  utimesSync(waitingPath, past, past)
  // The local copy that was fetched for a request expires.
  utimesSync(onDisk, past, past)
  await mover().runRound()
  expect(objects.size).toBe(2)
  expect(existsSync(onDisk)).toBe(false)

  await configure(false)
  expect(await storage()).toEqual({ mode: 'local' })
  await mover().runRound()
  expect(objects.size).toBe(0)
  expect(await read()).toBe('words')
  expect(readdirSync(join(server.dataFolder, 'files', 'incoming'))).toEqual([])

  // The stored secret isn't used for another endpoint: files stay on the disk, and the status says so.
  const unfinished = { enabled: true, endpoint: `${endpoint}/new`, bucket: 'files', accessKeyId: 'id' }
  await admin.ask('/attachments/_storage/config', { method: 'PUT', body: unfinished, headers: await sudo() })
  expect(await storage()).toMatchObject({ mode: 'fallback', bucket: 'files' })
})
