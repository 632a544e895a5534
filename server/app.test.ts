/*
 * Checks the server from outside, through HTTP requests and listening pages. Setup builds a small
 * client folder, starts one server on it and signs in the administrator. The tests share both, so
 * notes, fonts, settings and preferences that one test stores are still there for the next, and
 * some expected counts rely on that order. Tests that need somebody without rights register an
 * account of their own or use a visitor without a session. The last test starts a separate server
 * process instead, because it has to kill it.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import { serverArguments } from '../scripts/joinServer.mjs'
import { startTestServer, type TestClient, type TestServer } from './tests/testServer'

const clientFolder = mkdtempSync(join(tmpdir(), 'sorna-client-'))
/**
 * The address is relative, so a page opened at `/notebook-share/x` asks for
 * `/notebook-share/assets/…`. That is why assets must be found under any prefix.
 */
const script = (name: string) => `<script type="module" crossorigin src="./assets/${name}"></script>`
/**
 * Two scripts, with the main one second: the build id expected from `/version` is `main-1a2b.js`,
 * so taking the first script of the page would give the wrong id.
 */
const clientPage = `<title>page</title>${script('runtime-0.js')}${script('main-1a2b.js')}`
let server: TestServer
let admin: TestClient

beforeAll(async () => {
  mkdirSync(join(clientFolder, 'assets'))
  writeFileSync(join(clientFolder, 'index.html'), clientPage)
  writeFileSync(join(clientFolder, 'favicon.svg'), '<svg/>')
  writeFileSync(join(clientFolder, 'assets/main-1a2b.js'), 'run()')
  // `main-0f.js` exists only in this folder, not among the current assets, so a request for it can
  // succeed only if the server looks here, too.
  mkdirSync(join(clientFolder, 'before/assets'), { recursive: true })
  writeFileSync(join(clientFolder, 'before/assets/main-0f.js'), 'go on()')
  server = await startTestServer({ clientFolder })
  admin = await server.signIn()
})
// The server closes first, since it serves files from the folder that is then removed.
afterAll(async () => {
  await server.close()
  await rm(clientFolder, { recursive: true })
})

/**
 * Puts the note into the first notebook the writer can list. The status isn't checked: a refused
 * request returns its error body as if it were a note, and the caller fails later.
 */
async function createNote(writer: TestClient, content = ''): Promise<Note> {
  const notebook = (await writer.ask<Notebook[]>('/notebooks')).body[0]
  const body = { id: randomUUID(), notebookId: notebook?.id, title: 'Note', content, contentFormat: 'markdown' }
  return (await writer.ask<Note>('/notes', { method: 'POST', body })).body
}

/**
 * Returns the status instead of throwing, so that tests can expect a refusal. The file goes before
 * `noteId`, so the server receives the content before it learns which note it belongs to.
 */
async function upload(writer: TestClient, noteId: string, content: BlobPart, name: string, type = '') {
  const form = new FormData()
  form.append('file', new File([content], name, { type }))
  form.append('noteId', noteId)
  const answer = await writer.fetch('/api/attachments', { method: 'POST', body: form })
  return { status: answer.status, body: (await answer.json()) as Attachment }
}

it('answers every page address with the page, and assets under any prefix', async () => {
  const get = async (path: string) => {
    const answer = await server.visitor().fetch(path)
    return [answer.status, answer.headers.get('cache-control'), await answer.text()]
  }
  const page = [200, 'no-cache', clientPage]
  // Addresses that could be mistaken for something else: a name with a dot, slashes in a query, an
  // unpaired bracket. The last one ends in a cut-off escape that can't be decoded; `rewriteUrl` in
  // `buildApp` turns it into `/public/%25E0%25A4%25A`, which can, and so it reaches the page.
  const paths = [
    '/',
    '/login?a=//x',
    '/share/x.y',
    '/index.html',
    '/notebook-share/%E4%BC%9A',
    '/x//[',
    '/public/%E0%A4%A',
  ]
  for (const path of paths) {
    expect(await get(path)).toEqual(page)
  }
  expect(await get('/notebook-share/assets/main-1a2b.js')).toEqual([200, expect.stringContaining('immutable'), 'run()'])
  const packed = await server.visitor().fetch('/assets/main-1a2b.js', { headers: { 'Accept-Encoding': 'gzip' } })
  expect([packed.headers.get('content-encoding'), packed.headers.get('content-type')]).toEqual([
    'gzip',
    'text/javascript; charset=utf-8',
  ])
  expect(await get('/share/favicon.svg')).toEqual([200, expect.any(String), '<svg/>'])
  // A page of the build before this one is still open.
  expect((await get('/notebook-share/assets/main-0f.js'))[2]).toBe('go on()')
  // A missing script must not be answered with the page: the browser would get HTML where it
  // expects a module.
  expect((await get('/assets/main-old.js'))[0]).toBe(404)
  expect((await server.visitor().ask('/version')).body).toHaveProperty('frontendBuildId', 'main-1a2b.js')
  // Decoded, this path reads `/../../secret.key`. It has to count as one more page address, not as
  // a path that leaves the client folder.
  expect((await get('/..%2f..%2fsecret.key'))[2]).toBe(clientPage)
  expect(await admin.ask('/nowhere')).toMatchObject({ status: 404, body: { code: 'UNKNOWN_ROUTE' } })
})

it('lets shells on other origins in, with an empty body under a JSON type', async () => {
  // The request has a JSON content type but no body. The parser in `buildApp` passes an empty body
  // on as undefined, where Fastify's default parser would refuse it.
  const answer = await server.visitor().fetch('/api/auth/logout', {
    method: 'POST',
    headers: { Origin: 'null', 'Content-Type': 'application/json' },
  })
  expect(await answer.json()).toEqual({ success: true })
  // The origin is repeated literally, because browsers don't accept `*` for requests with
  // credentials.
  expect(answer.headers.get('access-control-allow-origin')).toBe('null')
  expect(answer.headers.get('access-control-expose-headers')).toContain('Content-Disposition')
  const preflight = await server.visitor().fetch('/api/notes', {
    method: 'OPTIONS',
    headers: { Origin: 'https://localhost', 'Access-Control-Request-Method': 'PUT' },
  })
  // Browsers send a custom header to another origin only if the preflight answer lists it.
  expect(preflight.headers.get('access-control-allow-headers')).toContain('X-Connection-Id')
})

it('packs long answers for those who can unpack them', async () => {
  // Seven bytes in UTF-8, 20,000 times: 140,000 bytes that repeat and therefore pack well.
  const { id, content } = await createNote(admin, '议程 '.repeat(20_000))
  const packed = await admin.fetch(`/api/notes/${id}`, { headers: { 'Accept-Encoding': 'gzip' } })
  expect([packed.headers.get('content-encoding'), (await packed.json()).content]).toEqual(['gzip', content])
  // `identity` is stated because Node's `fetch` otherwise asks for packed answers by itself.
  const plain = await admin.fetch(`/api/notes/${id}`, { headers: { 'Accept-Encoding': 'identity' } })
  expect([plain.headers.get('content-encoding'), (await plain.json()).content]).toEqual([null, content])
})

it('keeps files for those who may read a note that names them', async () => {
  const note = await createNote(admin)
  // No type is sent, so `image/png` must come from the name, whose ending is in capitals. The
  // quotes and Chinese characters must survive the form's header.
  const { body: file } = await upload(admin, note.id, 'fishes', '周会 "图".PNG')
  expect(file).toMatchObject({ filename: '周会 "图".PNG', mimeType: 'image/png', size: 6, category: 'image' })

  const { urls } = (await admin.ask<{ urls: Record<string, string> }>(`/attachments/access/urls?noteId=${note.id}`))
    .body
  expect(urls).toEqual(file.accessUrls)
  const signed = urls[file.id] ?? ''
  // Both ends of a range are included and counting starts at 0, so 1-3 of `fishes` is `ish`, out
  // of 6 bytes. The visitor has no session: the signed address alone is enough.
  const part = await server.visitor().fetch(signed, { headers: { Range: 'bytes=1-3' } })
  expect([part.status, await part.text(), part.headers.get('content-range')]).toEqual([206, 'ish', 'bytes 1-3/6'])
  expect(part.headers.get('content-type')).toBe('image/png')
  expect(part.headers.get('x-content-type-options')).toBe('nosniff')

  const stranger = await server.register('stranger')
  // The stranger's own note names the file of a note they can't read. Naming it must give no
  // access, neither to the file nor to a signed address.
  const theirs = await createNote(stranger, `![](${file.url})`)
  const statusFor = async (visitor: TestClient, path: string) => (await visitor.fetch(path)).status
  expect(await statusFor(admin, file.url)).toBe(200)
  expect(await statusFor(server.visitor(), file.url)).toBe(404)
  expect(await statusFor(stranger, file.url)).toBe(404)
  expect(await statusFor(server.visitor(), signed.replace(file.id, randomUUID()))).toBe(404)
  expect((await stranger.ask(`/attachments/access/urls?noteId=${theirs.id}`)).body).toEqual({ urls: {} })
  expect((await stranger.ask(`/attachments/access/urls?noteId=${note.id}`)).status).toBe(404)
  expect((await upload(stranger, note.id, 'x', 'x.png')).status).toBe(404)

  // Only `Date` is faked, so timers and network traffic go on. The second step adds 25 hours to
  // the already faked time, which makes 48.9 hours in all: the address still works after 23.9
  // hours and has expired by then.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 23.9 * 3_600_000 })
  expect(await statusFor(server.visitor(), signed)).toBe(200)
  vi.setSystemTime(Date.now() + 25 * 3_600_000)
  expect(await statusFor(server.visitor(), signed)).toBe(410)
  vi.useRealTimers()
})

it('never runs an uploaded page as the application', async () => {
  const note = await createNote(admin)
  const policyOf = async (name: string, type: string) => {
    const { body } = await upload(admin, note.id, '<script>steal()</script>', name, type)
    return (await admin.fetch(body.url)).headers.get('content-security-policy')
  }
  // HTML, SVG and XML can all run scripts when opened as a document. `sandbox` keeps these from
  // running and denies the page the application's origin.
  expect(await policyOf('a.html', 'text/html')).toBe('sandbox')
  expect(await policyOf('a.svg', 'image/svg+xml')).toBe('sandbox')
  expect(await policyOf('a.xml', 'application/xml')).toBe('sandbox')
  // Media types ignore case, so the comparison must, too.
  expect(await policyOf('a.xhtml', 'Application/XHTML+XML')).toBe('sandbox')
  // The browser's own reader refuses to work in a sandbox.
  expect(await policyOf('a.pdf', 'application/pdf')).toBeNull()
})

it('takes files far larger than any JSON', async () => {
  const note = await createNote(admin)
  // 48 MiB, above the 32 MiB of `maxBodySize`: uploads must not be held to the limit for JSON
  // bodies. The name below is 33 MiB, just past it.
  const size = 48 * 2 ** 20
  expect((await upload(admin, note.id, new Uint8Array(size), 'film.mp4', 'video/mp4')).body).toMatchObject({ size })
  // A note may be long, a tag's name may not.
  const body = { name: 'x'.repeat(33 * 2 ** 20) }
  expect(await admin.ask('/tags', { method: 'POST', body })).toMatchObject({
    status: 413,
    body: { code: 'TOO_LARGE' },
  })
})

it('takes a file without a name', async () => {
  const { id } = await createNote(admin)
  // The form is written by hand because `FormData` gives each file a name. `head` may carry a
  // further header line, as it does for the nameless part.
  const part = (head: string, content: string) =>
    `--cut\r\nContent-Disposition: form-data; ${head}\r\n\r\n${content}\r\n`
  // Without a name, the type `application/octet-stream` is what marks this part as a file rather
  // than a text field.
  const nameless = part('name="file"\r\nContent-Type: application/octet-stream', 'x')
  const send = async (path: string) => {
    const headers = { 'Content-Type': 'multipart/form-data; boundary=cut' }
    const body = `${part('name="noteId"', id)}${nameless}--cut--\r\n`
    return (await admin.fetch(path, { method: 'POST', headers, body })).json()
  }
  expect(await send('/api/attachments')).toMatchObject({ filename: 'file', size: 1 })
  expect(await send('/api/fonts/upload')).toMatchObject({ uploaded: [], errors: [expect.any(String)] })
})

it('deletes a file only when no other note shows it, nor any history', async () => {
  const home = await createNote(admin)
  const { body: file } = await upload(admin, home.id, 'x', 'x.png')
  const copy = await createNote(admin, `![](${file.url})`)
  // Takes the file from the list of its own note, but the content stays, since the copy still
  // shows it.
  await admin.ask(`/attachments/${file.id}`, { method: 'DELETE' })
  expect((await admin.fetch(file.url)).status).toBe(200)
  expect((await admin.ask(`/attachments/access/urls?noteId=${home.id}`)).body).toEqual({ urls: {} })
  // Now no current text shows the file, but the copy's earlier version does. So the next deletion
  // leaves it, too, until the versions are gone.
  await admin.ask(`/notes/${copy.id}`, { method: 'PUT', body: { content: '', version: copy.version } })
  await admin.ask(`/attachments/${file.id}`, { method: 'DELETE' })
  expect((await admin.fetch(file.url)).status).toBe(200)
  await admin.ask(`/shares/note/${copy.id}/versions`, { method: 'DELETE' })
  await admin.ask(`/attachments/${file.id}`, { method: 'DELETE' })
  expect((await admin.fetch(file.url)).status).toBe(404)
})

it('merges preferences key by key, and lets a migration only fill gaps', async () => {
  const put = (body: object) => admin.ask('/user-preferences', { method: 'PUT', body })
  // Holds only as long as no earlier test has saved preferences for the administrator.
  const none = { hasPreferences: false, revision: 0, userId: expect.any(String) }
  expect((await admin.ask('/user-preferences')).body).toEqual(none)
  await put({ readingDensity: 'compact', _baseRevision: 0, _migration: true })
  await put({ enableNoteTabs: true, folderAutoLockMinutes: 10, unknown: 1, _baseRevision: 0, _migration: false })
  // The density is already set, so `cozy` is ignored, while the missing editor mode is filled in.
  // The old `_baseRevision` of 0 is no reason to refuse, and this third write makes revision 3.
  const { body } = await put({ readingDensity: 'cozy', defaultEditorMode: 'md', _baseRevision: 0, _migration: true })
  expect(body).toEqual({
    hasPreferences: true,
    revision: 3,
    userId: expect.any(String),
    readingDensity: 'compact',
    enableNoteTabs: true,
    defaultEditorMode: 'md',
  })
})

it('takes no preference back that was chosen elsewhere after an edit whose answer was lost', async () => {
  const kim = await server.register('kim')
  const put = async (body: object) => (await kim.ask('/user-preferences', { method: 'PUT', body })).body
  const [base, writer] = [{ lockOnOpen: false }, 'edit-1']
  // `base` holds the value the edit started from, and `writer` identifies the edit. Sent again
  // after somebody else's change, `edit-1` has no effect, though the stored value equals its base
  // again. `edit-2` is new and does apply.
  await put({ lockOnOpen: true, base, writer })
  await put({ lockOnOpen: false })
  expect(await put({ lockOnOpen: true, base, writer })).toMatchObject({ lockOnOpen: false })
  expect(await put({ lockOnOpen: true, base, writer: 'edit-2' })).toMatchObject({ lockOnOpen: true })
  // Back to where it began, though the first half had arrived.
  expect(await put({ lockOnOpen: false, base, writer: 'edit-2' })).toMatchObject({ lockOnOpen: false })
})

it('lets only administrators name the site, and everybody see the name and the fonts', async () => {
  // The title is trimmed, and the boolean comes back as the text `false`.
  const change = { method: 'PUT', body: { site_title: ' Home ', site_icp_beian: '沪ICP备1号', web_ui_enabled: false } }
  const user = await server.register('reader')
  expect((await user.ask('/settings', change)).status).toBe(403)
  await admin.ask('/settings', change)
  expect((await server.visitor().ask('/settings')).body).toMatchObject({
    site_title: 'Home',
    site_icp_beian: '沪ICP备1号',
    web_ui_enabled: 'false',
  })
  const favicon = { method: 'PUT', body: { site_favicon: 'javascript:alert(1)' } }
  expect((await admin.ask('/settings', favicon)).status).toBe(400)

  // One request with a good and a bad file: the good one is stored and the other reported.
  // `not.ttf` has a font's ending but HTML inside.
  const form = new FormData()
  form.append('files', new File(['wOF2…'], 'Song.woff2'))
  form.append('files', new File(['<html>'], 'not.ttf'))
  const answer = await (await admin.fetch('/api/fonts/upload', { method: 'POST', body: form })).json()
  expect(answer).toMatchObject({
    uploaded: [{ name: 'Song', format: 'woff2' }],
    errors: [expect.stringContaining('not.ttf')],
  })
  const fonts = (await server.visitor().ask<{ id: string }[]>('/fonts')).body
  const file = await server.visitor().fetch(`/api/fonts/file/${fonts[0]?.id}`)
  // Exactly one font, which also requires that the nameless upload of an earlier test stored
  // nothing.
  expect([fonts.length, file.status, file.headers.get('content-type')]).toEqual([1, 200, 'font/woff2'])
  expect((await user.ask(`/fonts/${fonts[0]?.id}`, { method: 'DELETE' })).status).toBe(403)
})

it('tells every page of those who may read, and names the page that wrote', async () => {
  const reader = await server.register('outsider')
  const [first, second, outside] = [await admin.listen(), await admin.listen(), await reader.listen()]
  const note = await createNote(admin)
  // `version` is the one the edit is based on, and the saved note gets the next: 1 leads to 2,
  // then 2 to 3.
  const save = (connectionId: string, content: string, version: number) =>
    admin.ask(`/notes/${note.id}`, {
      method: 'PUT',
      body: { content, version },
      headers: { 'X-Connection-Id': connectionId },
    })
  await save(first.connectionId, 'one', 1)
  const expected = { noteId: note.id, version: 2, actorConnectionId: first.connectionId }
  expect(await first.next('note:updated')).toMatchObject(expected)
  expect(await second.next('note:updated')).toMatchObject(expected)
  // A page that claims a stranger's connection would make it miss the change.
  await save(outside.connectionId, 'two', 2)
  expect(await first.next('note:updated')).toMatchObject({ version: 3, actorConnectionId: null })

  // The outsider may not read the note, yet subscribes and reports presence like the others. It
  // must neither appear in the list nor receive anything.
  for (const page of [first, outside]) page.send({ type: 'subscribe', room: `note:${note.id}` })
  outside.send({ type: 'presence', noteId: note.id, editing: true })
  second.send({ type: 'presence', noteId: note.id, editing: true })
  // Messages on different connections have no fixed order, so an earlier presence list may arrive
  // first. Each attempt takes the next one until it shows just the second page.
  await vi.waitFor(async () => {
    const { users } = await first.next('presence')
    expect(users).toEqual([expect.objectContaining({ connectionId: second.connectionId, editing: true })])
  })
  second.send({ type: 'cursor', noteId: note.id, cursor: { at: 3 } })
  expect(await first.next('presence')).toMatchObject({ cursorUpdate: true, cursor: { at: 3 } })
  expect(outside.waiting()).toEqual([])
})

it('keeps every write it has answered when it is killed', async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'sorna-killed-'))
  const port = await freePort()
  const ask = async (path: string, token = '', body?: object) => {
    const answer = await fetch(`http://127.0.0.1:${port}/api${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: body && JSON.stringify(body),
    })
    return answer.json()
  }
  const program = await serverArguments(process.cwd())
  let running: ChildProcess | undefined
  const start = async () => {
    running = spawn(process.execPath, program, {
      env: { ...process.env, SORNA_PORT: String(port), SORNA_HOST: '127.0.0.1', SORNA_DATA: dataFolder },
      stdio: ['ignore', 'ignore', 'inherit'],
    })
    // `fetch` rejects while nothing listens on the port, and `waitFor` then tries again. Any JSON
    // answer ends the wait.
    await vi.waitFor(() => ask('/health'), { timeout: 45_000, interval: 50 })
  }
  // `SIGKILL` can't be caught, so the `onClose` hook that flushes and closes the database doesn't
  // run. The listener is added before the signal, so the exit can't be missed.
  const kill = () =>
    new Promise((resolve) => {
      running?.once('exit', resolve)
      running?.kill('SIGKILL')
    })

  try {
    await start()
    const { token } = await ask('/auth/login', '', { username: 'admin', password: 'tulip586' })
    const [notebook] = await ask('/notebooks', token)
    const answered: string[] = []
    // All 100 requests start at once. The kill comes with the 30th answer and isn't awaited, so it
    // hits the server while others may still be under way.
    const writes = Array.from({ length: 100 }, async () => {
      const id = randomUUID()
      const note = await ask('/notes', token, { id, notebookId: notebook.id, title: id, content: 'x'.repeat(20_000) })
      answered.push(note.id)
      if (answered.length === 30) kill()
    })
    // Requests cut off by the kill reject, which is expected here and must not end the test.
    await Promise.allSettled(writes)
    await start()
    const kept = new Set((await ask('/notes', token)).map(({ id }: Note) => id))
    // Without this, the next check would also pass with no answers at all. More than 30 may arrive
    // before the process is gone.
    expect(answered.length).toBeGreaterThanOrEqual(30)
    // Looks in one direction only: a note that was stored but never answered is no error.
    expect(answered.filter((id) => !kept.has(id))).toEqual([])
  } finally {
    // Waits for the exit, so that the process no longer uses the folder when it is removed.
    await kill()
    await rm(dataFolder, { recursive: true, force: true })
  }
})

/**
 * Port 0 lets the system choose a free one. The probe is closed before the promise resolves, so
 * that the server can take the port.
 */
function freePort(): Promise<number> {
  return new Promise((resolve) => {
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const address = probe.address()
      probe.close(() => resolve(typeof address === 'object' && address ? address.port : 0))
    })
  })
}
