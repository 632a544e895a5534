/*
 * Exercises the token routes over HTTP against one server that the whole file shares. One
 * registered user creates tokens with `create`, and each token then acts as a separate client
 * whose status codes show what it may reach. Tokens and notebooks outlive the test that made them,
 * so later tests take the first entry of `list()`, which is the newest token. The job test also
 * calls the job functions directly, because it needs two tokens of one user.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import type { PersonalAccessToken, TokenNotebookOption, TokenUsageReport } from '@/api/routes/accounts'
import { createLongWork } from '../scheduling/longWork'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let user: TestClient
beforeAll(async () => {
  server = await startTestServer()
  user = await server.register('keeper')
})
afterAll(() => server.close())

const form = {
  name: ' Reader ',
  scopes: ['notes:read', 'notebooks:read'],
  expiresInDays: 30,
  resourceMode: 'restricted',
  notebookResources: [] as object[],
}

/**
 * Returns the body without looking at the status, so a refused request shows up only in a later
 * expectation.
 */
const post = async <T>(path: string, body: object) => (await user.ask<T>(path, { method: 'POST', body })).body
/**
 * Fields in `more` replace those of `form` as a whole; arrays aren't merged.
 */
const create = (more: object = {}) => post<{ name: string; token: string }>('/tokens', { ...form, ...more })
const list = async () => (await user.ask<{ tokens: PersonalAccessToken[] }>('/tokens')).body.tokens

it('can only read its notebook, records its use, and stops working when revoked', async () => {
  const open = await post<Notebook>('/notebooks', { name: 'Open' })
  const other = await post<Notebook>('/notebooks', { name: 'Other' })
  const inside = await post<Note>('/notes', { title: 'Inside', notebookId: open.id })
  const outside = await post<Note>('/notes', { title: 'Outside', notebookId: other.id })
  const entry = { notebookId: open.id, permission: 'read', includeDescendants: false }
  const { name, token } = await create({ notebookResources: [entry] })
  expect(name).toBe('Reader')

  const program = server.visitor(token)
  expect((await program.ask(`/notes/${inside.id}`)).status).toBe(200)
  // A note outside the limits is answered like a missing one, so the token can't learn that it
  // exists. The write below gets 403 instead, since the note is visible but the token has no scope
  // for writing.
  expect((await program.ask(`/notes/${outside.id}`)).status).toBe(404)
  expect((await program.ask<NoteListItem[]>('/notes')).body.map(({ id }) => id)).toEqual([inside.id])
  expect((await program.ask(`/notes/${inside.id}`, { method: 'PUT', body: { title: 'x' } })).status).toBe(403)
  for (const path of ['/tokens', '/tokens/usage', '/users/search']) expect((await program.ask(path)).status).toBe(403)

  const { body: usage } = await user.ask<TokenUsageReport>('/tokens/usage?days=30')
  // This is the user's only token so far and it is new, so it accounts for the whole total and the
  // previous 30 days are empty.
  expect(usage).toMatchObject({ days: 30, prevTotal: 0, byToken: [{ name: 'Reader', count: usage.total }] })
  // Leaves open how many of the refused calls are counted.
  expect(usage.total).toBeGreaterThan(2)
  expect(usage.series).toHaveLength(30)
  expect(usage.series.at(-1)?.count).toBe(usage.total)

  const [stored] = await list()
  expect(stored).toMatchObject({ notebookResources: [{ ...entry, notebookName: 'Open' }], revokedAt: null })
  expect(stored?.lastUsedAt).toBeTruthy()
  // The token text is given out once, when the token is created.
  expect(JSON.stringify(stored)).not.toContain(token)
  await user.ask(`/tokens/${stored?.id}`, { method: 'DELETE' })
  expect((await program.ask(`/notes/${inside.id}`)).status).toBe(401)
  expect((await list())[0]?.revokedAt).toBeTruthy()
})

it('can read the status of its own jobs only', async () => {
  const { start, getStatus } = createLongWork(server.dataFolder)
  // Both principals have the same user id and differ only in the token id, so the user alone can't
  // decide who may read the job.
  const program = (id: string) => ({ id: 'keeper', token: { id, scopes: [], notebooks: null } })
  const { job } = start(program('first'), async () => 'done')
  const read = async (who: Parameters<typeof getStatus>[0]) => {
    const found = getStatus(who, job.id)
    // Gives `false` until the job has a result, which keeps the poll below going. The result is
    // JSON text, hence the quotes within '"done"'.
    return 'result' in found && found.result.read()
  }
  await expect.poll(() => read(program('first'))).toBe('"done"')
  // Without a token, the user can read what a token of theirs has started.
  expect(await read({ id: 'keeper' })).toBe('"done"')
  expect(() => getStatus(program('second'), job.id)).toThrow()
  const importer = server.visitor(
    (await create({ scopes: ['export:import'], resourceMode: 'unrestricted', notebookResources: [] })).token,
  )
  // 404 rather than 403 shows that this scope lets the token reach the job route.
  expect((await importer.ask('/jobs/none')).status).toBe(404)
})

it('can not create a folder outside of its limits', async () => {
  const { id: notebookId } = await post<Notebook>('/notebooks', { name: 'Alone' })
  const entry = { notebookId, permission: 'write', includeDescendants: false }
  const { token } = await create({ scopes: ['notebooks:write'], notebookResources: [entry] })
  // The entry allows writing to the folder itself but leaves out its subfolders, so the new child
  // would lie beyond the token's reach.
  const body = { name: 'Within', parentId: notebookId }
  expect((await server.visitor(token).ask('/notebooks', { method: 'POST', body })).status).toBe(403)
  expect((await user.ask<Notebook[]>('/notebooks')).body.map(({ name }) => name)).not.toContain('Within')
})

it('offers the folders that the user can open, except locked ones', async () => {
  const top = await post<Notebook>('/notebooks', { name: 'Top' })
  const below = await post<Notebook>('/notebooks', { name: 'Below', parentId: top.id })
  const options = async () =>
    (await user.ask<{ notebooks: TokenNotebookOption[] }>('/tokens/notebook-options')).body.notebooks
  expect(await options()).toContainEqual({ id: below.id, name: 'Top / Below', canWrite: true })
  await create({ notebookResources: [{ notebookId: below.id, permission: 'write', includeDescendants: true }] })

  const newPassword = 'closed now'
  await user.ask(`/knowledge-tree/nodes/notebook:${top.id}/password`, { method: 'PUT', body: { newPassword } })
  expect((await options()).map(({ id }) => id)).not.toContain(below.id)

  // The entry is kept and works again when the folder is unlocked.
  const [{ id = '', resourceMode, notebookResources } = {}] = await list()
  // The folder is locked and so not among the options now; its entry can survive only because
  // stored entries are considered too.
  await user.ask(`/tokens/${id}/resources`, { method: 'PATCH', body: { resourceMode, notebookResources } })
  expect((await list())[0]?.notebookResources).toEqual(notebookResources)
  // Without this, two empty lists would also pass the comparison above.
  expect(notebookResources).toHaveLength(1)
})

it('protects tokens and folders of other users, and rejects tokens without any rights', async () => {
  const { body: theirs } = await (await server.register('other')).ask<Notebook[]>('/notebooks')
  // The request succeeds, but the foreign folder is skipped, which leaves a restricted token
  // without folders.
  await create({ notebookResources: [{ notebookId: theirs[0]?.id, permission: 'write' }] })
  const [token] = await list()
  expect(token?.notebookResources).toEqual([])
  const stranger = await server.register('stranger')
  expect((await stranger.ask(`/tokens/${token?.id}`, { method: 'DELETE' })).status).toBe(404)
  // Each case spoils one field of a valid form, so that field alone explains the 400.
  for (const fault of [
    { name: ' ' },
    { scopes: [] },
    { scopes: ['all'] },
    { expiresInDays: 0 },
    { resourceMode: '' },
  ]) {
    expect((await user.ask('/tokens', { method: 'POST', body: { ...form, ...fault } })).status).toBe(400)
  }
})
