import { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync, utimesSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Attachment, BackgroundJob, Note, Notebook } from '@/api/records'
import type { AttachmentStorageStatus, BackupEntry, BackupRestorePlan } from '@/api/routes/admin'
import type { FileStats } from '@/api/routes/files'
import { defaultAdminPassword, type Services } from '../services'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { createFileMover } from './fileMover'

/** Buckets in memory. The one named "refused" accepts no key. */
const objects = new Map<string, Buffer>()
let isDown = false
let onUpload = async () => {}
const bucket = createServer((request, response) => {
  if (isDown) return void request.socket.destroy()
  const key = decodeURIComponent((request.url ?? '').split('?')[0] ?? '')
  if (key.startsWith('/refused/')) return void response.writeHead(403).end()
  const chunks: Buffer[] = []
  request.on('data', (chunk: Buffer) => chunks.push(chunk))
  request.on('end', async () => {
    if (request.method === 'PUT') await onUpload()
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

/** Starts a job with the administrator's password, and waits for its result. */
async function work<T>(path: string, body: object = {}): Promise<T> {
  const { body: answer } = await admin.ask<{ job: BackgroundJob }>(path, {
    method: 'POST',
    body,
    headers: await sudo(),
  })
  return vi.waitUntil(
    async () => (await admin.ask<{ result?: T }>(`/jobs/${answer.job.id}`).catch(() => undefined))?.body.result,
    { timeout: 30_000 },
  )
}

async function restore(filename: string): Promise<void> {
  const before = server.app
  await work(`/backups/${filename}/restore?dryRun=0`)
  await vi.waitUntil(() => server.app !== before, { timeout: 30_000 })
  admin = await vi.waitUntil(() => server.signIn().catch(() => undefined), { timeout: 30_000 })
}

async function upload(content: string) {
  const form = new FormData()
  form.append('file', new Blob([content], { type: 'text/plain' }), 'a.txt')
  const { id } = (await (await admin.fetch('/api/files/upload', { method: 'POST', body: form })).json()) as Attachment
  const onDisk = join(server.dataFolder, 'files', id.slice(0, 2), id)
  utimesSync(onDisk, 0, 0)
  return { id, onDisk, key: `/files/notes/${id.slice(0, 2)}/${id}` }
}

const textOf = async (id: string) => (await admin.fetch(`/api/attachments/${id}`)).text()

async function configure(enabled: boolean, bucketName = 'files'): Promise<void> {
  const connection = { endpoint, bucket: bucketName, accessKeyId: 'id', secretAccessKey: 'secret' }
  const settings = { enabled, prefix: 'notes', ...connection }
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

test('a full backup brings back files that the bucket has lost, and files stay in the bucket', async () => {
  await configure(true)
  const [lost, kept] = [await upload('lost'), await upload('kept')]
  await mover().runRound()
  const { filename } = await work<BackupEntry>('/backups', { type: 'full' })
  objects.delete(lost.key)
  const deleteCopies = () => {
    for (const { onDisk } of [lost, kept]) rmSync(onDisk, { force: true })
  }
  deleteCopies()
  const exported = await admin.fetch('/api/export/sorna-package')
  expect(JSON.parse(decodeURIComponent(exported.headers.get('X-Missing-Files') ?? ''))).toMatchObject({ failed: 1 })
  expect((await exported.blob()).size).toBeGreaterThan(0)
  deleteCopies()
  await restore(filename)
  expect([existsSync(lost.onDisk), existsSync(kept.onDisk)]).toEqual([true, false])
  expect([await textOf(lost.id), await textOf(kept.id)]).toEqual(['lost', 'kept'])
  utimesSync(lost.onDisk, 0, 0)
  await mover().runRound()
  expect([...objects.keys()].sort()).toEqual([lost.key, kept.key].sort())
})

test('files stay in their bucket until the new one works', async () => {
  const before = new Map(objects)
  await configure(true, 'refused')
  await mover().runRound()
  expect(objects).toEqual(before)
  expect((await admin.ask<AttachmentStorageStatus>('/attachments/_storage/status')).body.failure).toMatch('rejected')
  await configure(true)
})

test('deletes objects of deleted files later if the bucket is down, or they are still being uploaded', async () => {
  const file = await upload('secret')
  await mover().runRound()
  isDown = true
  expect((await admin.ask(`/files/${file.id}`, { method: 'DELETE' })).status).toBe(200)
  await mover().runRound()
  isDown = false
  expect(objects.has(file.key)).toBe(true)
  await mover().runRound()
  expect(objects.has(file.key)).toBe(false)

  const next = await upload('deleted during its upload')
  onUpload = async () => void (await admin.ask(`/files/${next.id}`, { method: 'DELETE' }))
  await mover().runRound()
  onUpload = async () => {}
  expect(objects.has(next.key)).toBe(true)
  await mover().runRound()
  expect(objects.has(next.key)).toBe(false)
})

test('another server that restores a backup copies files from the same bucket, and never deletes the first one’s', async () => {
  const [first, second] = [await upload('first'), await upload('second')]
  await mover().runRound()
  const { filename } = await work<BackupEntry>('/backups', { type: 'db-only' })
  const theirs = new Map(objects)
  const [old, oldAdmin, oldFolder] = [server, admin, server.dataFolder]
  server = await startTestServer()
  admin = await server.signIn()
  mkdirSync(join(server.dataFolder, 'backups'))
  copyFileSync(join(oldFolder, 'backups', filename), join(server.dataFolder, 'backups', filename))
  const { dryRun } = await work<{ dryRun: BackupRestorePlan }>(`/backups/${filename}/restore?dryRun=1`)
  expect(dryRun.warnings).toContainEqual(expect.stringContaining('bucket (files)'))
  await restore(filename)
  expect((await admin.ask<FileStats>('/files/stats')).body.storage).toEqual({ mode: 'local' })
  expect((await admin.fetch(`/api/attachments/${first.id}`)).status).toBe(404)

  await configure(true)
  expect(await textOf(first.id)).toBe('first')
  // Two files of the first test were only on the first server's disk.
  expect(await mover().check(50, ({ en }) => en)).toMatchObject({ ok: false, checked: 5, exists: 3, missing: [{}, {}] })
  await mover().runRound()
  await admin.ask(`/files/${first.id}`, { method: 'DELETE' })
  await configure(false)
  await mover().runRound()
  expect(await textOf(second.id)).toBe('second')
  expect(objects).toEqual(theirs)
  await server.close()
  server = old
  admin = oldAdmin
})
