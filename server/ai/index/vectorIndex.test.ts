/*
 * Tests semantic search through the HTTP interface, with a real server and a provider that records
 * what it is sent. Before each test, both are started and the admin gets a profile and an
 * embedding model. The tests write notes, ask for a rebuild and poll the status, because indexing
 * goes on in the background. To provoke failures, they set `errorStatus` or `rejectedText` of the
 * provider. What was sent matters as much as what is found, so several tests compare the recorded
 * texts.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { AiProfile, AiReference, AiReliableStatus, Note, Notebook } from '@/api/records'
import { buildApp } from '../../app'
import { openDatabase } from '../../data/db'
import { startTestServer, type TestClient, type TestServer } from '../../tests/testServer'
import { startTestProvider, type TestProvider } from '../testProvider'
import { indexFile } from './store'

let server: TestServer
let provider: TestProvider
let admin: TestClient

const post = (body: object) => ({ method: 'POST', body })
const put = (body: object) => ({ method: 'PUT', body })
/** Makes the notes old enough to be indexed. */
const updatedAt = '2024-01-01 00:00:00'
/**
 * The index is built in another thread, so a status is asked for every 100 ms, for up to 20
 * seconds.
 */
const patient = { timeout: 20_000, interval: 100 }

beforeEach(async () => {
  server = await startTestServer()
  provider = await startTestProvider()
  admin = await server.signIn()
  await enter(admin)
})
afterEach(async () => {
  await server.close()
  await provider.close()
})

/**
 * Both requests are needed: the profile holds the address and the key, but without an embedding
 * model a search finds nothing by meaning.
 */
async function enter(visitor: TestClient): Promise<void> {
  const profile = { name: 'Test', provider: 'custom', apiUrl: provider.url, apiKey: provider.key, model: 'chat-small' }
  await visitor.ask('/user-preferences/ai-profiles', post(profile))
  await visitor.ask('/ai/settings', put({ ai_embedding_model: 'text-embedding-test' }))
}

/**
 * `fields` come last so that a test can replace the defaults, such as the old `updatedAt`.
 */
async function write(title: string, contentText: string, fields: object = {}): Promise<Note> {
  const body = { title, content: contentText, contentText, contentFormat: 'markdown', updatedAt, ...fields }
  return (await admin.ask<Note>('/notes', post(body))).body
}

const statusOf = async (visitor: TestClient, query = '') =>
  (await visitor.ask<AiReliableStatus>(`/user-preferences/ai-reliable/status${query}`)).body

/**
 * The answer is a stream of events. The first `data:` line that starts with a bracket holds the
 * references; if there is none, the result is an empty list.
 */
async function sources(visitor: TestClient, question: string, query = ''): Promise<string[]> {
  const init = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify({ question }) }
  const text = await (await visitor.fetch(`/api/ai/ask${query}`, init)).text()
  return (JSON.parse(/^data: (\[.*)$/m.exec(text)?.[1] ?? '[]') as AiReference[]).map(({ title }) => title)
}

/**
 * All texts of the embedding requests so far. The tests note the length at one point and compare
 * it later.
 */
const textsSent = () =>
  provider.requests.flatMap(({ path, body }) => (path === '/embeddings' ? (body.input ?? []) : []))

it('finds a note by its meaning, updates it after changes, and removes it after deletion', async () => {
  const folder = (await admin.ask<Notebook>('/notebooks', post({ name: 'Private' }))).body
  await write('Garage', 'The automobile needs new tyres.')
  const trip = await write('Summer', 'Our vacation begins in Lisbon.')
  await write('Hidden', 'The physician said to rest.', { notebookId: folder.id })
  // Locked only after its note was written. From here on that note isn't counted, so the total is
  // 2 although three notes exist.
  await admin.ask(`/knowledge-tree/nodes/notebook:${folder.id}/password`, put({ newPassword: 'four-words' }))
  expect((await statusOf(admin)).index).toMatchObject({ vectorAvailable: false, indexedNotes: 0, totalNotes: 2 })
  expect((await statusOf(admin)).index).toMatchObject({ configured: true, stale: true })
  // Without an index, only the full-text search is used and nothing is sent.
  expect(await sources(admin, 'Who bakes bread?')).toEqual([])
  // The word itself is in the note, so this works without vectors.
  expect(await sources(admin, 'Which tyres?')).toEqual(['Garage'])
  await admin.ask('/ai/embeddings/rebuild', post({ clearExisting: true }))
  await expect
    .poll(async () => (await statusOf(admin)).index, patient)
    .toMatchObject({ indexedNotes: 2, totalNotes: 2, stale: false, vectorAvailable: true, vectorDimension: 128 })
  // The note says "vacation", not "holiday", so only its meaning can lead to it.
  expect((await sources(admin, 'Which holiday did we book?'))[0]).toBe('Summer')
  expect(await sources(admin, 'How is my car?')).toEqual(['Garage'])
  // The same question as before the rebuild, but now there are vectors. Some note is always the
  // nearest, so this fails if distance isn't limited.
  expect(await sources(admin, 'Who bakes bread?')).toEqual([])
  // A question about no subject in particular has to bring up both notes.
  expect(await sources(admin, 'Summarize the key points')).toHaveLength(2)
  // The locked note must not reach the provider at any time, so all requests since the start are
  // searched.
  expect(textsSent().join()).not.toContain('physician')

  // Recently changed notes aren't indexed yet.
  const fresh = await write('Attic', 'A ladder leads there.', { updatedAt: undefined })
  expect((await statusOf(admin)).index).toMatchObject({ indexedNotes: 2, totalNotes: 3, stale: true })
  // Not in the index yet, so the full-text search has to find it.
  expect(await sources(admin, 'Where is the ladder?')).toContain('Attic')
  await admin.ask(`/notes/${fresh.id}`, { method: 'DELETE' })

  // Remembers how much was sent before the change, to look only at what follows.
  const sent = textsSent().length
  const changed = {
    contentText: 'The salary arrives on Fridays.',
    content: 'The salary arrives on Fridays.',
    updatedAt,
  }
  await admin.ask(`/notes/${trip.id}`, put({ ...changed, version: trip.version }))
  await admin.ask('/ai/settings', put({}))
  await expect.poll(async () => (await sources(admin, 'What are my wages?'))[0], patient).toBe('Summer')
  // Only the changed note may be sent again. The text about the automobile has its vectors
  // already.
  expect(
    textsSent()
      .slice(sent)
      .filter((text) => text.includes('automobile')),
  ).toEqual([])
  await admin.ask(`/notes/${trip.id}`, { method: 'DELETE' })
  // Asked once, without polling: a deleted note has to disappear from the answers at once.
  expect(await sources(admin, 'What are my wages?')).not.toContain('Summer')
})

it('continues after a restart, waits for its provider, and only skips rejected notes', async () => {
  for (let index = 0; index < 25; index += 1) await write(`Note ${index}`, `The physician writes ${index}.`)
  // Status 429 means too many requests. That is no fault of the notes, so all 25 stay pending and
  // none counts as failed.
  provider.errorStatus = 429
  await admin.ask('/ai/embeddings/rebuild', post({}))
  await expect.poll(async () => (await statusOf(admin)).embedding?.error, patient).toMatch(/over its limit/)
  expect((await statusOf(admin)).index).toMatchObject({ pending: 25, failed: 0, stale: true })
  provider.errorStatus = undefined
  // Matches only the note with index 7, as 17 is written "writes 17". Of the 25 notes, 24 can be
  // indexed and one fails.
  provider.rejectedText = /writes 7/
  await server.app.close()
  // Uses the same data folder and asks for no rebuild: the index file alone makes the new app
  // continue.
  const again = await buildApp({ dataFolder: server.dataFolder })
  const headers = { authorization: `Bearer ${admin.token}` }
  const status = async () =>
    (await again.inject({ url: '/api/user-preferences/ai-reliable/status', headers })).json<AiReliableStatus>().index
  await expect.poll(status, patient).toMatchObject({ indexedNotes: 24, failed: 1, stale: true })
  await again.close()
})

it('reports why a provider rejects notes, and retries them after changes', async () => {
  const note = await write('Garage', 'The automobile needs new tyres.')
  await write('Attic', 'The automobile is not there.')
  // Both notes contain the word, so both fail and nothing stays pending.
  provider.rejectedText = /automobile/
  await admin.ask('/ai/embeddings/rebuild', post({}))
  await expect
    .poll(async () => (await statusOf(admin)).index, patient)
    .toMatchObject({ indexedNotes: 0, failed: 2, pending: 0, stale: true })
  // The message has to contain the status and the provider's own reason.
  expect((await statusOf(admin)).embedding?.error).toMatch(/\(400\): No\./)
  const text = { content: 'It needs new tyres.', contentText: 'It needs new tyres.' }
  // The new text lacks the rejected word, so this note gets indexed while the other one still
  // counts as failed.
  await admin.ask(`/notes/${note.id}`, put({ ...text, updatedAt, version: note.version }))
  await admin.ask('/ai/settings', put({}))
  await expect.poll(async () => (await statusOf(admin)).index, patient).toMatchObject({ indexedNotes: 1, failed: 1 })
})

it('retries as soon as the key was changed', async () => {
  await write('Garage', 'The automobile needs new tyres.')
  provider.errorStatus = 401
  await admin.ask('/ai/embeddings/rebuild', post({}))
  await expect.poll(async () => (await statusOf(admin)).embedding?.error, patient).toMatch(/refused the key/)
  provider.errorStatus = undefined
  const { profiles } = (await admin.ask<{ profiles: AiProfile[] }>('/user-preferences/ai-profiles')).body
  // No rebuild is requested after this, so saving the profile has to be enough to start another
  // attempt.
  await admin.ask(`/user-preferences/ai-profiles/${profiles[0]?.id}`, put({ ...profiles[0], apiKey: provider.key }))
  await expect.poll(async () => (await statusOf(admin)).index.indexedNotes, patient).toBe(1)
})

it('reports an index that cannot be opened, while the settings still work', async () => {
  // The server is already running without an index. The file makes the next status request start
  // the worker, which then can't open it.
  writeFileSync(join(server.dataFolder, indexFile), 'no database at all'.repeat(100))
  expect((await statusOf(admin)).embedding?.error).toMatch(/cannot be opened/)
  expect((await admin.ask('/user-preferences/ai-reliable/config-enabled', put({ enabled: true }))).status).toBe(200)
})

it('shares vectors between members, and sends nothing while AI is disabled', async () => {
  const ben = await server.register('ben')
  await enter(ben)
  const team = (await admin.ask<{ id: string }>('/workspaces', post({ name: 'Team' }))).body
  const query = `?workspaceId=${team.id}`
  const secret = (await admin.ask<Notebook>('/notebooks', post({ name: 'Board', workspaceId: team.id }))).body
  await write('Plan', 'All vehicles are red.', { workspaceId: team.id })
  await write('Wages', 'Every wage doubles.', { workspaceId: team.id, notebookId: secret.id })
  // Makes ben a viewer of the workspace and denies him the notebook, directly in the database.
  const db = openDatabase(server.dataFolder)
  const benId = db.prepare("SELECT id FROM users WHERE username = 'ben'").pluck().get()
  db.prepare("INSERT INTO workspace_members VALUES (?, ?, 'viewer', '')").run(team.id, benId)
  db.prepare(
    "INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'override', 'none', '')",
  ).run(`notebook:${secret.id}`, benId)
  db.close()
  await admin.ask(`/ai/embeddings/rebuild${query}`, post({}))
  await expect.poll(async () => (await statusOf(admin, query)).index.indexedNotes, patient).toBe(2)
  const sent = textsSent().length
  // Ben uses the same provider and model, so his rebuild has to make do with the vectors that the
  // admin's has created.
  expect((await ben.ask(`/ai/embeddings/rebuild${query}`, post({}))).status).toBe(200)
  // The note in the denied notebook counts neither as indexed nor in the total.
  expect((await statusOf(ben, query)).index).toMatchObject({ indexedNotes: 1, totalNotes: 1 })
  expect(textsSent().length).toBe(sent)
  // The note about wages fits better, as the admin's answer shows, but ben must not learn of it.
  expect(await sources(ben, 'How is my salary?', query)).toEqual(['Plan'])
  expect((await sources(admin, 'How is my salary?', query))[0]).toBe('Wages')
  // Counted anew, because questions have been asked since the last count.
  const asked = textsSent().length
  await ben.ask('/user-preferences/ai-reliable/config-enabled', put({ enabled: false }))
  expect((await ben.ask(`/ai/embeddings/rebuild${query}`, post({}))).status).toBe(409)
  await admin.ask('/user-preferences/ai-reliable/config-enabled', put({ enabled: false }))
  await write('Later', 'Not to be sent.', { workspaceId: team.id })
  // That nothing happens can't be polled for, so the test gives the indexer half a second to send
  // something.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(textsSent().length).toBe(asked)
})
