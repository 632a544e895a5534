import { createHash } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buffer, text } from 'node:stream/consumers'
import SqliteDatabase from 'better-sqlite3'
import { SMTPServer } from 'smtp-server'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Attachment, BackgroundJob } from '@/api/records'
import type {
  AttachmentStorageConfig,
  BackupEntry,
  BackupRestorePlan,
  BackupStatus,
  SmtpSettings,
  WebDavConfig,
} from '@/api/routes/admin'
import { defaultAdminPassword } from '../services'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

/** Of the disk with the files. */
const { disk } = vi.hoisted(() => ({ disk: { free: 2 ** 40 } }))
// Only the folder whose path ends in `files` gets the adjustable value. The backup folder keeps 2
// ** 40 bytes, so a test can fill one disk without the other. Vitest moves this call above the
// imports, which is why `disk` comes from `vi.hoisted`.
vi.mock('../data/freeBytes', () => ({
  freeBytes: (folder: string) => (folder.endsWith('files') ? disk.free : 2 ** 40),
}))

let server: TestServer
let admin: TestClient
const closing: (() => void)[] = []
beforeEach(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
afterEach(async () => {
  // `splice(0)` also empties the list, so the functions of one test don't run again after the
  // next. They run in the order in which they were added.
  for (const close of closing.splice(0)) close()
  await server.close()
})

/**
 * Fetches a new sudo token for each call, then sends the request. An answer with a `job` is
 * followed until that job ends, so callers get the final result either way. A refusal and a failed
 * job both throw an error that carries the fields of the answer, which lets tests match `code` and
 * `error`.
 */
async function write<T>(path: string, body: object = {}, method = 'POST'): Promise<T> {
  const password = { method: 'POST', body: { password: defaultAdminPassword } }
  const { sudoToken } = (await admin.ask<{ sudoToken: string }>('/auth/sudo', password)).body
  const headers = { 'X-Sudo-Token': sudoToken }
  const { body: answer, status } = await admin.ask<{ job?: BackgroundJob }>(path, { method, body, headers })
  if (!answer.job) {
    if (status >= 400) throw Object.assign(new Error(), answer)
    return answer as T
  }
  // Has no limit of its own: a job that reports neither a result nor a failure ends with the
  // timeout of the test.
  for (;;) {
    const { body: look } = await admin.ask<{ result?: T; failed?: object }>(`/jobs/${answer.job.id}`)
    if (look.failed) throw Object.assign(new Error(), look.failed)
    if (look.result) return look.result
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
}

const contentOf = ({ filename }: BackupEntry) => readFileSync(join(server.dataFolder, 'backups', filename))

// ---- WebDAV, with digest or basic authentication ----

const password = 'Füße & 更多'
/**
 * Node hashes strings as UTF-8, so the characters of the password outside ASCII count with their
 * UTF-8 bytes.
 */
const md5 = (part: string) => createHash('md5').update(part).digest('hex')

type Scheme = 'Digest' | 'Basic'

/**
 * Basic compares the whole header. Digest computes the expected response from the known password
 * and the values that the client sent. Without a header, `given.response` is undefined, which
 * equals no hash, so the first request of a client gets the challenge.
 */
function isSignedIn({ headers, method }: IncomingMessage, scheme: Scheme): boolean {
  if (scheme === 'Basic') {
    return headers.authorization === `Basic ${Buffer.from(`ada:${password}`, 'utf8').toString('base64')}`
  }
  // Reads quoted and bare values alike: `nc=00000001, uri="/notes/"` becomes `{ nc: '00000001',
  // uri: '/notes/' }`. The scheme word at the start is skipped, because no equals sign follows it.
  const given = Object.fromEntries(
    [...(headers.authorization ?? '').matchAll(/(\w+)="?([^",]+)"?/g)].map(([, name, value]) => [name, value]),
  )
  const ha1 = md5(`ada:backups:${password}`)
  // The method is part of the hash, so a response computed for a PUT is not valid for the MOVE
  // after it.
  const ha2 = md5(`${method}:${given.uri}`)
  return given.response === md5([ha1, given.nonce, given.nc, given.cnonce, given.qop, ha2].join(':'))
}

/**
 * Resolves once the server listens, since its port is unknown before. Tests keep the returned
 * `state` and change its flags between requests. The handler reads them anew each time, so a
 * change applies from the next request on.
 */
function startWebDav(scheme: Scheme = 'Digest') {
  // A buffer is a file, null is a folder, and a path without an entry does not exist. The root
  // must be there from the start, or no folder could be created inside it.
  const files = new Map<string, Buffer | null>([['/', null]])
  const state = { files, cutsUploads: false, isBehindProxy: false, isReadOnly: false, address: '' }
  async function answer(request: IncomingMessage, response: ServerResponse) {
    // Brings paths to the form of the map's keys: `/my%20notes/` becomes `/my notes`. The root
    // stays `/`, because the pattern needs a character before the slash.
    const path = decodeURIComponent(request.url ?? '/').replace(/(.)\/$/, '$1')
    // Apache also answers 401 if the account may not write.
    if (!isSignedIn(request, scheme) || (state.isReadOnly && request.method !== 'PROPFIND')) {
      // Discards the body of a refused upload, so that the connection doesn't wait for someone to
      // read it.
      request.resume()
      const challenge = `${scheme} realm="backups", nonce="once", qop="auth", algorithm=MD5`
      response.writeHead(401, { 'WWW-Authenticate': challenge }).end()
    } else if (request.method === 'PROPFIND') {
      const found = files.get(path)
      // As Apache does. The digest of the redirected request is then wrong.
      if (found === null && !request.url?.endsWith('/')) return void response.writeHead(400).end()
      if (found === undefined) return void response.writeHead(404).end()
      // An empty file is still a buffer and therefore truthy, so it is reported as a file of
      // length 0 and not as a folder.
      const kind = found
        ? `<d:resourcetype/><d:getcontentlength>${found.length}</d:getcontentlength>`
        : '<d:resourcetype><d:collection/></d:resourcetype>'
      response.writeHead(207, { 'Content-Type': 'application/xml' }).end(
        `<?xml version="1.0"?><d:multistatus xmlns:d="DAV:"><d:response><d:href>${encodeURI(path)}</d:href><d:propstat>
         <d:prop>${kind}</d:prop><d:status>HTTP/1.1 200 OK</d:status></d:propstat></d:response></d:multistatus>`,
      )
    } else if (request.method === 'MKCOL') {
      // The parent of `/my notes/backups` is `/my notes`, and that of `/my notes` is an empty
      // string, which becomes `/`. A missing parent gives 409, so a client has to create nested
      // folders from the top down.
      const isInside = files.has(path.replace(/\/[^/]*$/, '') || '/')
      if (isInside) files.set(path, null)
      response.writeHead(isInside ? 201 : 409).end()
    } else if (request.method === 'PUT') {
      // Breaks the connection without any status, as a network failure would. Nothing is stored,
      // and uploads to other names still work.
      if (state.cutsUploads && path.endsWith('.part')) return void request.socket.destroy()
      files.set(path, await buffer(request))
      response.writeHead(201).end()
    } else if (request.method === 'MOVE') {
      if (state.isBehindProxy) return void response.writeHead(502).end()
      // The header holds a complete URL, of which only the decoded path is a key of the map.
      const target = decodeURIComponent(new URL(String(request.headers.destination)).pathname)
      files.set(target, files.get(path) ?? null)
      files.delete(path)
      response.writeHead(201).end()
    } else if (request.method === 'DELETE') {
      files.delete(path)
      response.writeHead(204).end()
    } else response.writeHead(405).end()
  }
  return new Promise<typeof state>((resolve) => {
    const dav: Server = createServer((request, response) => void answer(request, response))
    dav.listen(0, '127.0.0.1', () => {
      state.address = `http://127.0.0.1:${(dav.address() as AddressInfo).port}`
      resolve(state)
    })
    // Kept-alive connections would delay the end of the server, so they are cut first.
    closing.push(
      () => dav.closeAllConnections(),
      () => dav.close(),
    )
  })
}

test('uploads a backup to a WebDAV server with digest authentication, and reports failures', async () => {
  const dav = await startWebDav()
  const settings = { enabled: true, endpoint: dav.address, username: 'ada', password, remotePath: 'my notes/backups' }
  await expect(write('/backups/webdav/test', { ...settings, password: 'wrong' })).rejects.toMatchObject({
    code: 'WEBDAV_FAILED',
    error: expect.stringContaining('does not accept'),
  })
  // Users often enter the address of a web interface, such as this server's own.
  await expect(write('/backups/webdav/test', { ...settings, endpoint: server.url })).rejects.toMatchObject({
    error: expect.stringContaining('no WebDAV folder'),
  })
  await write('/backups/webdav', settings, 'PUT')
  await write('/backups/webdav/test', { ...settings, password: '' })
  // The comparison is exact and in order of creation: both folders were made, the outer one first,
  // and the connection test left no file of its own behind.
  expect([...dav.files.keys()]).toEqual(['/', '/my notes', '/my notes/backups'])

  const backup = await write<BackupEntry>('/backups', { type: 'full' })
  await write(`/backups/webdav/upload/${backup.filename}`)
  expect(dav.files.get(`/my notes/backups/${backup.filename}`)?.equals(contentOf(backup))).toBe(true)
  expect([...dav.files.keys()].filter((name) => name.endsWith('.part'))).toEqual([])

  const backupPath = `/my notes/backups/${backup.filename}`
  // Removes the first upload, so that the check below can only succeed if the second one arrives.
  dav.files.delete(backupPath)
  dav.isBehindProxy = true
  await write(`/backups/webdav/upload/${backup.filename}`)
  // With MOVE refused, a PUT to the final name is the only other way to get the file there. The
  // exact list also shows that no `.part` file remains.
  expect([...dav.files.keys()]).toEqual(['/', '/my notes', '/my notes/backups', backupPath])

  dav.cutsUploads = true
  // The cut happens during the PUT, so the still active `isBehindProxy` plays no part here.
  await expect(write(`/backups/webdav/upload/${backup.filename}`)).rejects.toMatchObject({ code: 'WEBDAV_FAILED' })
  const { status, passwordSet } = (await admin.ask<WebDavConfig>('/backups/webdav')).body
  expect({ ...status, passwordSet }).toMatchObject({ lastError: expect.stringMatching(/\w/), passwordSet: true })
  // The failed upload leaves the local backup in the list, and the repeated uploads added no
  // further ones.
  expect((await admin.ask<BackupEntry[]>('/backups')).body).toHaveLength(1)

  dav.isReadOnly = true
  // PROPFIND still accepts the account while writing gets 401, so the message must differ from the
  // one for a wrong password.
  for (const path of ['test', `upload/${backup.filename}`]) {
    await expect(write(`/backups/webdav/${path}`)).rejects.toMatchObject({
      error: expect.stringContaining('does not allow writing'),
    })
  }
})

// Two characters of the password don't exist in Latin-1, so only UTF-8 gives the header that
// `isSignedIn` expects. The settings are tested here without being saved first.
test('sends the password as UTF-8 to a WebDAV server with basic authentication', async () => {
  const { address } = await startWebDav('Basic')
  const settings = { enabled: true, endpoint: address, username: 'ada', password, remotePath: 'notes' }
  await write('/backups/webdav/test', settings)
  await expect(write('/backups/webdav/test', { ...settings, password: 'wrong' })).rejects.toMatchObject({
    error: expect.stringContaining('does not accept'),
  })
})

test('sends a backup by mail, and reports a refused password', async () => {
  const mails: string[] = []
  // Without STARTTLS the connection stays unencrypted, and smtp-server then accepts a login only
  // with `allowInsecureAuth`.
  const smtp = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    onAuth: ({ username, password: given }, _, done) =>
      given === password ? done(null, { user: username }) : done(new Error('Wrong password')),
    // The mail is stored before `done` confirms it, so it is in `mails` once the client learns of
    // its success. An error while reading goes to `done` as well.
    onData: (stream, _, done) => {
      text(stream).then((mail) => {
        mails.push(mail)
        done()
      }, done)
    },
  })
  await new Promise<void>((resolve) => smtp.listen(0, '127.0.0.1', resolve))
  closing.push(() => smtp.close())
  const { port } = smtp.server.address() as AddressInfo
  const settings = { enabled: true, host: '127.0.0.1', port, secure: false, username: 'ada@example.com' }
  // Saving succeeds even with the wrong password. The refusal shows up when a mail is sent.
  await write('/email/smtp', { ...settings, password: 'wrong' }, 'PUT')
  await expect(write('/email/smtp/test', { to: 'eve@example.com' })).rejects.toMatchObject({
    code: 'MAIL_FAILED',
    error: expect.stringContaining('Wrong password'),
  })
  await write('/email/smtp', { ...settings, password }, 'PUT')
  await write('/email/smtp/test', { to: 'eve@example.com' })

  const backup = await write<BackupEntry>('/backups')
  await write(`/backups/${backup.filename}/send-email`, { to: 'eve@example.com', note: 'For safety' })
  // One is the test mail and one has the backup. The refused login delivered nothing, so the
  // backup is at index 1.
  expect(mails).toHaveLength(2)
  // Captures the base64 text after the blank line that ends the attachment's headers. It stops at
  // the first other character, such as the hyphens of the next boundary. Decoding ignores the line
  // breaks inside.
  const attached = /filename="?[^\r\n]+\r\n\r\n([\w+/=\r\n]+)/.exec(mails[1] ?? '')?.[1] ?? ''
  expect(Buffer.from(attached, 'base64').equals(contentOf(backup))).toBe(true)
  expect(mails[1]).toContain('For safety')

  // The library's server has a certificate of its own.
  const encrypted = new SMTPServer({ secure: true }).on('error', () => {})
  await new Promise<void>((resolve) => encrypted.listen(0, '127.0.0.1', resolve))
  closing.push(() => encrypted.close())
  // `secure: true` starts with the TLS handshake, so the certificate is judged before any login.
  await write(
    '/email/smtp',
    { ...settings, port: (encrypted.server.address() as AddressInfo).port, secure: true },
    'PUT',
  )
  await expect(write('/email/smtp/test', { to: 'eve@example.com' })).rejects.toMatchObject({
    error: expect.stringMatching('certificate .* not trusted'),
  })
})

// ---- two administrators ----

const connections = [
  {
    path: '/email/smtp',
    old: { enabled: true, host: 'old.example.com', port: 465, secure: true, username: 'ada', fromName: '' },
    password: 'password',
    moved: { host: 'new.example.com' },
    beside: { fromName: 'Garden' },
  },
  {
    path: '/backups/webdav',
    old: { enabled: true, endpoint: 'https://old.example.com/', username: 'ada', remotePath: 'notes' },
    password: 'password',
    moved: { username: 'eve' },
    beside: { remotePath: 'backups' },
  },
  {
    path: '/attachments/_storage/config',
    old: {
      enabled: false,
      endpoint: 'https://old.example.com',
      region: 'auto',
      bucket: 'a',
      accessKeyId: 'ada',
      prefix: '',
    },
    password: 'secretAccessKey',
    moved: { bucket: 'b' },
    beside: { prefix: 'notes' },
  },
]

// `password` names the field with the secret, `moved` changes the account that the secret belongs
// to, and `beside` changes a setting that leaves the account as it is.
test.each(connections)('$path: an outdated form never combines a password with another account', async (one) => {
  const { path, old, password: secret, moved, beside } = one
  const read = async () => (await admin.ask<SmtpSettings | WebDavConfig | AttachmentStorageConfig>(path)).body
  await write(path, { ...old, [secret]: 'first' }, 'PUT')
  // Stands for a form opened after the first save. It keeps the `connection` value from that
  // moment through all later saves, which is what makes it outdated.
  const base = { ...old, connection: (await read()).connection }
  const save = (change: object) => write(path, { ...old, ...change, base }, 'PUT')
  const refused = { code: 'CONNECTION_CHANGED', error: expect.stringContaining('Someone else') }

  // Accepted, since nothing has changed since the form was opened. From here on `base` is
  // outdated: a new account would be paired with the second password, and a third password would
  // replace one that the form never saw.
  await save({ [secret]: 'second' })
  await expect(save(moved)).rejects.toMatchObject(refused)
  await expect(save({ [secret]: 'third' })).rejects.toMatchObject(refused)
  // Repeats a save whose response was lost.
  await save({ [secret]: 'second', ...beside })
  expect(await read()).toMatchObject({ ...old, ...beside })

  // The remaining steps apply to WebDAV and the bucket: a form from before the deletion can't
  // bring the deleted connection back.
  if (path === '/email/smtp') return
  await write(path, {}, 'DELETE')
  await expect(save({ enabled: true })).rejects.toMatchObject(refused)
})

test('a partial change keeps the rest of the schedule', async () => {
  await write('/backups/auto', { enabled: true, mode: 'daily', dailyAt: '04:00', keepCount: 90 })
  // Sends a single field. The interval is stored although the mode stays `daily`.
  await write('/backups/auto', { intervalHours: 12 })
  expect((await admin.ask<BackupStatus>('/backups/status')).body).toMatchObject({
    autoBackupRunning: true,
    autoBackupMode: 'daily',
    autoBackupDailyAt: '04:00',
    autoBackupKeepCount: 90,
    autoBackupIntervalHours: 12,
  })
})

test('an outdated form can not reduce the number of kept backups', async () => {
  const base = { enabled: true, keepCount: 15 }
  await write('/backups/auto', base)
  // `seen` is the number that the form showed when it was opened, and `keepCount` the one it now
  // sends.
  const keep = (keepCount: number, seen = 15) =>
    write('/backups/auto', { ...base, keepCount, base: { ...base, keepCount: seen } })
  const kept = async () => (await admin.ask<BackupStatus>('/backups/status')).body.autoBackupKeepCount
  await keep(80)
  // This form still shows 15 while 80 are stored, so lowering to 3 is refused. Two lines on, a
  // form that has seen 80 may do the same.
  await expect(keep(3)).rejects.toMatchObject({ code: 'SCHEDULE_CHANGED' })
  expect(await kept()).toBe(80)
  await keep(3, 80)
  expect(await kept()).toBe(3)
})

test('a bucket from the environment keeps its secret unless the connection changes', async () => {
  // Replaces the server from `beforeEach`, as the storage is given at the start. Assigning the new
  // one to `server` lets `afterEach` close it.
  await server.close()
  const storage = { endpoint: 'https://s3.example.com', region: 'auto', bucket: 'a', accessKeyId: 'ada', prefix: '' }
  server = await startTestServer({ storage: { ...storage, secretAccessKey: 'from outside' } })
  admin = await server.signIn()
  const path = '/attachments/_storage/config'
  // Only the prefix is sent, so the other values and the secret have to be carried over from the
  // environment into the saved settings.
  expect(await write(path, { prefix: 'notes' }, 'PUT')).toMatchObject({
    ...storage,
    prefix: 'notes',
    source: 'settings',
    enabled: true,
    secretAccessKeySet: true,
  })
  // With another endpoint and no secret in the request, the old secret is dropped instead of being
  // used for the new address.
  expect(await write(path, { endpoint: 'https://other.example.com' }, 'PUT')).toMatchObject({
    secretAccessKeySet: false,
  })
})

test('a full backup of files in a bucket names the lost ones, and stops before the disk is full', async () => {
  const objects = new Map<string, string>()
  const bucket = createServer(({ url = '', method }, response) => {
    const content = objects.get(url.split('?')[0] ?? '')
    // Access keys that can't list objects get this response for missing ones.
    if (content === undefined) return void response.writeHead(403).end()
    // Other methods than GET, such as HEAD, get the length without the content.
    response.writeHead(200, { 'Content-Length': content.length }).end(method === 'GET' ? content : undefined)
  })
  await new Promise<void>((resolve) => bucket.listen(0, '127.0.0.1', resolve))
  closing.push(() => bucket.close())
  const endpoint = `http://127.0.0.1:${(bucket.address() as AddressInfo).port}`
  const connection = { endpoint, bucket: 'notes', accessKeyId: 'id', secretAccessKey: 'secret' }
  await write('/attachments/_storage/config', { ...connection, enabled: true }, 'PUT')
  // Both files are uploaded and then removed from the disk, but only `here.txt` is put into the
  // bucket. An `id` starting with `ab` is stored in the folder `ab`.
  for (const name of ['here.txt', 'lost.txt']) {
    const form = new FormData()
    form.append('file', new Blob(['words'], { type: 'text/plain' }), name)
    const answer = await admin.fetch('/api/files/upload', { method: 'POST', body: form })
    const { id } = (await answer.json()) as Attachment
    const path = `${id.slice(0, 2)}/${id}`
    rmSync(join(server.dataFolder, 'files', path))
    if (name === 'here.txt') objects.set(`/notes/${path}`, 'words')
  }
  // Writes straight to the database that both files are in the bucket. The join without a
  // condition pairs each attachment with each storage.
  const db = new SqliteDatabase(join(server.dataFolder, 'sorna-note.db'))
  db.exec(
    'INSERT INTO file_places (fileId, storageId) SELECT attachments.id, file_storages.id FROM attachments, file_storages',
  )
  db.close()

  const backup = await write<BackupEntry>('/backups', { type: 'full' })
  // `fullParts` finds neither file on the disk. It fetches `here.txt` and adds the other one to
  // the `missing` list of the manifest.
  expect(backup.missingFiles).toBe(1)
  const { dryRun } = await write<{ dryRun: BackupRestorePlan }>(`/backups/${backup.filename}/restore?dryRun=1`)
  // The pattern allows a single name after the line break, so `here.txt` must not be listed.
  expect(dryRun.warnings).toEqual([expect.stringMatching(/will be missing.*\nlost\.txt$/)])

  // Leaves 1 MiB on the disk with the files. The backup folder still reports plenty, so
  // `requireFreeSpace` passes, and the code differs from its `BACKUP_NO_SPACE`.
  disk.free = 2 ** 20
  await expect(write('/backups', { type: 'full' })).rejects.toMatchObject({ code: 'DISK_FULL' })
  // The object is shared by the whole module, so a low value would carry over to tests added
  // below.
  disk.free = 2 ** 40
})
