/*
 * Starts one server for all tests and sends it POST requests with an `X-Request-Key`, mostly as
 * Ann. Whether a handler ran again shows in the ids of the answers: the same id means that the
 * stored response came back, another id means that the work was done anew. The tests share Ann's
 * account and its data, and the first one expects an exact list of her folders, so it has to stay
 * ahead of those that create more. Between two equal requests, the tests delete, rename or change
 * what the first one made.
 */
import { randomUUID } from 'node:crypto'
import { rename } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import { openDatabase } from '../data/db'
import { formWith, textFile } from '../tests/posts/post'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

const folders = async () => (await ann.ask<Notebook[]>('/notebooks')).body.map(({ name }) => name)

/**
 * The key must match `validKey`, 20 to 100 letters, digits, underscores or hyphens; a UUID has 36.
 * With a shorter key, each request would simply run.
 */
const add = (name: string, key: string, user = ann) =>
  user.ask<Notebook>('/notebooks', { method: 'POST', body: { name }, headers: { 'X-Request-Key': key } })

it('runs a request once per key, and repeats the first response', async () => {
  const key = randomUUID()
  // Sent together, so the later ones find the first in `running`, wait for it to end and then read
  // its stored response. The fourth request, below, comes when nothing is running any more.
  const answers = await Promise.all([add('Garden', key), add('Garden', key), add('Garden', key)])
  const later = await add('Garden', key)
  expect(new Set([...answers, later].map(({ body }) => body.id)).size).toBe(1)
  // A stored response is sent as a string, for which Fastify would choose plain text if `runOnce`
  // didn't set the type.
  expect(later.headers.get('content-type')).toContain('json')
  // Another body, another key, another user.
  await add('Pond', key)
  await add('Garden', randomUUID())
  const ben = await server.register('ben')
  expect((await add('Garden', key, ben)).body.id).not.toBe(later.body.id)
  // Two folders named Garden, one for each of Ann's keys. Ben's is missing here, since the sender
  // is part of the hash.
  expect((await folders()).toSorted()).toEqual(['Garden', 'Garden', 'My notes', 'Pond'])
})

it('runs again after an error, or if the created resource was deleted', async () => {
  const key = randomUUID()
  expect((await add('', key)).status).toBe(400)
  const { body: first } = await add('Letters', key)
  // The URL has just one id, so `dropUntrueResponses` doesn't search for responses by it.
  // `findStored` has to notice that the folder is gone.
  await ann.ask(`/notebooks/${first.id}`, { method: 'DELETE' })
  expect((await add('Letters', key)).body.id).not.toBe(first.id)
})

it('runs again if the created resource was renamed, or deleted in a batch', async () => {
  // One key serves three different requests here, because the URL and the body are hashed with it.
  const headers = { 'X-Request-Key': randomUUID() }
  const make = async <T>(path: string, body: object) => (await ann.ask<T>(path, { method: 'POST', body, headers })).body
  const label = () => make<{ label: { id: string } }>('/user-preferences/task-metadata/labels', { name: 'red' })
  const { id } = (await label()).label
  expect((await label()).label.id).toBe(id)
  // Ann's own PUT has the label's id in its URL, and the label is all that the response created,
  // so `deleteChanged` drops it.
  await ann.ask(`/user-preferences/task-metadata/labels/${id}`, { method: 'PUT', body: { name: 'blue' } })
  expect((await label()).label.id).not.toBe(id)
  const template = await make<{ id: string }>('/task-templates', { name: 'Party', items: [{ title: 'Cake' }] })
  const apply = () => make<{ tasks: { id: string }[] }>(`/task-templates/${template.id}/apply`, {})
  const { tasks } = await apply()
  expect(await apply()).toMatchObject({ tasks })
  // These ids are in the body, not in the URL where changes are looked up. The next request must
  // find out by itself that none of the tasks is left.
  await ann.ask('/tasks/batch', { method: 'POST', body: { ids: tasks.map((task) => task.id), action: 'delete' } })
  expect((await apply()).tasks).not.toEqual(tasks)
})

it('runs again after the same user has changed the created resource, but not after changes by others', async () => {
  const { id: workspaceId } = (await ann.ask<{ id: string }>('/workspaces', { method: 'POST', body: { name: 'Team' } }))
    .body
  const invited = { method: 'POST', body: { role: 'editor' } }
  const { code } = (await ann.ask<{ code: string }>(`/workspaces/${workspaceId}/invites`, invited)).body
  const dan = await server.register('dan')
  await dan.ask('/workspaces/join', { method: 'POST', body: { code } })
  const headers = { 'X-Request-Key': randomUUID() }
  const body = { title: 'Water the beds', workspaceId }
  const add = async () => (await ann.ask<{ id: string }>('/tasks', { method: 'POST', body, headers })).body.id
  // Reads `first`, which is declared below, so it must not be called before that line has run.
  const change = (user: TestClient, fields: object) => user.ask(`/tasks/${first}`, { method: 'PUT', body: fields })
  const first = await add()
  // Dan's change leaves the response alone, since `deleteChanged` only looks at those of the user
  // who sent the PUT. Ann may not have seen her task yet.
  expect((await change(dan, { description: 'Twice a week' })).status).toBe(200)
  expect(await add()).toBe(first)
  expect((await change(ann, { isCompleted: 1 })).status).toBe(200)
  expect(await add()).not.toBe(first)
})

it('keeps a response when unrelated resources, or only some of the created ones, change', async () => {
  const headers = { 'X-Request-Key': randomUUID() }
  const { body: spare } = await ann.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Spare' } })
  // Two notes, because the rules differ from those for a single resource: a PUT drops only
  // responses with exactly one, and one unchanged note is enough to keep the response.
  const body = { notes: ['Beds', 'Trees'].map((title) => ({ title, content: 'Roses' })) }
  const importNotes = async () =>
    (await ann.ask<{ notes: { id: string }[] }>('/export/import', { method: 'POST', body, headers })).body.notes
  const notes = await importNotes()
  await ann.ask(`/notes/${notes[0]?.id}`, { method: 'PUT', body: { content: 'Tulips', version: 1 } })
  // Deleting a folder drops Ann's responses without created ids, but this one has two.
  await ann.ask(`/notebooks/${spare.id}`, { method: 'DELETE' })
  // Now the first note has other content and the second is gone. The first still counts as
  // unchanged, and a new import would duplicate it.
  await ann.ask(`/notes/${notes[1]?.id}`, { method: 'DELETE' })
  expect(await importNotes()).toEqual(notes)
})

it('imports a file again if its note was deleted after the import', async () => {
  const headers = { 'X-Request-Key': randomUUID() }
  async function importFile(): Promise<string> {
    const answer = await ann.fetch('/api/ai/import-to-knowledge', {
      method: 'POST',
      body: formWith(textFile()),
      headers,
    })
    const { job } = (await answer.json()) as { job: { id: string } }
    // Polls until the answer has no job any more, for 30 seconds at most. For a repeated request,
    // the job has ended already and this passes at once. The test's own limit of 60 seconds leaves
    // room for the waiting.
    await vi.waitFor(async () => expect((await ann.ask(`/jobs/${job.id}`)).body.job).toBeUndefined(), 30_000)
    return job.id
  }
  const imported = async () => (await ann.ask<Note[]>('/notes')).body.filter(({ title }) => title === 'words')
  const first = await importFile()
  expect(await importFile()).toBe(first)
  // The second call returned the same job, so there must be one note, not two.
  const [note, ...others] = await imported()
  expect(others).toEqual([])
  await ann.ask(`/notes/${note?.id}`, { method: 'DELETE' })
  // The response about the job was stored, but its note is gone, so this must start another import
  // rather than return the old job.
  await importFile()
  expect(await imported()).toHaveLength(1)
}, 60_000)

it('stores an upload once, and doesn’t wait for an earlier one that was cut off', async () => {
  const key = randomUUID()
  const headers = { 'X-Request-Key': key }
  const [, port = ''] = /:(\d+)$/.exec(server.url) ?? []
  const socket = connect(Number(port), '127.0.0.1')
  // A raw socket, because the request has to stop midway: it announces 100000 bytes and sends far
  // fewer, so the server keeps waiting for the rest.
  socket.write(
    `POST /api/attachments HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer ${ann.token}\r\nX-Request-Key: ${key}\r\n` +
      'Content-Type: multipart/form-data; boundary=b\r\nContent-Length: 100000\r\n\r\n--b\r\n' +
      'Content-Disposition: form-data; name="file"; filename="a.txt"\r\n\r\nhalf of it',
  )
  // Gives the server time to receive the first half and start the handler before the connection
  // breaks.
  await new Promise((resolve) => setTimeout(resolve, 100))
  socket.destroy()
  async function upload(): Promise<Attachment> {
    const body = new FormData()
    body.append('file', new File(['all of it'], 'a.txt'))
    return (await (await ann.fetch('/api/attachments', { method: 'POST', body, headers })).json()) as Attachment
  }
  // The broken request may still be in `running`, but its `raw.complete` is false, so the loop in
  // `runOnce` doesn't wait for it.
  const first = await upload()
  expect((await upload()).id).toBe(first.id)
})

it('encrypts stored responses, which may contain a new token', async () => {
  const body = { name: 'Reader', scopes: ['notes:read'], expiresInDays: 30 }
  const headers = { 'X-Request-Key': randomUUID() }
  const answer = await ann.ask<{ token: string }>('/tokens', { method: 'POST', body, headers })
  const again = await ann.ask<{ token: string }>('/tokens', { method: 'POST', body, headers })
  // The same token twice: the response was decrypted correctly, and no second token was created.
  expect(again.body).toEqual(answer.body)
  const db = openDatabase(server.dataFolder)
  const kept = db.prepare('SELECT answer, mark FROM kept_answers').all()
  db.close()
  expect(JSON.stringify(kept)).not.toContain(answer.body.token)
  // The key must not be in the table either, since `sealKey` is derived from it. Whoever had both
  // could decrypt the answer.
  expect(JSON.stringify(kept)).not.toContain(headers['X-Request-Key'])
})

it('succeeds even if the response can’t be stored', async () => {
  // Without this folder, storing a large response fails. Short ones never get there, hence the
  // content of 60,000 characters.
  const folder = join(server.dataFolder, 'work', 'answers')
  await rename(folder, `${folder}-gone`)
  // Hides the error that `tryToStore` is expected to log.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const body = { title: 'Long', content: 'Words '.repeat(10_000), contentFormat: 'markdown' }
  const headers = { 'X-Request-Key': randomUUID() }
  expect((await ann.ask('/notes', { method: 'POST', body, headers })).status).toBe(200)
  await rename(`${folder}-gone`, folder)
})
