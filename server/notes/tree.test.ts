/*
 * Runs tree operations through the routes of a test server, on branches at or far beyond the depth
 * limit, and checks who may create nodes where. The tests share one server, two users and a second
 * connection to the same database. That connection inserts branches directly, since the routes
 * refuse to build the deepest ones, and reads back what responses don't show. Data stays between
 * tests, so each branch has its own id prefix.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { groupTreeChildren, type KnowledgeTreeNode, listTreeRows } from '@/tree/model'
import { openDatabase } from '../data/db'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'
import { maxDepth } from './tree'

let server: TestServer
let db: Database
let ann: TestClient
let bob: TestClient

beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
  bob = await server.register('bob')
})
afterAll(async () => {
  db.close()
  await server.close()
})

/**
 * The user id is in the middle segment of the token, as base64url-encoded JSON. Rows that are
 * inserted directly need it.
 */
const idOf = (visitor: TestClient) =>
  JSON.parse(Buffer.from(visitor.token.split('.')[1] ?? '', 'base64url').toString()).userId as string

/** Inserts nested folders, with nested notes in the last one. Deeper than the limit, as in old databases. */
function growBranch(name: string, depth: number, notes: number): void {
  const insertFolder = db.prepare(
    `INSERT INTO notebooks (id, userId, name, parentId, treeParent, sortOrder, createdAt, updatedAt)
     VALUES (@id, @userId, @id, @above, 'notebook:' || @above, 0, '2024-05-06 00:00:00', '2024-05-06 00:00:00')`,
  )
  // `notebookId` is the last folder for each of the notes, however deep they are, while
  // `treeParent` leads to the note directly above.
  const insertNote = db.prepare(
    `INSERT INTO notes (id, userId, notebookId, title, treeParent, sortOrder, createdAt, updatedAt)
     VALUES (@id, @userId, @folder, @id, @above, 0, '2024-05-06 00:00:00', '2024-05-06 00:00:00')`,
  )
  const userId = idOf(ann)
  // A single transaction spares a commit for each of thousands of rows. `immediate` takes the
  // write lock at the start.
  db.transaction(() => {
    for (let at = 0; at < depth; at += 1) {
      insertFolder.run({ id: `${name}-${at}`, userId, above: at === 0 ? null : `${name}-${at - 1}` })
    }
    const folder = `${name}-${depth - 1}`
    for (let at = 0; at < notes; at += 1) {
      const above = at === 0 ? `notebook:${folder}` : `note:${name}-note-${at - 1}`
      insertNote.run({ id: `${name}-note-${at}`, userId, folder, above })
    }
  }).immediate()
}

/**
 * With `parentId`, the request goes to the node's `/move` route, otherwise to the node itself, as
 * for DELETE. The key contains a colon and is therefore encoded.
 */
const change = (visitor: TestClient, method: string, node: string, parentId?: string) =>
  visitor.ask(`/knowledge-tree/nodes/${encodeURIComponent(node)}${parentId ? '/move' : ''}`, {
    method,
    body: { parentId },
  })

const tooDeep = { status: 400, body: { code: 'TREE_TOO_DEEP' } }

it('reads, moves, deletes and restores branches that are thousands of levels deep', async () => {
  growBranch('old', 3000, 500)
  // The grant is on the second folder, so Bob's tree has to start at `old-1`, without its
  // unreadable parent `old-0`.
  db.prepare(
    "INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES ('notebook:old-1', ?, 'member', 'manage', '')",
  ).run(idOf(bob))
  // Taken after the inserts, so that they don't count towards the time limit below.
  const started = process.cpuUsage()
  const { nodes } = (await bob.ask<{ nodes: KnowledgeTreeNode[] }>('/knowledge-tree/shared-with-me')).body
  expect(new Set(nodes.map(({ sharedRootId }) => sharedRootId))).toEqual(new Set(['notebook:old-1']))
  const roots = nodes.filter(({ parentId }) => !parentId)
  const rows = listTreeRows(roots, groupTreeChildren(nodes), () => true)
  // With `old-1` at level 0, `old-2999` is at 2998, the first note at 2999 and the last one at
  // 2999 + 499 = 3498.
  expect(rows.at(-1)).toMatchObject({ level: 3498, node: { id: 'note:old-note-499' } })
  expect((await bob.ask<Note>('/notes/old-note-499')).body).toMatchObject({ notebookId: 'old-2999' })

  const body = { title: 'New', nodeType: 'folder', parentId: 'notebook:old-2999' }
  expect(await bob.ask('/knowledge-tree/nodes', { method: 'POST', body })).toMatchObject(tooDeep)
  // The branch stays too deep for new nodes, but may move upwards: the path of `old-2` has 3
  // nodes, that of `old-2990` has 2991.
  expect(await change(bob, 'PUT', 'notebook:old-2990', 'notebook:old-2')).toMatchObject({ status: 200 })
  expect((await change(ann, 'DELETE', 'notebook:old-0')).body.trashedNoteIds).toHaveLength(500)
  const restored = await ann.ask('/notes/old-note-7', { method: 'PUT', body: { isTrashed: 0 } })
  expect(restored.body).toMatchObject({ notebookId: 'old-2999' })
  const path = db.prepare('SELECT COUNT(*) FROM notebooks WHERE isDeleted = 0 AND id LIKE ?').pluck()
  // Restoring one note also restores the folders on its path, but no others. Since the move, these
  // are `old-0` to `old-2` and `old-2990` to `old-2999`: 3 + 10.
  expect(path.get('old-%')).toBe(13)
  // `cpuUsage` returns microseconds, so the limit is 10 seconds of user CPU time. Unlike elapsed
  // time, it doesn't include waiting.
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(10_000)
})

it('enforces the maximum depth for moved and imported nodes', async () => {
  growBranch('new', maxDepth, 1)
  growBranch('short', 3, 1)
  // The last folder has depth 499, and the note in it has depth 500, the deepest that is allowed.
  const [last, note] = [`notebook:new-${maxDepth - 1}`, 'note:new-note-0']
  // `short-2` itself would fit at depth 500, but it brings its note, which would be at 501.
  expect(await change(ann, 'PUT', 'notebook:short-2', last)).toMatchObject(tooDeep)
  expect(await change(ann, 'PUT', 'note:short-note-0', last)).toMatchObject({ status: 200 })
  // The note is now at depth 500, next to `new-note-0`. Below that one, it would be at 501.
  expect(await change(ann, 'PUT', 'note:short-note-0', note)).toMatchObject(tooDeep)
  // Imports join deeper folders into one name.
  const folders = Array.from({ length: maxDepth + 2 }, (_, at) => `F${at}`)
  const notes = [{ title: 'From far below', content: 'Text', contentFormat: 'markdown', notebookPath: folders }]
  const { body } = await ann.ask<{ notes: { id: string }[] }>('/export/import', { method: 'POST', body: { notes } })
  const name = db
    .prepare('SELECT name FROM notebooks JOIN notes ON notebookId = notebooks.id WHERE notes.id = ?')
    .pluck()
  // `F0` to `F498` take depths 0 to 498. The remaining three names share the folder at 499, which
  // leaves depth 500 for the note.
  expect(name.get(body.notes[0]?.id)).toBe('F499 / F500 / F501')
})

it('creates a note below another note, only where the user may write', async () => {
  const create = (visitor: TestClient, body: object) => visitor.ask<Note>('/notes', { method: 'POST', body })
  const { body: folder } = await ann.ask<{ id: string }>('/notebooks', { method: 'POST', body: { name: 'Plants' } })
  const { body: above } = await create(ann, { title: 'Trees', notebookId: folder.id })
  const place = { parentId: `note:${above.id}`, notebookId: folder.id }
  const { body: below } = await create(ann, { title: 'Pears', ...place })
  expect(below).toMatchObject({ title: 'Pears', notebookId: folder.id })
  const { nodes } = (await ann.ask<{ nodes: KnowledgeTreeNode[] }>('/knowledge-tree/')).body
  expect(nodes.find(({ resourceId }) => resourceId === below.id)).toMatchObject({ parentId: place.parentId })
  // Bob has no rights on Ann's note, and gets the same status as for a parent in the recycle bin.
  expect(await create(bob, { title: 'Figs', ...place })).toMatchObject({ status: 404 })
  await change(ann, 'DELETE', place.parentId)
  expect(await create(ann, { title: 'Figs', ...place })).toMatchObject({ status: 404 })
})

it('creates a folder with the id that the client has chosen, unless it is taken', async () => {
  const id = randomUUID()
  async function create(visitor: TestClient, title: string): Promise<KnowledgeTreeNode> {
    const body = { id, title, nodeType: 'folder', parentId: null }
    return (await visitor.ask<KnowledgeTreeNode>('/knowledge-tree/nodes', { method: 'POST', body })).body
  }
  expect(await create(ann, 'Mine')).toMatchObject({ id: `notebook:${id}`, title: 'Mine' })
  // Ann's folder has the id already, though in another space. Bob's request still succeeds, under
  // a different id.
  const other = await create(bob, 'His')
  expect(other.title).toBe('His')
  expect(other.id).not.toBe(`notebook:${id}`)
})
