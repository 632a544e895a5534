/*
 * Tests package export and import end to end: a real test server is started, and nearly everything
 * goes through its HTTP routes as a signed-in user would do it. The setup builds a small source in
 * Ann's personal space, which the tests export and mostly import into her workspace Team. The
 * database is opened directly where a test needs many folders, a tree deeper than the limit or the
 * state after a crash. Server, source notes and Team are shared and the tests build on each
 * other's leftovers, so they must run in the order written. A test that adds or removes notes at
 * the source changes the counts that later tests expect.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Attachment, BackgroundJob, Note, Notebook, NoteListItem, Tag } from '@/api/records'
import type { ImportBatch, PackageImportPreview } from '@/api/routes/packageImports'
import { replaceIds } from '@/lib/replaceIds'
import type { KnowledgeTreeNode } from '@/tree/model'
import { openDatabase } from '../../data/db'
import { insertNotebook } from '../../notes/folders'
import { startTestServer, type TestClient, type TestServer } from '../../tests/testServer'

let server: TestServer
let ann: TestClient
let trip: Notebook
let first: Note
let second: Note
let photo: Attachment
let teamId: string
/**
 * Number of folders in Team after the first test has undone its import. The merge test compares
 * against it, so it can't run without the first one.
 */
let folders = 0

/**
 * The default visitor is looked up at each call, not when this is defined. So it is the Ann of the
 * setup, and later the one who signs in again after the restart.
 */
const make = async <T>(path: string, body: object, visitor = ann) =>
  (await visitor.ask<T>(path, { method: 'POST', body })).body
/**
 * Fetches the version first, because the update carries the version it is based on. The note
 * passed in may be outdated; only its id is used. Returns the note as stored.
 */
const save = async (note: Pick<Note, 'id'>, text: string) => {
  const { version } = (await ann.ask<Note>(`/notes/${note.id}`)).body
  const body = { content: text, contentText: text, version }
  return (await ann.ask<Note>(`/notes/${note.id}`, { method: 'PUT', body })).body
}

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  teamId = (await make<{ id: string }>('/workspaces', { name: 'Team' })).id
  trip = await make<Notebook>('/notebooks', { name: 'Trip' })
  // Second is made before First gets its text, which links to Second by id. With the photo, the
  // link, the tag and the note below a note, the source has each kind of reference that an import
  // must point to new ids.
  second = await make<Note>('/notes', { notebookId: trip.id, title: 'Second', contentFormat: 'markdown' })
  first = await make<Note>('/notes', { notebookId: trip.id, title: 'First', contentFormat: 'markdown' })
  const form = new FormData()
  form.append('noteId', first.id)
  form.append('file', new File(['waves'], 'photo.txt'))
  photo = (await (await ann.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  first = await save(first, `![](${photo.url}) [[note:${second.id}]]`)
  const tag = await make<Tag>('/tags', { name: 'sea' })
  await make(`/tags/note/${first.id}/tag/${tag.id}`, {})
  // A note below a note.
  await ann.ask(`/knowledge-tree/nodes/note:${second.id}/move`, {
    method: 'PUT',
    body: { parentId: `note:${first.id}`, sortOrder: 0 },
  })
})
afterAll(() => server.close())

/**
 * Without a workspace in the query, this exports Ann's personal space as it is now, including what
 * earlier tests changed there.
 */
const exported = async (): Promise<Blob> => (await ann.fetch('/api/settings/import-batches/package')).blob()

/**
 * Uploads a package and waits for the background job that handles it. The query is spread after
 * the default, so a workspaceId in it replaces Team. A failed job becomes a thrown error with the
 * job's message, which is why refusals are tested with rejects.toThrow. The loop has no limit of
 * its own; a job that never ends runs into the timeout of the test.
 */
async function send(file: Blob, query: Record<string, string>): Promise<PackageImportPreview> {
  const form = new FormData()
  form.append('file', file, 'space.sorna.zip')
  const path = `/api/settings/import-batches/package?${new URLSearchParams({ workspaceId: teamId, ...query })}`
  const answer = (await (await ann.fetch(path, { method: 'POST', body: form })).json()) as { job: BackgroundJob }
  for (;;) {
    const { body } = await ann.ask<{ result?: PackageImportPreview; failed?: { error: string } }>(
      `/jobs/${answer.job.id}`,
    )
    if (body.result) return body.result
    if (body.failed) throw new Error(body.failed.error)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
}

const notesOf = async () => (await ann.ask<NoteListItem[]>(`/notes?workspaceId=${teamId}`)).body
const foldersOf = async () => (await ann.ask<Notebook[]>(`/notebooks?workspaceId=${teamId}`)).body
/**
 * Looks in Team only. If several notes have the title, the first one listed is taken, so use it
 * while the title is unique or the copies are interchangeable.
 */
const find = async (title: string) => {
  const listed = (await notesOf()).find((note) => note.title === title)
  return (await ann.ask<Note>(`/notes/${listed?.id}`)).body
}

/**
 * Returns the whole answer without checking its status, since some tests expect a refusal.
 */
const undo = (id: string | number | undefined) =>
  ann.ask<ImportBatch & { conflicts?: string[] }>(`/settings/import-batches/${id}/undo`, { method: 'POST' })

/**
 * Counts stored files by the length of their relative path. A bare UUID has 36 characters, so
 * short folder names such as "incoming" aren't counted.
 */
const files = async () =>
  (await readdir(join(server.dataFolder, 'files'), { recursive: true })).filter((name) => name.length > 36).length

it('imports everything with new ids, and undoes the import completely', async () => {
  const file = await exported()
  const before = await files()
  // A dry run returns the same kind of preview with counts, but must write nothing; the empty list
  // of notes below proves that.
  const plan = await send(file, { dryRun: '1' })
  expect(plan).toMatchObject({ success: true, errors: [], counts: { notebooks: 2, notes: 2, attachments: 1 } })
  expect(await notesOf()).toEqual([])

  const done = await send(file, {})
  const copy = await find('First')
  const below = await find('Second')
  expect(copy.tags).toMatchObject([{ name: 'sea' }])
  expect(copy.content).toMatch(/^!\[\]\(\/api\/attachments\/[\w-]+\)/)
  // The link must lead to the new copy of Second. If ids were copied unchanged, it would still
  // lead to the note in Ann's personal space.
  expect(copy.content).toContain(`[[note:${below.id}]]`)
  expect(replaceIds(copy.content, new Map([[below.id, second.id]]))).not.toContain(photo.id)
  const address = /\/api\/attachments\/[\w-]+/.exec(copy.content)?.[0] ?? ''
  // Reads the attachment through the address in the copied text, so the new id, the link and the
  // stored bytes are tested together.
  expect(await (await ann.fetch(address)).text()).toBe('waves')
  const { body } = await ann.ask<{ nodes: KnowledgeTreeNode[] }>(`/knowledge-tree/?workspaceId=${teamId}`)
  expect(body.nodes.find(({ id }) => id === `note:${below.id}`)?.parentId).toBe(`note:${copy.id}`)
  // Polled, because the search index may be updated a little later than the import finishes.
  await expect
    .poll(async () => JSON.stringify((await ann.ask(`/search?q=Second&workspaceId=${teamId}`)).body))
    .toContain(below.id)

  // Undoing must also remove what isn't visible in the list of notes: the tag made in Team and the
  // file on disk.
  const undone = await undo(done.importBatch?.id)
  expect(undone.body).toMatchObject({ status: 'undone', undo: { available: false } })
  expect(await notesOf()).toEqual([])
  expect((await ann.ask<Tag[]>(`/tags?workspaceId=${teamId}`)).body).toEqual([])
  expect(await files()).toBe(before)
  // Taken after the undo, so that it doesn't include folders of this import.
  folders = (await foldersOf()).length
})

it('reports a damaged file by name, and imports nothing', async () => {
  const bytes = Buffer.from(await (await exported()).arrayBuffer())
  // In a zip, the name of an entry stands in its local header, just ahead of the data. The first
  // match is that header, as the central directory with the same names comes at the end.
  // Overwriting the three bytes after the name therefore damages the photo, and leaves the list of
  // entries readable.
  const at = bytes.indexOf(`files/${photo.id}`) + `files/${photo.id}`.length
  const before = await files()
  // fill changes three bytes but returns the whole buffer, so the upload is complete apart from
  // the damage. The message must give the name the user knows, although the archive names the file
  // by its id.
  await expect(send(new Blob([bytes.fill(0xff, at, at + 3)]), {})).rejects.toThrow('“photo.txt” is damaged')
  expect(await notesOf()).toEqual([])
  expect(await files()).toBe(before)
})

it('merges folders of the same name, and numbers notes whose title is taken', async () => {
  const file = await exported()
  // This import stays in Team. It supplies the folders to merge into, the name Trip that is taken,
  // and the copies that the next test syncs.
  await send(file, {})
  const merged = await send(file, { importMode: 'merge' })
  // Both folders exist by now, so none is made. First is taken in Trip and becomes "First (2)";
  // Second lies below that new note and keeps its title, which gives one renamed note out of two.
  expect(merged.counts).toMatchObject({ notebooks: 0, mergedNotebooks: 2, notes: 2, renamedNotes: 1 })
  expect((await foldersOf()).length).toBe(folders + 2)
  // "Second" is below "First", where its title isn't taken.
  expect((await notesOf()).map(({ title }) => title).sort()).toEqual(['First', 'First (2)', 'Second', 'Second'])
  await undo(merged.importBatch?.id)
  // With the merge undone, the earlier Trip is still there, so a plain import has to number its
  // own.
  const copied = await send(file, { dryRun: '1' })
  expect(copied.conflicts).toContainEqual(expect.objectContaining({ originalName: 'Trip', importedName: 'Trip (2)' }))
})

it('updates unchanged notes, and keeps the text of changed ones', async () => {
  await save(second, 'the source goes on')
  await save(first, 'changed at the source')
  const local = await find('First')
  // First is now changed on both sides since the import, Second only at the source, and Third is
  // new there. That gives one local conflict, one update and one new note.
  await save(local, 'changed here')
  const third = await make<Note>('/notes', { notebookId: trip.id, title: 'Third', contentFormat: 'markdown' })
  const synced = await send(await exported(), { importMode: 'sync' })
  expect(synced.counts).toMatchObject({ notes: 1, updatedNotes: 1, localConflicts: 1, notebooks: 0 })
  expect((await find('First')).content).toBe('changed here')
  expect((await find('Second')).content).toBe('the source goes on')

  const again = await send(await exported(), { importMode: 'sync', dryRun: '1' })
  // Second and Third now equal the source. First still differs on both sides and so isn't counted
  // as unchanged.
  expect(again.counts).toMatchObject({ notes: 0, updatedNotes: 0, unchangedNotes: 2 })

  await save(await find('Third'), 'somebody writes')
  // One note edited since the import blocks the undo as a whole: Second must keep its synced text,
  // not be reset while Third stays.
  const refused = await undo(synced.importBatch?.id)
  expect(refused).toMatchObject({ status: 409, body: { conflicts: [expect.stringContaining('Third')] } })
  expect((await find('Second')).content).toBe('the source goes on')
  await ann.ask(`/notes/${(await find('Third')).id}`, { method: 'DELETE' })
  expect((await undo(synced.importBatch?.id)).body.status).toBe('undone')
  // The undo brings back the text Second had before the sync, rather than deleting the note, which
  // an earlier import made.
  expect((await find('Second')).content).toBe('')
  // Removes Third from the source, so that later exports hold two notes again.
  await ann.ask(`/notes/${third.id}`, { method: 'DELETE' })
})

it('updates only folders that the importing user can write', async () => {
  const ben = await server.register('ben')
  const { body: me } = await ben.ask<{ id: string }>('/me')
  const team = (await make<{ id: string }>('/workspaces', { name: 'Office' })).id
  const { code } = await make<{ code: string }>(`/workspaces/${team}/invites`, { role: 'editor' })
  await make('/workspaces/join', { code }, ben)
  const [wages, plans] = [
    await make<Notebook>('/notebooks', { name: 'Wages' }, ben),
    await make<Notebook>('/notebooks', { name: 'Plans' }, ben),
  ]
  // Exports Ben's personal space and imports it into the workspace in one go. This route answers
  // with the result itself, so there is no job to wait for.
  const follow = async (importMode: string) => {
    const form = new FormData()
    form.append('file', await (await ben.fetch('/api/settings/import-batches/package')).blob(), 'ben.sorna.zip')
    const path = `/api/export/import/sorna-package?workspaceId=${team}&importMode=${importMode}`
    return (await (await ben.fetch(path, { method: 'POST', body: form })).json()) as PackageImportPreview
  }
  await follow('new-root')
  const there = (await ann.ask<Notebook[]>(`/notebooks?workspaceId=${team}`)).body.find(({ name }) => name === 'Wages')
  const rule = `/notebooks/${there?.id}/permission-overrides/${me.id}`
  // Ann closes the imported copy of Wages to Ben, who still owns the source and could otherwise
  // write into the copy by syncing.
  expect((await ann.ask(rule, { method: 'PUT', body: { permission: 'none' } })).status).toBe(200)

  const below = await make<Notebook>('/notebooks', { name: 'Bonuses', parentId: wages.id }, ben)
  await make('/notes', { notebookId: wages.id, title: 'Forged' }, ben)
  await make('/notes', { notebookId: below.id, title: 'Forged, too' }, ben)
  await make('/notes', { notebookId: plans.id, title: 'Summer' }, ben)
  const { counts, warnings } = await follow('sync')
  expect(counts).toMatchObject({ notes: 1, notebooks: 0 })
  // The three are what is new under Wages: the folder Bonuses, and the notes "Forged" and "Forged,
  // too".
  expect(warnings).toMatchObject([{ message: expect.stringContaining('3') }])
  // Ann asks here, not Ben. He couldn't see notes in Wages, so his list would look right even if
  // they had been written.
  const notes = (await ann.ask<NoteListItem[]>(`/notes?workspaceId=${team}`)).body
  expect(notes.map(({ title }) => title)).toEqual(['Summer'])

  // Conflicts of names must not reveal hidden folders either.
  const copy = await follow('new-root')
  expect(copy.conflicts?.map(({ originalName }) => originalName)).not.toContain('Wages')
})

it('undoes several imports, the latest first', async () => {
  await send(await exported(), {})
  // Sync uses the newest import, by timestamps in seconds.
  const second = () => Math.floor(Date.now() / 1000)
  // In this test, second is a clock and hides the note of the same name. Waiting for the next full
  // second gives the merge a later timestamp than the import before it; within the same second,
  // sync might pick the wrong one as the newest.
  const begun = second()
  await vi.waitFor(() => expect(second()).toBeGreaterThan(begun), { timeout: 2000 })
  const merged = await send(await exported(), { importMode: 'merge' })
  const numbered = (await notesOf()).map(({ title }) => title).sort()
  await save(first, 'changed once more')
  const synced = await send(await exported(), { importMode: 'sync' })
  expect(synced.counts).toMatchObject({ updatedNotes: 1 })
  expect((await notesOf()).map(({ title }) => title).sort()).toEqual(numbered)
  // The sync has updated a note that came with the merge, so the merge can't be undone until the
  // sync is.
  expect((await undo(merged.importBatch?.id)).status).toBe(409)
  expect((await undo(synced.importBatch?.id)).body.status).toBe('undone')
  expect((await undo(merged.importBatch?.id)).body).toMatchObject({ status: 'undone' })
})

it('restores mapped members only, and the restrictions of folders', async () => {
  const ben = await server.register('benno')
  const { body: me } = await ben.ask<{ id: string }>('/me')
  const { code } = await make<{ code: string }>(`/workspaces/${teamId}/invites`, { role: 'editor' })
  await make('/workspaces/join', { code }, ben)
  const salaries = await make<Notebook>('/notebooks', { name: 'Salaries', workspaceId: teamId })
  await make<Note>('/notes', { notebookId: salaries.id, title: 'Raises', contentFormat: 'markdown' })
  const rule = `/notebooks/${salaries.id}/permission-overrides/${me.id}`
  expect((await ann.ask(rule, { method: 'PUT', body: { permission: 'none' } })).status).toBe(200)
  const file = await (
    await ann.fetch(`/api/settings/import-batches/package?workspaceId=${teamId}&includePermissions=true`)
  ).blob()

  const otherTeam = (await make<{ id: string }>('/workspaces', { name: 'Other' })).id
  const plan = await send(file, { workspaceId: otherTeam, dryRun: '1' })
  // Salaries would be newly made and was closed to a member, and Ann manages the target. So
  // openFolderWarnings announces the choice of accounts, instead of saying that the folder will be
  // open.
  expect(plan.warnings).toMatchObject([{ message: expect.stringMatching(/accounts you choose.*“Salaries”/) }])
  const member = plan.package?.permissions?.principals?.find(({ username }) => username === 'benno')
  // Other has no member but Ann, so inspectMembers may suggest accounts from outside it. With more
  // members there, benno would be reported as absent.
  expect(member).toMatchObject({ workspaceRole: 'editor', suggestedTarget: { id: me.id }, closedFolders: ['Salaries'] })

  const bring = async (mappings: object) => {
    const form = new FormData()
    form.append('applyPermissions', 'true')
    form.append('permissionMappings', JSON.stringify(mappings))
    form.append('file', file, 'team.sorna.zip')
    const path = `/api/export/import/sorna-package?workspaceId=${otherTeam}`
    return (await (await ann.fetch(path, { method: 'POST', body: form })).json()) as PackageImportPreview
  }
  const done = await bring({ [member?.sourceUserId ?? '']: me.id })
  // isRestored holds for Salaries, as the one person it was closed to is mapped. Hence no warning
  // about open folders.
  expect(done.warnings).toEqual([])
  expect((await ben.ask<{ id: string; role: string }[]>('/workspaces')).body).toContainEqual(
    expect.objectContaining({ id: otherTeam, role: 'editor' }),
  )
  const seen = async () =>
    (await ben.ask<NoteListItem[]>(`/notes?workspaceId=${otherTeam}`)).body.map(({ title }) => title)
  expect(await seen()).toContain('First')
  // Ben joins as editor, yet the exclusion from Salaries must come along with him.
  expect(await seen()).not.toContain('Raises')
  await undo(done.importBatch?.id)
  expect((await ben.ask<{ id: string }[]>('/workspaces')).body.map(({ id }) => id)).toEqual([teamId])

  // An empty mapping differs from a missing one: members are to be restored, but nobody is chosen.
  // The exclusion has no account to apply to, so Salaries is open to everybody.
  expect((await bring({})).warnings).toMatchObject([{ message: expect.stringMatching(/everybody.*“Salaries”/) }])
  // Needs the import just above, which left an open Salaries in Other. The closed folder of the
  // package would be merged into it, and its notes opened to all members.
  const joining = await send(file, { workspaceId: otherTeam, importMode: 'merge', dryRun: '1' })
  expect(joining.warnings).toMatchObject([{ message: expect.stringMatching(/open here.*“Salaries”/) }])
})

it('rejects undoing imported members without the right to manage them', async () => {
  const [carl, dora] = [await server.register('carl'), await server.register('dora')]
  const [{ id: carlId }, { id: doraId }] = [
    (await carl.ask<{ id: string }>('/me')).body,
    (await dora.ask<{ id: string }>('/me')).body,
  ]
  const { id: office } = await make<{ id: string }>('/workspaces', { name: 'Office' })
  const { code } = await make<{ code: string }>(`/workspaces/${office}/invites`, { role: 'admin' })
  await make('/workspaces/join', { code }, carl)
  const { id: source } = await make<{ id: string }>('/workspaces', { name: 'Source' }, carl)
  const path = (id: string) => `/api/settings/import-batches/package?workspaceId=${id}&includePermissions=true`
  const form = new FormData()
  form.append('applyPermissions', 'true')
  // Members in the package are known by their account ids, so Carl's id is the key. He owns
  // Source, and planMembers turns an owner into an administrator, so Dora becomes one in Office.
  form.append('permissionMappings', JSON.stringify({ [carlId]: doraId }))
  form.append('file', await (await carl.fetch(path(source))).blob(), 'team.sorna.zip')
  const target = `/api/export/import/sorna-package?workspaceId=${office}`
  const brought = await (await carl.fetch(target, { method: 'POST', body: form })).json()
  const members = async () => (await ann.ask<object[]>(`/workspaces/${office}/members`)).body.length
  // Ann, Carl and Dora.
  expect(await members()).toBe(3)

  const role = { method: 'PUT', body: { role: 'editor' } }
  // Carl made the import as an administrator and loses that role before he undoes it. What counts
  // is his right at the time of the undo, as it would remove Dora.
  expect((await ann.ask(`/workspaces/${office}/members/${carlId}`, role)).status).toBe(200)
  const { id } = (brought as PackageImportPreview).importBatch ?? {}
  expect((await carl.ask(`/settings/import-batches/${id}/undo`, { method: 'POST' })).status).toBe(403)
  expect(await members()).toBe(3)
})

it('reports why a file is refused, and deletes it', async () => {
  await expect(send(new Blob(['no zip at all']), {})).rejects.toThrow('no Sorna package')
  await expect(send((await exported()).slice(0, 900), {})).rejects.toThrow('incomplete')
  const whole = Buffer.from(await (await exported()).arrayBuffer())
  await expect(send(new Blob([whole.subarray(0, whole.length / 2)]), {})).rejects.toThrow()
  // Checked after three refusals of different kinds, so none of them may leave its upload or its
  // working folder behind.
  expect(await readdir(join(server.dataFolder, 'files', 'incoming'))).toEqual([])
  expect(await readdir(join(server.dataFolder, 'work', 'imports'))).toEqual([])
})

it('lists up to a thousand name conflicts, and their total number', async () => {
  const { body: me } = await ann.ask<{ id: string }>('/me')
  const db = openDatabase(server.dataFolder)
  const space = { userId: me.id, workspaceId: null, node: null }
  // One transaction for all 1100 folders, which is much faster than as many requests. They stay in
  // Ann's personal space, so packages exported by later tests contain them too.
  db.transaction(() => {
    for (let number = 1; number <= 1100; number += 1) insertNotebook(db, space, { name: `Trip ${number}` })
  })()
  db.close()
  // The package goes back into the space it came from, where each of its folders meets its own
  // name. The list stops at 1000, while the count must equal the number of folders.
  const plan = await send(await exported(), { workspaceId: 'personal', dryRun: '1' })
  expect(plan.conflicts).toHaveLength(1000)
  expect(plan.conflictCount).toBe(plan.counts?.notebooks)
})

it('imports a tree that is deeper than the present limit, but without members', async () => {
  const old = await make<{ id: string }>('/workspaces', { name: 'Old' })
  const { body: me } = await ann.ask<{ id: string }>('/me')
  const db = openDatabase(server.dataFolder)
  const space = { userId: me.id, workspaceId: old.id, node: null }
  // Sets both columns that hold the parent, directly in the database, to build a tree deeper than
  // the server lets an import create.
  const place = db.prepare('UPDATE notebooks SET treeParent = ?, parentId = ? WHERE id = ?')
  let last = ''
  db.transaction(() => {
    for (let level = 1; level <= 510; level += 1) {
      const id = insertNotebook(db, space, { name: `Level ${level}` })
      if (last) place.run(`notebook:${last}`, last, id)
      last = id
    }
  })()
  const note = await make<Note>('/notes', { workspaceId: old.id, title: 'At the bottom', contentFormat: 'markdown' })
  db.prepare('UPDATE notes SET treeParent = ?, notebookId = ? WHERE id = ?').run(`notebook:${last}`, last, note.id)
  db.close()
  const path = `/api/settings/import-batches/package?workspaceId=${old.id}&includePermissions=true`
  const file = await (await ann.fetch(path)).blob()

  const { id } = await make<{ id: string }>('/workspaces', { name: 'New' })
  const plan = await send(file, { workspaceId: id, dryRun: '1' })
  expect(plan.package?.permissions).toMatchObject({ canApply: false, reason: expect.stringContaining('deeper') })
  const done = await send(file, { workspaceId: id })
  // Of the 510 levels, ten are too deep and are moved up. None may be lost, and the note at the
  // very bottom has to arrive as well.
  expect(done.warnings).toMatchObject([{ message: expect.stringMatching(/comes into the last of them: 10\./) }])
  const notebooks = (await ann.ask<Notebook[]>(`/notebooks?workspaceId=${id}`)).body
  const [found] = (await ann.ask<NoteListItem[]>(`/notes?workspaceId=${id}`)).body
  expect([notebooks.filter(({ name }) => name.startsWith('Level')).length, found?.title]).toEqual([
    510,
    'At the bottom',
  ])
})

it('continues an undo after a restart, and keeps and lists notes changed since', async () => {
  const team = await make<{ id: string }>('/workspaces', { name: 'Cut short' })
  const inTeam = { workspaceId: team.id }
  const file = await exported()
  const batches = [await send(file, inTeam), await send(file, inTeam)].map(({ importBatch }) => importBatch?.id)
  const listed = async () => (await ann.ask<NoteListItem[]>(`/notes?workspaceId=${team.id}`)).body
  // Both copies of Second, one from each import. They are edited so that the cleanup after the
  // restart must spare them.
  const written = (await listed()).filter(({ title }) => title === 'Second')
  for (const note of written) await save(note, 'somebody writes')
  const { dataFolder } = server
  // stop is used instead of close, because the same data folder is opened again below.
  await server.stop()
  const db = openDatabase(dataFolder)
  // The first import was still running, the second one was being undone.
  db.prepare("UPDATE import_batches SET status = 'running', completedAt = NULL WHERE id = ?").run(batches[0])
  // This batch keeps its completedAt, unlike the first. That is how the server can tell a cut-off
  // undo, which it continues, from a cut-off import, which it takes back and marks as failed.
  db.prepare("UPDATE import_batches SET status = 'running' WHERE id = ?").run(batches[1])
  db.close()
  server = await startTestServer({ dataFolder })
  // The old client belongs to the stopped server. Both shared variables are replaced, so that
  // later tests and afterAll use the new one.
  ann = await server.signIn('ann', 'secret-password')
  const batchOf = async (id: unknown) => (await ann.ask<ImportBatch>(`/settings/import-batches/${id}`)).body
  await expect.poll(async () => (await batchOf(batches[0])).status).toBe('failed')
  await expect.poll(async () => (await batchOf(batches[1])).status).toBe('undone')
  // Everything else of both imports is gone; just the two edited notes remain.
  expect((await listed()).map(({ id }) => id).sort()).toEqual(written.map(({ id }) => id).sort())
  const warnings = (await batchOf(batches[1])).result?.warnings
  expect(warnings).toMatchObject([{ message: expect.stringMatching(/“Second” has been changed/) }])
})

it('refuses overlong fields, and reports notes that are too long', async () => {
  const made = unzipSync(new Uint8Array(await (await exported()).arrayBuffer()))
  const manifest = JSON.parse(strFromU8(made['manifest.json'] as Uint8Array))
  // Builds a package from a genuine one, with the named files replaced. Entries spread later win,
  // so the rest stays as exported.
  const packed = (changed: Record<string, string>) =>
    new Blob([
      zipSync({
        ...made,
        ...Object.fromEntries(Object.entries(changed).map(([name, text]) => [name, strToU8(text)])),
      }) as BlobPart,
    ])
  const boastful = packed({ 'manifest.json': JSON.stringify({ ...manifest, exportedAt: 'x'.repeat(300_000) }) })
  await expect(send(boastful, { dryRun: '1' })).rejects.toThrow('too long')
  const notes = strFromU8(made['notes.jsonl'] as Uint8Array)
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
  const first = (change: object) =>
    packed({
      'notes.jsonl': notes
        .map((note) => JSON.stringify(note.title === 'First' ? { ...note, ...change } : note))
        .join('\n'),
    })
  // One character above the limit of 20 million. The dry run must succeed and list the note by
  // title, so that users learn which one to shorten.
  const { errors } = await send(first({ content: 'x'.repeat(20_000_001) }), { dryRun: '1' })
  expect(errors).toEqual([expect.stringMatching(/^“First” is longer than a note can be: 20 million characters/)])
  const titled = first({ title: 'x'.repeat(300_000) })
  expect((await send(titled, { dryRun: '1' })).errors).toContain('The package holds a damaged record.')
  // The same record that a dry run merely reports makes the real import fail.
  await expect(send(titled, {})).rejects.toThrow('damaged record')
})
