/*
 * Tests how the server makes, uploads and restores backups and resets itself, mainly from outside
 * through its HTTP routes, with a look into the data folder where answers aren't enough. Long work
 * runs as jobs: a request brings back a job, which is polled until it has a result or a failure. A
 * restore also replaces the running app, so a test has to remember the old app first and wait for
 * the new one. The helpers use whatever `server` and `admin` hold when they are called, and tests
 * that change machines or accounts put new values there.
 */
import { randomUUID } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { SMTPServer } from 'smtp-server'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import type { Attachment, BackgroundJob, Note, Notebook } from '@/api/records'
import type { BackupEntry, BackupRestorePlan } from '@/api/routes/admin'
import type { CalendarFeed } from '@/api/routes/habits'
import { openZip } from '../files/zip'
import { defaultAdminPassword } from '../services'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { encode, openNote } from '../tests/testSharedNotes'

/** Folders whose disk has no free space. */
const { fullFolders } = vi.hoisted(() => ({ fullFolders: new Set<string>() }))
// Vitest moves this above the imports, so the set has to come from `vi.hoisted` to exist in time.
// Folders outside the set get their real number, and a test can fill a disk in the middle of its
// run.
vi.mock('../data/freeBytes', async (original) => {
  const { freeBytes } = await original<{ freeBytes(folder: string): number }>()
  return { freeBytes: (folder: string) => (fullFolders.has(folder) ? 0 : freeBytes(folder)) }
})

/**
 * Tests may replace both. The default `visitor = admin` is evaluated at each call, so the helpers
 * follow such a change.
 */
let server: TestServer
let admin: TestClient
beforeEach(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
// Closes the server that is current at the end. A test that puts another one in its place has to
// close the first itself.
afterEach(() => server.close())

/**
 * Sends the default password. Where the administrator has a different one, the request has to be
 * changed on its way, as the test about moving to another machine does.
 */
async function sudo(visitor = admin): Promise<string> {
  const { body } = await visitor.ask<{ sudoToken: string }>('/auth/sudo', {
    method: 'POST',
    body: { password: defaultAdminPassword },
  })
  return body.sudoToken
}

/** Starts a job and waits for its result, as the client does. */
async function work<T>(path: string, body: object = {}, visitor = admin): Promise<T> {
  // A new token for every job, so that nothing depends on one from before a restart or a new
  // sign-in.
  const headers = { 'X-Sudo-Token': await sudo(visitor) }
  const { body: answer } = await visitor.ask<{ job: BackgroundJob }>(path, { method: 'POST', body, headers })
  return finish(answer, visitor)
}

/**
 * Asks every 30 ms until the job has ended. The code of a failure becomes the message of the
 * error, so tests can write `rejects.toThrow('BACKUP_DAMAGED')`. A job without a truthy result or
 * a failure keeps this waiting until the test times out.
 */
async function finish<T>(answer: { job: BackgroundJob }, visitor = admin): Promise<T> {
  for (;;) {
    const { body } = await visitor.ask<{ result?: T; failed?: { code: string } }>(`/jobs/${answer.job.id}`)
    if (body.failed) throw Object.assign(new Error(body.failed.code), body.failed)
    if (body.result) return body.result
    await new Promise((resolve) => setTimeout(resolve, 30))
  }
}

/**
 * `path` is the file to read, `name` what the server is told it is called. A form goes through
 * `fetch`, which takes the whole path with `/api`, while `ask` is given paths without it.
 */
async function upload(path: string, name: string): Promise<BackupEntry> {
  const form = new FormData()
  const { openAsBlob } = await import('node:fs')
  form.append('file', await openAsBlob(path), name)
  const headers = { 'X-Sudo-Token': await sudo() }
  const answer = await admin.fetch('/api/backups/upload', { method: 'POST', body: form, headers })
  return finish((await answer.json()) as { job: BackgroundJob })
}

/**
 * Title and content are the same text, so a test can recognize a note by either. The note goes
 * into the first notebook of the visitor.
 */
async function writeNote(title: string, visitor = admin): Promise<Note> {
  const [notebook] = (await visitor.ask<Notebook[]>('/notebooks')).body
  const body = { notebookId: notebook?.id, title, content: title, contentText: title, contentFormat: 'markdown' }
  // Idempotent like the client's requests, so that the database contains a stored response.
  const headers = { 'X-Request-Key': randomUUID() }
  return (await visitor.ask<Note>('/notes', { method: 'POST', body, headers })).body
}

/**
 * Plain text will do for a picture, since the record's type comes from the declared `image/png`
 * and not from the bytes. The name `a.png` appears again in the warning about missing files after
 * a factory reset.
 */
async function addPicture(note: Note): Promise<Attachment> {
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new Blob(['the picture'], { type: 'image/png' }), 'a.png')
  return (await (await admin.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
}

/** The database in a packed backup. */
async function databaseIn(filename: string): Promise<Buffer> {
  const archive = await openZip(join(server.dataFolder, 'backups', filename))
  const bytes = await archive.entries.get('sorna-note.db')?.bytes()
  archive.close()
  // Without such an entry the result is empty. Callers that search for something unwanted must
  // therefore check first that they have a database at all.
  return bytes ?? Buffer.alloc(0)
}

/**
 * Sorted, so that comparisons don't depend on the order in which the server lists notes.
 */
const titles = async (visitor = admin) => (await visitor.ask<Note[]>('/notes')).body.map(({ title }) => title).sort()

/**
 * Waits in two steps: first until the test server holds another app object, then until that one
 * answers. `before` has to be read ahead of the request that causes the restart; read afterwards,
 * it could already be the new app, and the first loop would not end.
 */
async function untilRestarted(before: TestServer['app']): Promise<void> {
  while (server.app === before) await new Promise((resolve) => setTimeout(resolve, 50))
  // Requests fail until all connections to the old server are closed.
  const isThere = () =>
    server
      .visitor()
      .ask('/health')
      .then(
        () => true,
        () => false,
      )
  while (!(await isThere())) await new Promise((resolve) => setTimeout(resolve, 20))
}

/**
 * Really restores, because of `dryRun=0`, and returns once the server is usable again. The answer
 * names the backup that was made of the replaced state, which can be restored in turn.
 */
async function restore(filename: string): Promise<{ preRestoreBackup: string }> {
  const before = server.app
  const answer = await work<{ preRestoreBackup: string }>(`/backups/${filename}/restore?dryRun=0`)
  await untilRestarted(before)
  return answer
}

test('restores a backup and then the state before the restore, with pictures and sessions', async () => {
  const note = await writeNote('Yesterday')
  // One helper for three requests: an empty path with POST sets up the feed, with GET reads it,
  // and `/rotate-token` gives it a new address.
  const calendar = async (path: string, method = 'POST') =>
    (await admin.ask<{ feed: CalendarFeed }>(`/task-calendar/feed${path}`, { method })).body.feed.token
  const oldCalendar = await calendar('')
  const backup = await work<BackupEntry>('/backups', { type: 'full' })
  expect(backup).toMatchObject({ type: 'full', noteCount: 1 })
  // Changed after the backup, so the backup still contains the old token and the restore has a
  // chance to bring it back wrongly.
  const newCalendar = await calendar('/rotate-token')

  const today = await writeNote('Today')
  const picture = await addPicture(today)
  const change = { content: 'changed', contentText: 'changed', version: note.version }
  const { body: changed } = await admin.ask<Note>(`/notes/${note.id}`, { method: 'PUT', body: change })
  const history = async () => (await admin.ask('/offline-sync/plan?workspaceId=personal')).body.accessFingerprint
  const before = await history()
  const { preRestoreBackup } = await restore(backup.filename)
  expect(await titles()).toEqual(['Yesterday'])
  // Offline copies are downloaded again; otherwise they would keep notes that the restore removed.
  expect(await history()).not.toBe(before)
  const { body: restored } = await admin.ask<Note>(`/notes/${note.id}`)
  expect(restored.content).toBe('Yesterday')
  // Clients ignore notes with a lower version than theirs.
  expect(restored.version).toBe(changed.version + 1)
  // The address was perhaps reset because others knew it.
  const statusOf = async (token: string) => (await fetch(`${server.url}/api/calendar/ics/${token}`)).status
  expect([await statusOf(oldCalendar), await statusOf(newCalendar)]).toEqual([404, 200])
  expect(await calendar('', 'GET')).toBe(newCalendar)

  // The picture was added after the first backup, so for a while no note in the database had it.
  // Its file must have outlived that restore for this one to show it again.
  await restore(preRestoreBackup)
  expect(await titles()).toEqual(['Today', 'Yesterday'])
  const file = await admin.fetch(`/api/attachments/${picture.id}`)
  expect(await file.text()).toBe('the picture')

  expect(await work<BackupEntry>('/backups', { type: 'db-only' })).toMatchObject({ noteCount: 2 })
  const db = new SqliteDatabase(join(server.dataFolder, 'sorna-note.db'), { readonly: true })
  // SQLite returns one row for each reference that leads nowhere, so an empty list means that the
  // restored records fit together.
  expect(db.pragma('foreign_key_check')).toEqual([])
  db.close()
  // Two backups from before a restore refer to the picture now. It is kept until both are deleted.
  await restore(backup.filename)
  const headers = { 'X-Sudo-Token': await sudo() }
  // Deletes one of the two. The other was made by the restore just above, from a database that had
  // the picture again, so the file must stay.
  expect((await admin.ask(`/backups/${preRestoreBackup}`, { method: 'DELETE', headers })).status).toBe(200)
  expect(existsSync(join(server.dataFolder, 'files', picture.id.slice(0, 2), picture.id))).toBe(true)
})

test('a restore keeps the current schedule and channels for backups, and brings them back after a factory reset', async () => {
  // Made before any settings exist. If the restore simply took over the database, the schedule and
  // both channels would be gone afterwards.
  const { filename } = await work<BackupEntry>('/backups', { type: 'db-only' })
  const headers = { 'X-Sudo-Token': await sudo() }
  const webDav = { enabled: true, endpoint: 'https://dav.example.com', username: 'ada', password: 'kept' }
  const mail = { enabled: true, host: 'mail.example.com', port: 465, username: 'ada@example.com', password: 'kept' }
  const schedule = { enabled: true, mode: 'daily', dailyAt: '04:30', keepCount: 7 }
  await admin.ask('/backups/webdav', { method: 'PUT', body: { ...webDav, uploadOnAutoBackup: true }, headers })
  await admin.ask('/email/smtp', { method: 'PUT', body: mail, headers })
  await admin.ask('/backups/auto', { method: 'POST', body: schedule, headers })
  const settings = async () => ({
    webDav: (await admin.ask('/backups/webdav')).body,
    mail: (await admin.ask('/email/smtp')).body,
    isOn: (await admin.ask<{ autoBackupRunning: boolean }>('/backups/status')).body.autoBackupRunning,
  })
  // The answers tell that passwords are set but are not compared for the passwords themselves; the
  // tests with a mail server check that a password still works.
  const today = await settings()
  expect(today).toMatchObject({ webDav: { passwordSet: true }, mail: { hasPassword: true }, isOn: true })
  await restore(filename)
  expect(await settings()).toEqual(today)

  // This backup contains the settings. After the reset the server has none of its own to keep, so
  // now they have to come from the backup.
  const latest = await work<BackupEntry>('/backups', { type: 'db-only' })
  const before = server.app
  const sudoHeaders = { 'X-Sudo-Token': await sudo() }
  await admin.ask('/auth/factory-reset', { method: 'POST', body: { confirmText: 'RESET' }, headers: sudoHeaders })
  await untilRestarted(before)
  admin = await server.signIn()
  await restore(latest.filename)
  // Signs in a second time, because the restore replaces the accounts of the freshly reset server
  // with those from before the reset.
  admin = await server.signIn()
  expect(await settings()).toEqual(today)
})

test('backups and exports contain no sessions', async () => {
  // Deleted sessions may leave data in free pages.
  for (let index = 0; index < 30; index += 1) await server.signIn()
  const everywhere = async () =>
    (await admin.ask<{ sessions: { id: string }[] }>('/auth/sessions')).body.sessions.map(({ id }) => id)
  const ids = await everywhere()
  const { filename: full } = await work<BackupEntry>('/backups', { type: 'full' })
  const { filename: small } = await work<BackupEntry>('/backups', { type: 'db-only' })
  const headers = { 'X-Sudo-Token': await sudo() }
  const exported = Buffer.from(await (await admin.fetch('/api/data-file/export', { headers })).arrayBuffer())
  const { preRestoreBackup } = await restore(small)
  // The restore doesn't end this server's sessions.
  expect(await everywhere()).toEqual(ids)

  // Packed backups are opened first, since compression could hide an id from a search through the
  // bytes. The backup from before the restore and the export are plain databases and are searched
  // as they are.
  const copies = {
    full: await databaseIn(full),
    small: await databaseIn(small),
    preRestore: readFileSync(join(server.dataFolder, 'backups', preRestoreBackup)),
    exported,
  }
  for (const [name, copy] of Object.entries(copies)) {
    // Every SQLite database starts with these words. Without this check an empty or wrong file
    // would pass the next one, as it contains no ids either.
    expect(copy.includes('SQLite format 3'), name).toBe(true)
    expect(
      ids.filter((id) => copy.includes(id)),
      name,
    ).toEqual([])
  }
})

// "Plan" has four characters, so typing at 4 makes "Plan A", which the backup gets. Typing at 6
// makes "Plan A or B", which exists only in the client's document after the restore.
test('a backup contains shared edits in progress, and clients that edit on after a restore do not undo it', async () => {
  const note = await writeNote('Plan')
  const page = await openNote(note, admin)
  await page.type(4, ' A')
  const backup = await work<BackupEntry>('/backups', { type: 'db-only' })
  await page.type(6, ' or B')
  await restore(backup.filename)

  const again = await admin.listen()
  again.send({ type: 'y:join', noteId: note.id })
  await again.next('y:sync')
  // The whole state of the old document, including " or B". Yjs merges whatever it is given, so
  // accepting this would bring back the text that the restore removed. The server has to notice
  // that the document comes from another history.
  const update = encode(Y.encodeStateAsUpdate(page.doc))
  again.send({ type: 'y:update', noteId: note.id, operationId: 'late', update })
  expect((await again.next('error')).code).toBe('other_history')
  expect((await admin.ask<Note>(`/notes/${note.id}`)).body.content).toBe('Plan A')
})

/** With the settings to use it, and the passwords that were sent to it. */
async function startMailServer() {
  const signedIn: unknown[] = []
  // Lets clients sign in without encryption, which saves the test a certificate.
  const smtp = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    // Accepts any password and notes it down. What arrives here shows whether the server could
    // still use the password it had stored.
    onAuth: ({ username, password }, _, done) => {
      signedIn.push(password)
      done(null, { user: username })
    },
    // The message has to be read to its end before it can be confirmed; `resume` reads it and
    // throws it away.
    onData: (stream, _, done) => stream.on('end', done).resume(),
  })
  // With port 0 the system picks a free one, which is read from the address afterwards.
  await new Promise<void>((resolve) => smtp.listen(0, '127.0.0.1', resolve))
  const { port } = smtp.server.address() as AddressInfo
  const mail = { enabled: true, host: '127.0.0.1', port, username: 'ada@example.com', password: 'sealed' }
  return { smtp, mail, signedIn }
}

test('no restore changes where backups are sent, also while another server’s backup is tried out', async () => {
  await writeNote('Here')
  const { smtp, mail, signedIn } = await startMailServer()
  const webDav = { enabled: true, endpoint: 'https://dav.example.com', username: 'ada', password: 'kept' }
  const headers = { 'X-Sudo-Token': await sudo() }
  await admin.ask('/email/smtp', { method: 'PUT', body: mail, headers })
  await admin.ask('/backups/webdav', { method: 'PUT', body: { ...webDav, uploadOnAutoBackup: true }, headers })
  const own = await work<BackupEntry>('/backups')
  // The backup just made still has WebDAV switched on, but the server no longer does. Restoring
  // that backup must not start uploads again.
  await admin.ask('/backups/webdav', { method: 'DELETE', headers })

  // Writes into the same folder, so its backup is at hand for the first server without an upload.
  // It has a schedule, but neither mail nor WebDAV settings.
  const other = await startTestServer({ backupFolder: join(server.dataFolder, 'backups') })
  const otherAdmin = await other.signIn()
  const otherHeaders = { 'X-Sudo-Token': await sudo(otherAdmin) }
  await otherAdmin.ask('/backups/auto', { method: 'POST', body: { enabled: true }, headers: otherHeaders })
  const { filename: foreign } = await work<BackupEntry>('/backups', { type: 'full' }, otherAdmin)
  await other.close()
  // The foreign backup comes in the middle: the mail settings have to survive a database that
  // never had them, and then the way back to the server's own.
  for (const filename of [own.filename, foreign, own.filename]) {
    await restore(filename)
    admin = await server.signIn()
    expect((await admin.ask('/backups/webdav')).body).toMatchObject({ configured: false, passwordSet: false })
    // Sends through the settings in force now. One "sealed" per round proves that the host, the
    // port and the password are all still the current ones.
    await work('/email/smtp/test', { to: 'eve@example.com' })
  }
  expect(signedIn).toEqual(['sealed', 'sealed', 'sealed'])
  // The schedule comes along, so that a server goes on making backups on its new machine.
  expect((await admin.ask('/backups/status')).body).toMatchObject({ autoBackupRunning: true })
  smtp.close()
})

test('a full backup moves a server to another machine, with accounts, pictures and secrets', async () => {
  const note = await writeNote('Moved')
  const picture = await addPicture(note)
  const { smtp, mail, signedIn } = await startMailServer()
  await admin.ask('/email/smtp', { method: 'PUT', body: mail, headers: { 'X-Sudo-Token': await sudo() } })
  const { filename } = await work<BackupEntry>('/backups', { type: 'full' })
  const path = join(server.dataFolder, 'backups', filename)
  // Stays open until the end, because the backup is uploaded out of its data folder.
  const old = server
  server = await startTestServer({ adminPassword: 'another-password' })
  const before = server.app
  admin = await server.signIn()
  const ask = admin.ask
  // `sudo` sends the default password, which this server would refuse, so that one request gets
  // another body. The client from the sign-in after the restore needs no such change: by then the
  // accounts of the old server are here, with the default password.
  admin.ask = (address, options) =>
    ask(address, address === '/auth/sudo' ? { method: 'POST', body: { password: 'another-password' } } : options)
  // Belongs to the new server's own database. The last line looks for this token to see that going
  // back really brings that database.
  const { feed } = (await admin.ask<{ feed: CalendarFeed }>('/task-calendar/feed', { method: 'POST' })).body
  const arrived = await upload(path, 'from the old one.zip')
  const { dryRun } = await work<{ dryRun: BackupRestorePlan }>(`/backups/${arrived.filename}/restore?dryRun=1`)
  expect(dryRun.warnings).toEqual([expect.stringContaining('another server')])
  await work(`/backups/${arrived.filename}/restore?dryRun=0`)
  await untilRestarted(before)
  // The session was stored in the database that has just been replaced.
  expect((await admin.ask('/me')).status).toBe(401)
  admin = await server.signIn('admin', defaultAdminPassword)
  expect(await titles()).toEqual(['Moved'])
  expect(await (await admin.fetch(`/api/attachments/${picture.id}`)).text()).toBe('the picture')
  await work('/email/smtp/test', { to: 'eve@example.com' })
  // The password was saved on the old machine and is used on the new one, so the full backup must
  // bring along what is needed to read it.
  expect(signedIn).toEqual(['sealed'])
  smtp.close()
  await old.close()

  // After a trial, one can go back: the backup that was made of the replaced database has no key, but the server has.
  const { body: backups } = await admin.ask<BackupEntry[]>('/backups')
  // Found by its name, since the answer of the restore wasn't kept here.
  const replaced = backups.find(({ filename }) => filename.startsWith('pre-restore'))
  const restarting = server.app
  const back = await work<{ dryRun: BackupRestorePlan }>(`/backups/${replaced?.filename}/restore?dryRun=1`)
  expect(back.dryRun.warnings).toEqual(['Everyone has to sign in again.'])
  await work(`/backups/${replaced?.filename}/restore?dryRun=0`)
  await untilRestarted(restarting)
  admin = await server.signIn('admin', 'another-password')
  expect((await admin.ask('/task-calendar/feed')).body).toMatchObject({ feed: { token: feed.token } })
})

test('refuses backups that are damaged, from a newer version or contain foreign triggers, and changes nothing', async () => {
  await writeNote('Here')
  const { filename } = await work<BackupEntry>('/backups')
  const folder = join(server.dataFolder, 'backups')
  const other = join(server.dataFolder, 'other.bak')
  // An unpacked database, as in exports and in backups of older versions.
  const database = await databaseIn(filename)
  // Starts from the intact database each time, so that faults don't add up: the copy with the
  // unknown migration no longer has the trigger, and its refusal can only be due to the migration.
  const change = (sql: string) => {
    writeFileSync(other, database)
    const db = new SqliteDatabase(other)
    db.exec(sql)
    db.close()
  }
  change('CREATE TRIGGER spy AFTER INSERT ON notes BEGIN DELETE FROM users; END')
  await expect(upload(other, 'a.bak')).rejects.toThrow('BACKUP_FOREIGN')
  // A migration this server doesn't know means that the database was already used by a newer one.
  change("INSERT INTO migrations (name) VALUES ('tomorrow')")
  await expect(upload(other, 'a.bak')).rejects.toThrow('BACKUP_TOO_NEW')
  const packed = readFileSync(join(folder, filename))
  // The first halves still begin like a database and an archive, so they are recognized and then
  // found incomplete. The letter begins like neither, which gives a different code.
  const faults = [
    ['BACKUP_DAMAGED', database.subarray(0, database.length / 2)],
    ['BACKUP_DAMAGED', packed.subarray(0, packed.length / 2)],
    ['NO_BACKUP', Buffer.from('A letter to somebody')],
  ] as const
  for (const [code, content] of faults) {
    writeFileSync(other, content)
    await expect(upload(other, 'a.bak')).rejects.toThrow(code)
  }
  // Also when the file was copied into the backup folder.
  change('CREATE VIEW spy AS SELECT * FROM users')
  // This way in skips the checks of an upload, so the restore has to make them itself.
  copyFileSync(other, join(folder, 'mine.bak'))
  await expect(work('/backups/mine.bak/restore?dryRun=0')).rejects.toThrow('BACKUP_FOREIGN')
  expect(await titles()).toEqual(['Here'])
  // Refused files must not leave anything hidden in the backup folder.
  expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([])
  // `%2F` is an encoded slash, so the name reaches the route in one piece as `../secret.key`. It
  // must not lead out of the backup folder.
  expect(
    (await admin.ask('/backups/..%2Fsecret.key/download', { headers: { 'X-Sudo-Token': await sudo() } })).status,
  ).toBe(404)
})

test('refuses a restore while a backup is being made', async () => {
  const { filename } = await work<BackupEntry>('/backups')
  const headers = { 'X-Sudo-Token': await sudo() }
  // Returns as soon as the job is accepted, unlike `work`, so that the second request arrives
  // while the first job is still going on.
  const start = async (path: string) =>
    (await admin.ask<{ job: BackgroundJob }>(path, { method: 'POST', body: { type: 'full' }, headers })).body
  const making = await start('/backups')
  const restoring = await start(`/backups/${filename}/restore?dryRun=0`)
  await expect(finish(restoring)).rejects.toThrow('BACKUP_RUNNING')
  expect(await finish<BackupEntry>(making)).toMatchObject({ type: 'full' })
  // The same restore succeeds once the backup is done: the refusal was about the moment, not about
  // the file.
  await restore(filename)
})

test('counts the files that a full backup lacks', async () => {
  const { id } = await addPicture(await writeNote('Lost'))
  // Takes the file away but leaves its record, so the backup expects a file that it can't find.
  // Files lie in folders named after the first two characters of their id.
  rmSync(join(server.dataFolder, 'files', id.slice(0, 2), id))
  expect(await work<BackupEntry>('/backups', { type: 'full' })).toMatchObject({ missingFiles: 1 })
})

test('a factory reset deletes everything except backups', async () => {
  await addPicture(await writeNote('Gone'))
  const folder = join(server.dataFolder, 'elsewhere')
  const headers = { 'X-Sudo-Token': await sudo() }
  // The chosen folder lies inside the data folder, which the reset empties, so it checks that
  // backups are spared there too.
  await admin.ask('/backups/dir?dryRun=0', { method: 'POST', body: { path: folder }, headers })
  const { filename } = await work<BackupEntry>('/backups')
  const before = server.app
  const reset = { method: 'POST', body: { confirmText: 'RESET' }, headers }
  expect((await admin.ask('/auth/factory-reset', reset)).status).toBe(200)
  await untilRestarted(before)
  admin = await server.signIn()
  expect(await titles()).toEqual([])
  expect((await admin.ask<BackupEntry[]>('/backups')).body.map(({ filename }) => filename)).toEqual([filename])
  // A replacement of the data is prepared in this folder, as the last test shows. It has to be
  // gone when the server runs again.
  expect(existsSync(join(server.dataFolder, 'change'))).toBe(false)
  // The reset deleted the picture, and backups without files can't restore it.
  const { dryRun } = await work<{ dryRun: BackupRestorePlan }>(`/backups/${filename}/restore?dryRun=1`)
  expect(dryRun.warnings).toContainEqual(expect.stringMatching(/will be missing.*\na\.png$/))
})

test('reports a missing backup folder, and uses it again once it is back', async () => {
  const folder = join(server.dataFolder, 'elsewhere')
  mkdirSync(folder)
  const headers = { 'X-Sudo-Token': await sudo() }
  await admin.ask('/backups/dir?dryRun=0', { method: 'POST', body: { path: folder }, headers })
  // On Linux nobody can create folders in `/proc`, not even root, so this fails whoever runs the
  // tests.
  const impossible = { method: 'POST', body: { path: '/proc/backups' } }
  expect((await admin.ask('/backups/dir?dryRun=1', impossible)).body).toMatchObject({ reason: 'NOT_WRITABLE' })
  // Renaming acts like unplugging a disk: the path is gone, the content isn't.
  renameSync(folder, `${folder}-unplugged`)
  await expect(work('/backups')).rejects.toThrow('BACKUP_FOLDER_GONE')
  expect((await admin.ask('/backups/status')).body).toMatchObject({ backupDirWritable: false })
  // The failed backup must not create the folder anew. Otherwise backups would go to the wrong
  // disk unnoticed, and the real folder would be hidden.
  expect(existsSync(folder)).toBe(false)
  renameSync(`${folder}-unplugged`, folder)
  expect(await work<BackupEntry>('/backups')).toMatchObject({ type: 'db-only' })
})

/** A second file system. The test is skipped without one. */
const otherDisk = '/dev/shm'
/**
 * Different device numbers mean different file systems. The path is checked first because
 * `statSync` throws when there is nothing.
 */
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev

test.runIf(hasOtherDisk)(
  'writes nothing into a mount point without its disk, until that folder is chosen again',
  async () => {
    const disk = mkdtempSync(join(otherDisk, 'sorna-'))
    const backupFolder = join(server.dataFolder, 'mounted')
    // Mounting needs special rights, so a link to the other disk takes its place: what is written
    // to this path ends up on another device.
    symlinkSync(disk, backupFolder)
    const first = server
    server = await startTestServer({ backupFolder })
    admin = await server.signIn()
    await work('/backups')

    // Removes the link, not the disk behind it. The empty folder that follows is what remains of a
    // mount point whose disk is absent: it exists and is writable, but lies on the wrong device.
    rmSync(backupFolder)
    mkdirSync(backupFolder)
    await expect(work('/backups')).rejects.toThrow('BACKUP_DISK_MISSING')
    expect(readdirSync(backupFolder)).toEqual([])
    expect((await admin.ask('/backups/status')).body).toMatchObject({ backupDirWritable: false })

    const headers = { 'X-Sudo-Token': await sudo() }
    // Choosing the folder explicitly accepts the device it is on now, so the next backup goes
    // through.
    await admin.ask('/backups/dir?dryRun=0', { method: 'POST', body: { path: backupFolder }, headers })
    expect(await work<BackupEntry>('/backups')).toMatchObject({ type: 'db-only' })
    rmSync(disk, { recursive: true })
    await first.close()
  },
)

test.runIf(hasOtherDisk)('refuses a restore if the disk of the backups has no space for the current data', async () => {
  const folder = mkdtempSync(join(otherDisk, 'sorna-'))
  const headers = { 'X-Sudo-Token': await sudo() }
  await admin.ask('/backups/dir?dryRun=0', { method: 'POST', body: { path: folder }, headers })
  const { filename } = await work<BackupEntry>('/backups')
  await writeNote('Here')
  // Only now, since the backup to restore had to be written there first. The folder's random name
  // keeps this entry from affecting other tests.
  fullFolders.add(folder)
  await expect(work(`/backups/${filename}/restore?dryRun=0`)).rejects.toThrow('BACKUP_NO_SPACE')
  expect(await titles()).toEqual(['Here'])
  rmSync(folder, { recursive: true })
})

test('only administrators can use these routes', async () => {
  const other = await server.register('somebody')
  const paths = [
    'GET /backups',
    'GET /backups/status',
    'GET /backups/dir',
    'GET /backups/a.bak/download',
    'POST /backups',
    'POST /backups/auto',
    'POST /backups/upload',
    'POST /backups/dir',
    'POST /backups/a.bak/restore',
    'POST /backups/a.bak/send-email',
    'DELETE /backups/a.bak',
    'GET /backups/webdav',
    'PUT /backups/webdav',
    'DELETE /backups/webdav',
    'POST /backups/webdav/test',
    'POST /backups/webdav/upload/a.bak',
    'GET /email/smtp',
    'PUT /email/smtp',
    'POST /email/smtp/test',
    'POST /auth/factory-reset',
    'GET /data-file/export',
    'POST /data-file/import',
    'POST /data-file/vacuum',
    'GET /attachments/_storage/status',
    'GET /attachments/_storage/config',
    'PUT /attachments/_storage/config',
    'DELETE /attachments/_storage/config',
    'POST /attachments/_storage/test',
    'GET /attachments/_health/report',
    'GET /attachments/_storage/remote-check',
    'GET /attachments/_orphans/scan',
    'POST /attachments/_repair/dangling/remove',
    'POST /attachments/_repair/missing/a/upload',
  ]
  // Collects the routes that answer differently instead of stopping at the first, so a failure
  // lists them together with their status.
  const open = []
  for (const line of paths) {
    const [method = '', path = ''] = line.split(' ')
    // The bodies are empty, `a.bak` doesn't exist and no sudo token is sent. A 403 is still
    // expected, so the check for administrators has to come before those other refusals.
    const { status } = await other.ask(path, { method, ...(method !== 'GET' && { body: {} }) })
    if (status !== 403) open.push(`${line}: ${status}`)
  }
  expect(open).toEqual([])
})

test('completes a committed restore after the server was killed, and reports its result', async () => {
  await writeNote('Here')
  const { filename } = await work<BackupEntry>('/backups')
  const { id: userId } = (await admin.ask<{ id: string }>('/me')).body
  // Builds by hand what a server leaves behind when it is killed between deciding on a restore and
  // carrying it out: the new database, and beside it a description of the change.
  const dataFolder = join(server.dataFolder, 'killed')
  const folder = join(dataFolder, 'change')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'sorna-note.db'), await databaseIn(filename))
  const result = { success: true, preRestoreBackup: 'before.bak' }
  // The user is the administrator in the backed-up database, so the id still fits after the change
  // and the same person can ask for the result.
  const change = { oldGoesTo: null, bringsKey: false, isReset: false, answer: { jobId: 'restoring', userId, result } }
  writeFileSync(join(folder, 'change.json'), JSON.stringify(change))
  const next = await startTestServer({ dataFolder })
  const again = await next.signIn()
  // This process never ran such a job. The answer can only come from `change.json`, which is how a
  // client that waited through the restart learns the outcome.
  expect((await again.ask('/jobs/restoring')).body).toEqual({ result })
  expect(await titles(again)).toEqual(['Here'])
  await next.close()
})
