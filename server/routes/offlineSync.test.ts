/*
 * Exercises the offline-sync routes against a running test server, checking that a device's copy
 * of a workspace matches what its reader may see. Server, database handle and both users live for
 * the whole run, while each test gets its own workspace, folder and note. The usual path is to
 * take a plan for its `serverSequence`, change something as ann or directly in the database, then
 * ask which changes came after that sequence. The handle opens the server's own data folder, so
 * tests can insert workspaces and backdate rows without going through a route.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { ListingAnswer } from '@/api/listingRecords'
import type {
  OfflineDeletion,
  OfflineNoteItem,
  OfflineSyncChangePage,
  OfflineSyncPlan,
  OfflineSyncSnapshotPage,
} from '@/api/offlineSync'
import type { Attachment, Note, Notebook, Tag, User } from '@/api/records'
import { createTransaction, openDatabase } from '../data/db'
import { pruneDeletionLog } from '../notes/spaceSync'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import type { Database } from '../types'

let server: TestServer
let db: Database
let ann: TestClient
let ben: TestClient
let annId: string
let benId: string
let team: string
let folder: Notebook
let note: Note
let turn = 0

/**
 * Returns the body alone, without looking at the status, so a refused request only shows up in
 * later expectations. The default `ann` is read at each call, after `beforeAll` has set it.
 */
const post = async <T>(path: string, body: object = {}, by = ann) =>
  (await by.ask<T>(path, { method: 'POST', body })).body

/**
 * Unlike `post`, this hands back the whole answer, so callers take `.body` themselves.
 */
const put = (path: string, body: object, by = ann) => by.ask<Note>(path, { method: 'PUT', body })

beforeAll(async () => {
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  ann = await server.register('ann')
  ben = await server.register('ben')
  annId = (await ann.ask<User>('/me')).body.id
  benId = (await ben.ask<User>('/me')).body.id
})
afterAll(async () => {
  db.close()
  await server.close()
})
beforeEach(async () => {
  turn += 1
  // With a new workspace for each test, notes and deletions of earlier tests can't enter its
  // counts, although the database is shared.
  team = crypto.randomUUID()
  db.prepare("INSERT INTO workspaces (id, name, createdAt) VALUES (?, 'Team', '')").run(team)
  // Names no columns, so the values depend on the table having exactly these four columns in this
  // order.
  const join = db.prepare("INSERT INTO workspace_members VALUES (?, ?, ?, '')")
  join.run(team, annId, 'owner')
  join.run(team, benId, 'editor')
  // The folder has to come before the note, because `write` reads `folder.id`.
  folder = await post('/notebooks', { name: 'Folder', workspaceId: team })
  note = await write('Barrel')
})

/**
 * `fields` is spread last, so a caller can replace any default, including `notebookId`.
 */
const write = (title: string, fields: object = {}) => {
  const text = { title, content: title, contentText: title, contentFormat: 'markdown' }
  return post<Note>('/notes', { ...text, notebookId: folder.id, ...fields })
}

const planFor = async (by: TestClient, after = 0, space = team) =>
  (await by.ask<OfflineSyncPlan>(`/offline-sync/plan?workspaceId=${space}&after=${after}`)).body

const changesFor = async (by: TestClient, after: number, space = team) =>
  (await by.ask<OfflineSyncChangePage>(`/offline-sync/changes?workspaceId=${space}&after=${after}&limit=500`)).body

/**
 * Collects the whole snapshot by passing each `nextCursor` into the next request. The empty cursor
 * asks for the first page, and null ends the loop. With a limit of 2, five notes take at least
 * three requests.
 */
async function snapshotFor(by: TestClient, limit = 80, space = team): Promise<OfflineNoteItem[]> {
  const items: OfflineNoteItem[] = []
  for (let cursor: string | null = ''; cursor !== null; ) {
    const query: string = `workspaceId=${space}&limit=${limit}&cursor=${cursor}&snapshotSequence=1`
    const page: OfflineSyncSnapshotPage = (await by.ask<OfflineSyncSnapshotPage>(`/offline-sync/snapshot?${query}`))
      .body
    items.push(...page.items)
    cursor = page.nextCursor
  }
  return items
}

/**
 * Sends a real multipart form, which is why it uses `fetch` with the full `/api` path instead of
 * `ask`. The `noteId` field goes before the file.
 */
async function upload(noteId = note.id): Promise<Attachment> {
  const form = new FormData()
  form.append('noteId', noteId)
  form.append('file', new File(['picture'], 'barrel.png', { type: 'image/png' }))
  return (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
}

it('sends all notes in pages, with the same content as when opening them', async () => {
  for (const title of ['Two', 'Three', 'Four', 'Five']) await write(title)
  const tag = await post<Tag>('/tags', { name: `t${turn}`, workspaceId: team })
  await post(`/tags/note/${note.id}/tag/${tag.id}`)
  const file = await upload()
  // Five notes with a limit of 2 can't fit in one page, so a lost or repeated note at a page
  // border would show in the titles.
  const items = await snapshotFor(ben, 2)
  expect(items.map((item) => item.note.title).sort()).toEqual(['Barrel', 'Five', 'Four', 'Three', 'Two'])
  // Ben reads each note through the ordinary route too, so the copy is compared with his own view
  // and not with ann's.
  for (const item of items) expect(item.note).toEqual((await ben.ask<Note>(`/notes/${item.note.id}`)).body)
  const { id, filename, mimeType, size } = file
  expect(items.find((item) => item.note.id === note.id)).toMatchObject({
    attachments: [{ id, noteId: note.id, filename, mimeType, size }],
    attachmentDownloadAllowed: true,
  })
  const plan = await planFor(ben)
  expect(plan).toMatchObject({ noteCount: 5, resetRequired: false })
  // Takes the first notebook and the first tag of the plan. Each list has just one here, as the
  // workspace is new.
  expect([plan.notebooks, plan.tags].map(([first]) => first?.id)).toEqual([folder.id, tag.id])
})

/**
 * The changes are functions because this table is built while the module loads, when `note` and
 * `folder` are still unset.
 */
const roads: [string, () => Promise<unknown>][] = [
  ['its text', () => put(`/notes/${note.id}`, { content: 'New', version: note.version })],
  ['a flag', () => put(`/notes/${note.id}`, { isPinned: 1 })],
  ['its order', () => put('/notes/reorder/batch', { items: [{ id: note.id, sortOrder: 7 }] })],
  [
    'a tag, and the tag’s name',
    async () => {
      const tag = await post<Tag>('/tags', { name: 'new', workspaceId: team })
      await post(`/tags/note/${note.id}/tag/${tag.id}`)
      // Read after the tag was attached, so that the single item expected below can only come from
      // the renaming.
      const { serverSequence } = await planFor(ann)
      await put(`/tags/${tag.id}`, { name: 'renamed' })
      expect((await changesFor(ann, serverSequence)).items).toHaveLength(1)
    },
  ],
  ['a file', () => upload()],
  [
    'another folder',
    async () => {
      const { id } = await post<Notebook>('/notebooks', { name: 'Other', workspaceId: team })
      await put(`/notes/${note.id}`, { notebookId: id })
    },
  ],
  [
    'its folder’s place',
    async () => {
      // Only the folder is moved here. The note's own row isn't addressed by the request, yet the
      // note has to be reported because its place in the tree has changed.
      const { id } = await post<Notebook>('/notebooks', { name: 'Other', workspaceId: team })
      await put(`/notebooks/${folder.id}/move`, { parentId: id })
    },
  ],
]

it.each(roads)('reports a note after a change: %s', async (_, change) => {
  // A neighbour in a folder of its own. Expecting exactly one item below thus also proves that a
  // change doesn't report unrelated notes.
  await write('Beside', { notebookId: (await post<Notebook>('/notebooks', { name: 'B', workspaceId: team })).id })
  // Has to follow the setup, otherwise the creation of both notes would be among the changes.
  const { serverSequence } = await planFor(ben)
  await change()
  const { items, nextSequence, hasMore } = await changesFor(ben, serverSequence)
  expect(items).toHaveLength(1)
  expect((items[0] as OfflineNoteItem).note).toEqual((await ben.ask<Note>(`/notes/${note.id}`)).body)
  expect(hasMore).toBe(false)
  // Asking again from `nextSequence` must give nothing, or a device would receive the same change
  // over and over.
  expect((await changesFor(ben, nextSequence)).items).toEqual([])
})

/**
 * Sets a rule for ben on a folder. By default it closes the folder to him; `fields` can override
 * that.
 */
const deny = (node: string, fields: object) =>
  put(`/notebooks/${node}/permission-overrides/${benId}`, { permission: 'none', ...fields })

/** `isTold`: the change reports the removal itself; otherwise the whole space is compared again. */
const departures: { of: string; isTold: boolean; leave: () => Promise<unknown> }[] = [
  { of: 'was trashed', isTold: true, leave: () => put(`/notes/${note.id}`, { isTrashed: 1 }) },
  { of: 'was deleted', isTold: true, leave: () => ann.ask(`/notes/${note.id}`, { method: 'DELETE' }) },
  {
    of: 'lay in a trashed folder',
    isTold: true,
    leave: () => ann.ask(`/notebooks/${folder.id}`, { method: 'DELETE' }),
  },
  {
    of: 'went to another space',
    isTold: true,
    // Changes the row without any route, so the report can't depend on a route having announced
    // the move.
    leave: async () => db.prepare('UPDATE notes SET workspaceId = NULL WHERE id = ?').run(note.id),
  },
  {
    of: 'was moved to where its reader may not look',
    isTold: true,
    leave: async () => {
      const { id } = await post<Notebook>('/notebooks', { name: 'Hidden', workspaceId: team })
      // The target is closed to ben before the move, so the move alone takes the note out of his
      // reach.
      await deny(id, {})
      await put(`/notebooks/${folder.id}/move`, { parentId: id })
    },
  },
  {
    of: 'lay in a folder of a document that was moved there',
    isTold: true,
    leave: async () => {
      const above = await post<Note>('/notes', { title: 'Above', workspaceId: team })
      // Puts the folder below a note, so the note under test sits two levels beneath the node that
      // gets moved. The report has to reach through both levels.
      db.prepare('UPDATE notebooks SET treeParent = ? WHERE id = ?').run(`note:${above.id}`, folder.id)
      const { id } = await post<Notebook>('/notebooks', { name: 'Hidden', workspaceId: team })
      await deny(id, {})
      await put(`/knowledge-tree/nodes/note:${above.id}/move`, { parentId: `notebook:${id}` })
    },
  },
  { of: 'was closed to its reader', isTold: false, leave: () => deny(folder.id, {}) },
  {
    of: 'now lies behind a password',
    isTold: false,
    leave: () => put(`/knowledge-tree/nodes/notebook:${folder.id}/password`, { newPassword: 'secret-password' }),
  },
  {
    of: 'lies in a workspace that does without notes',
    isTold: false,
    leave: async () => db.prepare("INSERT INTO disabled_features VALUES (?, 'notes')").run(team),
  },
]

it.each(departures)('removes a note that $of', async ({ isTold, leave }) => {
  const before = await planFor(ben)
  await leave()
  // Passes the earlier sequence, as a device returning after the change would.
  const after = await planFor(ben, before.serverSequence)
  expect(await snapshotFor(ben)).toEqual([])
  expect(after.noteCount).toBe(0)
  const { items } = await changesFor(ben, before.serverSequence)
  // Also holds for an empty list, which is fine for the cases that aren't told. What it rules out
  // is a note being sent as an update after its reader lost it.
  expect(items.every((item) => item.operation === 'delete')).toBe(true)
  // Other deletions may be listed too, so the note only has to be among them. In the remaining
  // cases the changed fingerprint is the device's sign to compare again.
  if (isTold) expect((items as OfflineDeletion[]).map(({ noteId }) => noteId)).toContain(note.id)
  else expect(after.accessFingerprint).not.toBe(before.accessFingerprint)
})

it('sends no files to users without the right to download', async () => {
  await upload()
  const before = await planFor(ben)
  // Ben keeps the right to read, so the note stays in his snapshot and only the download flag
  // turns false.
  await put(`/notebooks/${folder.id}/permission-overrides/${benId}`, { permission: 'read', allowDownload: false })
  expect((await planFor(ben)).accessFingerprint).not.toBe(before.accessFingerprint)
  expect(await snapshotFor(ben)).toMatchObject([{ attachmentDownloadAllowed: false }])
})

it('forgets old deletions after all devices have received them, and restarts the sync of devices that missed them', async () => {
  const start = (await planFor(ann)).serverSequence
  await ann.ask(`/notes/${note.id}`, { method: 'DELETE' })
  // Makes the deletion eight days old, so that its age no longer keeps it in the log and only the
  // acknowledgements decide.
  db.prepare("UPDATE note_changes SET changedAt = datetime('now', '-8 days') WHERE noteId = ?").run(note.id)
  const { serverSequence } = await planFor(ann)
  // Prunes right after each acknowledgement, so the next expectation shows what that one
  // acknowledgement allowed. Both users send the same `clientId`, so ann's progress must not be
  // taken for ben's.
  const acknowledge = async (by: TestClient, sequence: number) => {
    await post('/offline-sync/ack', { clientId: 'device', scopeKey: `workspace:${team}`, sequence }, by)
    // Like at the next start of the server.
    pruneDeletionLog({ db, transaction: createTransaction(db) })
  }
  // Ben's copy still stands before the deletion while ann's is past it, so the entry must survive.
  // It may go only once ben has confirmed the later sequence as well.
  await acknowledge(ben, start)
  await acknowledge(ann, serverSequence)
  expect((await changesFor(ben, start)).items).toHaveLength(1)
  await acknowledge(ben, serverSequence)
  // The deletion after `start` can no longer be listed, so an empty page alone would mislead the
  // device. The reset flag tells it to start over.
  expect(await changesFor(ann, start)).toMatchObject({ items: [], resetRequired: true })
  expect((await planFor(ann, serverSequence)).resetRequired).toBe(false)
  // A sequence far beyond the server's own can't have come from its present state, so this asks
  // for a reset too.
  expect((await planFor(ann, serverSequence + 1e6)).resetRequired).toBe(true)

  // Without any local copies, deletions needn't be kept.
  db.prepare("INSERT INTO note_changes (space, noteId, changedAt) VALUES ('gone', 'gone', '2020-01-01')").run()
  pruneDeletionLog({ db, transaction: createTransaction(db) })
  expect(db.prepare("SELECT 1 FROM note_changes WHERE space = 'gone'").get()).toBeUndefined()
})

it('also remembers deletions for open windows, so that a week offline causes no complete sync', async () => {
  // The first call leaves `since` empty to get a starting point. Later calls send back the mark
  // and rights they were given.
  const list = async (known = 'since=') =>
    (await ben.ask<ListingAnswer>(`/knowledge-tree/?workspaceId=${team}&client=window&${known}`)).body
  const { mark, rights } = await list()
  await ann.ask(`/notes/${note.id}`, { method: 'DELETE' })
  db.prepare("UPDATE note_changes SET changedAt = datetime('now', '-8 days')").run()
  // No device has acknowledged anything in this workspace, so only the window's earlier listing
  // can keep the deletion from being pruned.
  pruneDeletionLog({ db, transaction: createTransaction(db) })
  const { isWhole, parts } = await list(`since=${mark}&rights=${rights}`)
  expect([isWhole, parts[0]?.gone]).toEqual([false, [`note:${note.id}`]])
})
