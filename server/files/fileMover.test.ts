/*
 * Runs real test servers against a small HTTP server that plays the bucket in memory, and checks
 * that uploaded files still open while they move between disk and bucket. The tests share switches
 * for the bucket's behaviour, the free disk space and the clock. They set these, trigger a moving
 * round by hand instead of waiting for the timer, and then compare the bucket's map, the data
 * folder and the answers of the API. `server` and `admin` point to the server in use, which
 * helpers replace after a restart or when another one is opened. The tests depend on their order:
 * some continue with the bucket that an earlier one configured, others begin with `startOver`.
 */
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Attachment, BackgroundJob, Note, Notebook } from '@/api/records'
import type { AttachmentStorageStatus, BackupEntry, BackupRestorePlan } from '@/api/routes/admin'
import type { FileStats } from '@/api/routes/files'
import type { CalendarExportTarget, CalendarFeed } from '@/api/routes/habits'
import { defaultAdminPassword, type Services } from '../services'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { createFileMover } from './fileMover'

/** Buckets in memory. The one named "refused" accepts no key. */
const objects = new Map<string, Buffer>()
/**
 * While this is true, connections are cut without any response, so the client sees a network
 * failure and not an HTTP status. The mover treats the two differently: a refusal is an answer, a
 * cut connection is not.
 */
let isDown = false
/** The beginning of an address at which the buckets no longer answer these requests, or refuse them. */
let formerHost: { name: string; methods: string; isRefused: boolean } | undefined
/** 403 for access keys that can't list objects. */
let missingStatus = 404
/**
 * Awaited after the body of an upload has arrived, but before the object is stored. A test can
 * therefore change something exactly while the mover waits for its upload.
 */
let onUpload = async () => {}
const bucket = createServer((request, response) => {
  const { method = '', headers } = request
  // Both names of the endpoint lead to this one process and the same objects. Only the Host header
  // tells requests to the former address from those to the new one.
  const isFormer = formerHost && headers.host?.startsWith(formerHost.name) && formerHost.methods.includes(method)
  if (isFormer && formerHost?.isRefused) return void response.writeHead(403).end()
  if (isDown || isFormer) return void request.socket.destroy()
  // The path begins with the bucket's name, so one map holds several buckets: `/files/notes/…` and
  // `/other/notes/…` are different keys. The query isn't part of the key.
  const key = decodeURIComponent((request.url ?? '').split('?')[0] ?? '')
  if (key.startsWith('/refused/')) return void response.writeHead(403).end()
  const chunks: Buffer[] = []
  request.on('data', (chunk: Buffer) => chunks.push(chunk))
  request.on('end', async () => {
    if (request.method === 'PUT') await onUpload()
    // Looked up before the request changes the map. Only GET and HEAD can end with
    // `missingStatus`: the branches for PUT and DELETE come first, so deleting an absent key
    // succeeds.
    const found = objects.get(key)
    if (request.method === 'PUT') objects.set(key, Buffer.concat(chunks))
    else if (request.method === 'DELETE') objects.delete(key)
    else if (!found) return response.writeHead(missingStatus).end()
    // HEAD has to announce the object's length although it sends no body. An empty object is still
    // found, because a Buffer of length 0 is truthy, and it is answered with 200 and length 0.
    const length = request.method === 'GET' || request.method === 'HEAD' ? (found?.length ?? 0) : 0
    response.writeHead(200, { 'Content-Length': length, ETag: '"x"' }).end(request.method === 'GET' ? found : undefined)
  })
})

let server: TestServer
let admin: TestClient
let endpoint: string

/** By data folder. */
const { spies } = vi.hoisted(() => ({ spies: new Map<string, { services: unknown; mover: unknown }>() }))
// Keeps the real mover, but remembers it with its services, since tests need to call both
// directly. When an app starts again on the same data folder, the new pair replaces the old one,
// so lookups don't return a stopped mover.
vi.mock('./fileMover', async (original) => {
  const real = await original<{ createFileMover: typeof createFileMover }>()
  return {
    createFileMover: (services: Services) => {
      const mover = real.createFileMover(services)
      spies.set(services.settings.dataFolder, { services, mover })
      return mover
    },
  }
})
/**
 * An object, because the mocked function reads `free` at each call and tests change it in between.
 * The default of 2 ** 40 bytes (1 TiB) means that space plays no role.
 */
const { disk } = vi.hoisted(() => ({ disk: { free: 2 ** 40 } }))
vi.mock('../data/freeBytes', () => ({ freeBytes: () => disk.free }))
/**
 * Looks the mover up at each call. Don't keep the result across a restart or `startOver`, after
 * which another one is in charge.
 */
const mover = () => spies.get(server.dataFolder)?.mover as ReturnType<typeof createFileMover>
const services = () => spies.get(server.dataFolder)?.services as Services
/**
 * The real clock has to be saved before the spy replaces it, or the replacement would call itself
 * endlessly.
 */
const now = Date.now
/**
 * Only grows and isn't reset between tests, so the time that servers see doesn't jump back.
 */
let passedTime = 0
vi.spyOn(Date, 'now').mockImplementation(() => now() + passedTime)
/**
 * The mocked clock doesn't reach SQLite's `datetime('now')`, and the mover ignores uploads of the
 * last minute by that clock. Setting `createdAt` far into the past makes fresh uploads eligible at
 * once. Ends after a single round, however many minutes pass.
 */
function passMinutes(count: number): Promise<void> {
  passedTime += count * 60_000
  services().db.exec("UPDATE attachments SET createdAt = '2000-01-01 00:00:00'")
  return mover().runRound()
}
const passMinute = () => passMinutes(1)
const passHour = () => passMinutes(60)

/**
 * Servers that are still open, the newest last. A scenario can have two at once, both using the
 * same bucket.
 */
const servers: TestServer[] = []
/**
 * Doesn't close the server before it, but makes the new one current for all helpers.
 */
async function openServer(): Promise<void> {
  server = await startTestServer()
  servers.push(server)
  admin = await server.signIn()
}
/**
 * `splice(0)` empties the list while it returns the servers, so that none is closed twice.
 */
const closeServers = () => Promise.all(servers.splice(0).map(({ close }) => close()))
/**
 * Closes the servers before it empties the bucket, so that no round of an old server can write
 * into the next test.
 */
async function startOver(): Promise<void> {
  await closeServers()
  objects.clear()
  await openServer()
}

beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the endpoint is only known once the bucket
  // listens.
  await new Promise<void>((resolve) => bucket.listen(0, '127.0.0.1', resolve))
  endpoint = `http://127.0.0.1:${(bucket.address() as AddressInfo).port}`
  await openServer()
})
afterAll(async () => {
  await closeServers()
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
  // Failed polls count as "not yet", which lets the wait survive a server that is restarting. A
  // job without a truthy result ends in the timeout.
  return vi.waitUntil(
    async () => (await admin.ask<{ result?: T }>(`/jobs/${answer.job.id}`).catch(() => undefined))?.body.result,
    { timeout: 30_000 },
  )
}

/** Waits for the restart after `begin`. */
async function restart(begin: () => Promise<unknown>): Promise<void> {
  // Has to be read before `begin`: if the app were replaced meanwhile, the wait below would
  // compare the new app with itself and time out.
  const before = server.app
  await begin()
  await vi.waitUntil(() => server.app !== before, { timeout: 30_000 })
  // Signing in fails until the new app answers, so it is repeated. The client is replaced because
  // the other helpers send their requests through it.
  admin = await vi.waitUntil(() => server.signIn().catch(() => undefined), { timeout: 30_000 })
}

/**
 * Creates a file without a note. An id that starts with "ab" is expected at `files/ab/<id>` on the
 * disk and at `/files/notes/ab/<id>` in the bucket, so `key` only holds for the default bucket
 * name of `configure`.
 */
async function upload(content: string) {
  const form = new FormData()
  form.append('file', new Blob([content], { type: 'text/plain' }), 'a.txt')
  const { id } = (await (await admin.fetch('/api/files/upload', { method: 'POST', body: form })).json()) as Attachment
  const onDisk = join(server.dataFolder, 'files', id.slice(0, 2), id)
  return { id, onDisk, key: `/files/notes/${id.slice(0, 2)}/${id}` }
}

/**
 * Ignores the status: an error response shows up as its text and so fails the comparison with the
 * content.
 */
const textOf = async (id: string) => (await admin.fetch(`/api/attachments/${id}`)).text()

async function configure(enabled: boolean, bucketName = 'files', address = endpoint): Promise<void> {
  const connection = { endpoint: address, bucket: bucketName, accessKeyId: 'id', secretAccessKey: 'secret' }
  const settings = { enabled, prefix: 'notes', ...connection }
  const headers = await sudo()
  const answer = await admin.ask('/attachments/_storage/config', { method: 'PUT', body: settings, headers })
  expect(answer.status).toBe(200)
  // The answer must not reveal the stored key. The quotes restrict the search to a whole string,
  // so a field name like `secretAccessKey` doesn't match.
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

  await configure(true)
  await passMinute()
  expect([...objects.keys()]).toEqual([`/files/notes/${id.slice(0, 2)}/${id}`])
  // The local copy goes in the same round as the upload, but only after the bucket has confirmed
  // the size.
  expect(existsSync(onDisk)).toBe(false)
  const storage = async () => (await admin.ask<FileStats>('/files/stats')).body.storage
  expect(await storage()).toEqual({ mode: 'object', bucket: 'files', prefix: 'notes' })
  // The file's stored place can't be asked now, so the search ends with an error instead of "not
  // found". Hence 502 and not 404: the file may well still be there.
  isDown = true
  const away = await admin.fetch(`/api/attachments/${id}`)
  expect([away.status, await away.json()]).toEqual([502, expect.objectContaining({ code: 'STORAGE_AWAY' })])
  isDown = false
  // Reading fetches a local copy again, which is why the file is on the disk further below.
  expect(await read()).toBe('words')
  expect(await mover().check(50, ({ en }) => en)).toMatchObject({ ok: true, checked: 1, exists: 1 })

  // Uploads succeed while the bucket is down.
  isDown = true
  const next = await admin.fetch('/api/attachments', { method: 'POST', body: form })
  const { id: waiting } = (await next.json()) as Attachment
  const waitingPath = join(server.dataFolder, 'files', waiting.slice(0, 2), waiting)
  await passMinute()
  expect(existsSync(waitingPath)).toBe(true)
  const lastFailure = async () =>
    (await admin.ask<AttachmentStorageStatus>('/attachments/_storage/status')).body.failure
  expect(await lastFailure()).toMatch('not responding')
  // Two errors: one for the file that has its place in the bucket, and one for the connection
  // test, whose path is the bucket's name. The waiting upload isn't counted, since it is still on
  // the disk.
  expect(await mover().check(50, ({ en }) => en)).toMatchObject({ ok: false, errors: [{}, { path: 'files' }] })
  isDown = false
  await passMinute()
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
  // The local copy that was fetched for a request expires after an hour.
  await passMinute()
  expect([objects.size, existsSync(onDisk)]).toEqual([2, true])
  await passHour()
  expect(existsSync(onDisk)).toBe(false)

  await configure(false)
  expect(await storage()).toEqual({ mode: 'local' })
  // With no bucket configured, no stored place is valid any more. The round downloads both files,
  // forgets their places and then removes the objects, which leaves 0.
  await passMinute()
  expect(objects.size).toBe(0)
  expect(await read()).toBe('words')
  expect(readdirSync(join(server.dataFolder, 'files', 'incoming'))).toEqual([])

  // The stored secret isn't used for another endpoint: files stay on the disk, and the status says so.
  const unfinished = { enabled: true, endpoint: `${endpoint}/new`, bucket: 'files', accessKeyId: 'id' }
  await admin.ask('/attachments/_storage/config', { method: 'PUT', body: unfinished, headers: await sudo() })
  expect(await storage()).toMatchObject({ mode: 'fallback', bucket: 'files' })
})

test('exports and previews of restores name files that the bucket has lost', async () => {
  await configure(true)
  const lost = await upload('lost')
  await passMinute()
  // Full backups contain the bucket's files, but don't leave them on the disk.
  expect(await work<BackupEntry>('/backups', { type: 'full' })).toMatchObject({ missingFiles: 0 })
  expect(existsSync(lost.onDisk)).toBe(false)
  // The backup is made while the object still exists. Only the preview afterwards can notice that
  // it is gone.
  const { filename } = await work<BackupEntry>('/backups', { type: 'db-only' })
  objects.delete(lost.key)
  const { dryRun } = await work<{ dryRun: BackupRestorePlan }>(`/backups/${filename}/restore?dryRun=1`)
  expect(dryRun.warnings).toEqual([expect.stringMatching(/will be missing.*\(1\).*\na\.txt$/)])
  const exported = await admin.fetch('/api/export/sorna-package')
  expect(JSON.parse(decodeURIComponent(exported.headers.get('X-Missing-Files') ?? ''))).toMatchObject({ failed: 1 })
  expect((await exported.blob()).size).toBeGreaterThan(0)
  // Later tests count and compare objects, so the lost file must not remain as an attachment.
  await admin.ask(`/files/${lost.id}`, { method: 'DELETE' })
})

test('files stay in their bucket until the new one works', async () => {
  await upload('stays')
  await passMinute()
  // A copy, because `objects` itself would change along with the bucket.
  const before = new Map(objects)
  await configure(true, 'refused')
  // The stored files are misplaced now, so the round tests the new bucket first. That fails before
  // any file is downloaded, and nothing leaves the old bucket.
  await passMinute()
  expect(objects).toEqual(before)
  expect((await admin.ask<AttachmentStorageStatus>('/attachments/_storage/status')).body.failure).toMatch('rejected')
  await configure(true)
})

test('deletes objects of deleted files later if the bucket is down, or they are still being uploaded', async () => {
  const file = await upload('secret')
  await passMinute()
  isDown = true
  // Deleting succeeds for the user although the object can't be removed. The file keeps its row in
  // `file_places`, by which later rounds find the object and try again.
  expect((await admin.ask(`/files/${file.id}`, { method: 'DELETE' })).status).toBe(200)
  await passMinute()
  isDown = false
  expect(objects.has(file.key)).toBe(true)
  await passMinute()
  expect(objects.has(file.key)).toBe(false)

  const next = await upload('deleted during its upload')
  // At this moment the file has no stored place yet, so the deletion leaves the bucket alone. The
  // mover then saves the place of a file that no longer exists, and the next round removes the
  // object.
  onUpload = async () => void (await admin.ask(`/files/${next.id}`, { method: 'DELETE' }))
  await passMinute()
  onUpload = async () => {}
  expect(objects.has(next.key)).toBe(true)
  await passMinute()
  expect(objects.has(next.key)).toBe(false)
})

test('files stay in the bucket while the disk is nearly full, so that notes can still be saved', async () => {
  await configure(true)
  const file = await upload('large')
  await passMinute()
  // 50 MiB are too little to fetch even this tiny file, so a reserve must stay free.
  disk.free = 50 * 2 ** 20
  expect((await admin.fetch(`/api/attachments/${file.id}`)).status).toBe(507)
  expect(mover().lastFailure()?.en).toContain('too full')
  // Space is needed for a moment, because turning off a bucket is refused if its files don't fit
  // on the disk.
  disk.free = 2 ** 40
  await configure(false)
  disk.free = 50 * 2 ** 20
  await passMinute()
  expect(objects.has(file.key)).toBe(true)
  // Without a bucket, `lastFailure` no longer looks at the disk itself. This text comes from the
  // failed download of the round.
  expect(mover().lastFailure()?.en).toContain('too full')
  disk.free = 2 ** 40
  await passMinute()
  expect([objects.has(file.key), mover().lastFailure(), await textOf(file.id)]).toEqual([false, undefined, 'large'])
})

/**
 * The latest backup, shared by the events that make, copy and restore one. A scenario has to back
 * up before it restores.
 */
let filename: string
async function backUp(type: string): Promise<void> {
  filename = (await work<BackupEntry>('/backups', { type })).filename
}
const restore = () => restart(() => work(`/backups/${filename}/restore?dryRun=0`))

/**
 * Steps from which the scenarios below are composed. Their names are joined by a comma and a
 * space, so no name may contain these.
 */
const events = {
  'bucket entered': () => configure(true),
  'other bucket entered': () => configure(true, 'other'),
  'same bucket entered by another name': () => configure(true, 'files', endpoint.replace('127.0.0.1', 'localhost')),
  'bucket turned off': () => configure(false),
  'bucket emptied': async () => objects.clear(),
  'minute passed': () => passMinute(),
  'hour passed': passHour,
  'database backed up': () => backUp('db-only'),
  'all backed up': () => backUp('full'),
  restored: restore,
  'restored during deletions': async () => {
    // Deletes each file through the API right after its size was read, which is the worst moment
    // for a restore that relies on that size. The patch sits on the services of the running app,
    // so it must be applied before the restore starts.
    const { files } = services()
    const { sizeOnDisk } = files
    files.sizeOnDisk = async (id) => {
      const size = await sizeOnDisk(id)
      await admin.ask(`/files/${id}`, { method: 'DELETE' })
      return size
    }
    await restore()
  },
  reset: async () => {
    const headers = await sudo()
    const ask = () => admin.ask('/auth/factory-reset', { method: 'POST', body: { confirmText: 'RESET' }, headers })
    // Not while a backup is being made.
    const allowRemovals = services().files.postponeRemovals()
    expect((await ask()).status).toBe(409)
    allowRemovals()
    await restart(ask)
  },
  'new server': async () => {
    // Has to be built first, since `openServer` makes `server` point to the new data folder.
    const backup = join(server.dataFolder, 'backups', filename)
    await openServer()
    mkdirSync(join(server.dataFolder, 'backups'))
    copyFileSync(backup, join(server.dataFolder, 'backups', filename))
  },
  'files deleted there': async () => {
    // The new server knows these files from the backup, but their objects in the first server's
    // folder aren't its own. Its deletions must not take them away from the first server.
    for (const id of uploadedIds) await admin.ask(`/files/${id}`, { method: 'DELETE' })
    await passMinute()
    // From here on, only the first server has to have them.
    servers.pop()?.close()
  },
} satisfies Record<string, () => Promise<void>>

/**
 * The empty file makes sure that a size of 0 isn't mistaken for a missing file.
 */
const contents = ['first', '', 'third']
let uploadedIds: string[]

/** All files must open after these events, on each server. */
test.each([
  'bucket entered, hour passed, same bucket entered by another name, hour passed',
  'all backed up, new server, restored',
  'all backed up, restored during deletions',
  'bucket entered, hour passed, all backed up, restored during deletions, hour passed',
  'bucket entered, hour passed, all backed up, bucket emptied, restored, hour passed',
  'bucket entered, hour passed, all backed up, hour passed, bucket emptied, restored, bucket turned off',
  'bucket entered, hour passed, all backed up, bucket emptied, restored, minute passed, database backed up, new server, restored, bucket entered',
  'bucket entered, hour passed, database backed up, other bucket entered, hour passed, restored',
  'bucket entered, hour passed, database backed up, reset, restored, bucket entered, bucket turned off',
  'bucket entered, hour passed, database backed up, reset, restored, bucket entered, other bucket entered',
  'bucket entered, hour passed, database backed up, new server, restored, bucket entered, bucket turned off',
  'bucket entered, hour passed, database backed up, new server, restored, bucket entered, other bucket entered',
  'bucket entered, hour passed, database backed up, new server, restored, bucket entered, files deleted there',
  'bucket entered, hour passed, all backed up, new server, restored, bucket entered, hour passed, files deleted there',
])('files still open after: %s', { timeout: 60_000 }, async (names) => {
  await startOver()
  uploadedIds = []
  // One after the other, so that the ids have the order of `contents`, with which the texts are
  // compared.
  for (const content of contents) uploadedIds.push((await upload(content)).id)
  for (const name of names.split(', ')) await events[name as keyof typeof events]()
  // The first pass reads directly after the events, the second after another round an hour later,
  // when files have moved and local copies have expired. The word is part of the compared array
  // only to show in a failure which pass it was.
  for (const time of ['now', 'later']) {
    for (const one of servers) {
      admin = await one.signIn()
      expect([time, ...(await Promise.all(uploadedIds.map(textOf)))]).toEqual([time, ...contents])
    }
    // The last event may have closed the current server, and a round needs one that is still open.
    server = servers.at(-1) as TestServer
    await events['hour passed']()
  }
})

test('the preview names a bucket that has files of the backup, but is unknown here', async () => {
  await startOver()
  await configure(true)
  await upload('in the bucket')
  await passMinute()
  await events['database backed up']()
  await events['new server']()
  const { dryRun } = await work<{ dryRun: BackupRestorePlan }>(`/backups/${filename}/restore?dryRun=1`)
  expect(dryRun.warnings).toContainEqual(expect.stringContaining(`(${endpoint}/files/notes)`))
})

test('a restored copy of another server sends nothing by itself, and leaves that server’s calendar file alone', async () => {
  await startOver()
  const targets = '/task-calendar/export-targets'
  const { feed } = (await admin.ask<{ feed: CalendarFeed }>('/task-calendar/feed', { method: 'POST' })).body
  const connection = { endpoint, bucket: 'files', accessKeyId: 'id', secretAccessKey: 'secret' }
  const body = { ...connection, feedId: feed.id, publicBaseUrl: endpoint }
  const { target } = (await admin.ask<{ target: CalendarExportTarget }>(targets, { method: 'POST', body })).body
  // Writes the calendar file, which is the only object of this test, as no bucket for attachments
  // is configured.
  await admin.ask(`${targets}/${target.id}/export-now`, { method: 'POST' })
  const webDav = { enabled: true, endpoint: 'https://dav.example.com', username: 'ada', password: 'kept' }
  const schedule = { enabled: true, emailOnSuccess: true, emailTo: 'ada@example.com' }
  const headers = await sudo()
  await admin.ask('/backups/webdav', { method: 'PUT', body: { ...webDav, uploadOnAutoBackup: true }, headers })
  await admin.ask('/backups/auto', { method: 'POST', body: schedule, headers })

  for (const name of ['all backed up', 'new server', 'restored'] as const) await events[name]()
  expect((await admin.ask(targets)).body).toMatchObject({ targets: [{ id: target.id, enabled: false }] })
  // It has that server's key now, but is still another one. Its own copy in another place changes nothing.
  await admin.ask(`${targets}/${target.id}`, { method: 'PUT', body: { pathPrefix: 'trial', enabled: true } })
  await restore()
  expect((await admin.ask(targets)).body).toMatchObject({ targets: [{ id: target.id, enabled: false }] })
  expect((await admin.ask('/backups/webdav')).body).toMatchObject({ enabled: true, uploadOnAutoBackup: false })
  expect((await admin.ask('/backups/status')).body).toMatchObject({
    autoBackupRunning: true,
    autoBackupEmailOnSuccess: false,
  })
  await admin.ask(`${targets}/${target.id}`, { method: 'DELETE' })
  // The first server's calendar file is still there, and the copy has neither deleted it with its
  // target nor added one under its own prefix.
  expect(objects.size).toBe(1)
})

test.each([
  ['no longer answers', { methods: 'GET HEAD PUT DELETE', isRefused: false }],
  ['refuses the access key', { methods: 'GET HEAD PUT DELETE', isRefused: true }],
  ['only allows reading', { methods: 'PUT DELETE', isRefused: true }],
])('moves all files when the bucket has a new address, and the former one %s', async (_, answers) => {
  await startOver()
  await configure(true)
  const uploads = await Promise.all(['a', 'b', 'c'].map(upload))
  await passMinute()
  expect(objects.size).toBe(3)
  formerHost = { name: '127.0.0.1', ...answers }
  // The same bucket under another endpoint counts as a new storage, so all three files are
  // misplaced although their objects are already in the right folder.
  await configure(true, 'files', endpoint.replace('127.0.0.1', 'localhost'))
  try {
    // The clock needn't advance: files with a stored place move regardless of their age. The
    // search tries the former address first and then finds the same object through the new one.
    await mover().runRound()
    expect(await Promise.all(uploads.map(({ id }) => textOf(id)))).toEqual(['a', 'b', 'c'])
    const places = services().db.prepare('SELECT COUNT(*), COUNT(DISTINCT storageId) FROM file_places').raw().get()
    // Three files have a place, and all share one storage: none still refers to the former
    // address.
    expect(places).toEqual([3, 1])
    expect(await mover().check(10, ({ en }) => en)).toMatchObject({ ok: true, exists: 3 })
  } finally {
    formerHost = undefined
  }
})

test('refuses to turn off a bucket whose files don’t fit on the disk', async () => {
  await startOver()
  await configure(true)
  const { id } = await upload('large')
  await passMinute()
  // Pretends a size instead of uploading it: 3e9 / 2 ** 30 is about 2.79, hence "2.8 GB" in the
  // message. Free space of exactly that size is still not enough.
  services().db.exec('UPDATE attachments SET size = 3e9')
  disk.free = 3e9
  const headers = await sudo()
  try {
    // The two ways to turn a bucket off, by changing the settings and by removing them. Both write
    // before they check the space, so a refusal has to leave the earlier settings in force.
    for (const change of [{ method: 'PUT', body: { enabled: false } }, { method: 'DELETE' }]) {
      const { status, body } = await admin.ask('/attachments/_storage/config', { ...change, headers })
      expect([status, body]).toEqual([507, expect.objectContaining({ error: expect.stringContaining('2.8 GB') })])
      expect(mover().config().enabled).toBe(true)
    }
  } finally {
    disk.free = 2 ** 40
  }
  expect(await textOf(id)).toBe('large')
})

test('keeps local copies for at least a minute, so that requests can open them', async () => {
  await startOver()
  await configure(true)
  const { id, onDisk } = await upload('opened')
  await passMinute()
  expect(existsSync(onDisk)).toBe(false)
  // Enough to fetch a file, but so little that copies no longer stay for an hour, as they do with
  // plenty of space.
  disk.free = 300 * 2 ** 20
  try {
    const path = await services().files.localPath(id)
    // No time has passed since the copy was fetched, so this round must leave it for the request
    // that is about to open it.
    await mover().runRound()
    expect(readFileSync(path, 'utf8')).toBe('opened')
    await passMinute()
    expect(existsSync(path)).toBe(false)
  } finally {
    disk.free = 2 ** 40
  }
})

test('tells a lost file from a refused access key, although the key can’t list objects', async () => {
  await startOver()
  await configure(true)
  const [lost, other] = await Promise.all([upload('lost'), upload('other')])
  await passMinute()
  objects.delete(lost.key)
  missingStatus = 403
  // Expects an error response, since it parses the body as JSON and returns its status and text.
  const open = async () => {
    const response = await admin.fetch(`/api/attachments/${lost.id}`)
    return [response.status, ((await response.json()) as { error: string }).error]
  }
  try {
    // The bucket answers 403 here. As the mover can still read the other file, it concludes that
    // the key works and that this one is missing.
    expect(await open()).toEqual([404, 'This file is missing.'])
    expect(await mover().check(9, ({ en }) => en)).toMatchObject({ exists: 1, missing: [{}], errors: [] })
    // Now the key can't read any file.
    objects.delete(other.key)
    // With no readable file left for comparison, a missing file looks the same as a rejected key,
    // and the mover reports the rejection rather than a loss.
    expect(await open()).toEqual([502, expect.stringContaining('rejected')])
  } finally {
    missingStatus = 404
  }
  expect(await open()).toEqual([404, 'This file is missing.'])
})
