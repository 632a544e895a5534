/*
 * Tests folder sync over HTTP against one running server, with a user and a folder that all cases
 * share. `fileOf` stands for a file on the user's disk and sends its text as often as a case
 * needs, while `edit` acts as somebody changing the note between two imports. Each case then
 * compares the note, the search results or the error code with what the import should have left
 * behind.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, SearchHit } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import type { FolderSyncImportResult } from '@/api/routes/transfer'
import { openDatabase } from '../data/db'
import { pdfWith } from '../tests/testDocuments'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let vera: TestClient
let folder: Notebook

beforeAll(async () => {
  server = await startTestServer()
  vera = await server.register('vera')
  folder = (await vera.ask<Notebook>('/notebooks', { method: 'POST', body: { name: 'Desk' } })).body
})
afterAll(() => server.close())

let files = 0

function fileOf(name: string) {
  // The counter gives each file its own path hash, such as path-1 and path-2, so the cases don't
  // find each other's notes.
  const source = { filename: name, relativePath: name, sourcePathHash: `path-${++files}`, targetNotebookId: folder.id }
  return {
    source,
    // The text itself is sent as `sha256`: the server only compares this value, so equal texts
    // count as unchanged and different ones as changed. Fields in `more` come last and replace the
    // defaults.
    send: (contentText: string, more: object = {}) =>
      vera.ask<FolderSyncImportResult & { code?: string }>('/folder-sync/import-file', {
        method: 'POST',
        body: { ...source, sha256: contentText, contentText, conflictPolicy: 'protect', ...more },
      }),
  }
}

const noteOf = async (id = '') => (await vera.ask<Note>(`/notes/${id}`)).body
const found = async (q: string, visitor = vera) =>
  (await visitor.ask<SearchHit[]>(`/search?q=${encodeURIComponent(q)}`)).body.map(({ id }) => id)

async function edit(id: string | undefined, fields: Partial<Note>): Promise<void> {
  // An update has to name the version it is based on, so the current one is read first.
  const { version } = await noteOf(id)
  await vera.ask(`/notes/${id}`, { method: 'PUT', body: { version, ...fields } })
}

function sourceDeleted(sourcePathHash: string, policy: string, visitor = vera) {
  return visitor.ask('/folder-sync/source-deleted', { method: 'POST', body: { sourcePathHash, policy } })
}

it('creates one note per file, which follows the file’s text and name until somebody edits the note', async () => {
  const plan = fileOf('Plan.md')
  // Starts with a byte order mark and has Windows line endings. The note is expected to have
  // neither.
  const { body: first } = await plan.send('\ufeff# Plan\r\n\r\nOne\r\n')
  expect(first.created).toBe(true)
  expect(await noteOf(first.noteId)).toMatchObject({
    title: 'Plan',
    content: '# Plan\n\nOne\n',
    contentFormat: 'markdown',
    notebookId: folder.id,
  })
  // Like after a run that was interrupted before it could store the answer.
  expect((await plan.send('\ufeff# Plan\r\n\r\nOne\r\n')).body).toMatchObject({ skipped: true, noteId: first.noteId })

  // The editor adds block ids when it opens a note.
  await edit(first.noteId, { content: '# Plan ^blk_0123abcd-0123-4123-8123-0123456789ab\n\nOne' })
  // A renamed file arrives with a new path hash and the id of its note. The default policy is
  // 'protect', so this also shows that the added block id and the lost final line break don't
  // count as an edit.
  const renamed = { filename: 'Plans.md', sourcePathHash: 'path-new', existingNoteId: first.noteId }
  expect((await plan.send('# Plan\n\nTwo', renamed)).body).toMatchObject({ updated: true, noteId: first.noteId })
  expect(await noteOf(first.noteId)).toMatchObject({ title: 'Plans', content: '# Plan\n\nTwo' })

  // From here on the title belongs to the user: a later rename to 'Plans 2.md' doesn't change it,
  // while the text still follows the file.
  await edit(first.noteId, { title: 'My plans' })
  await plan.send('# Plan\n\nThree', { ...renamed, filename: 'Plans 2.md' })
  expect(await noteOf(first.noteId)).toMatchObject({ title: 'My plans', content: '# Plan\n\nThree' })
})

it('never overwrites an edited note', async () => {
  const texts: Record<string, string> = {}
  for (const conflictPolicy of ['protect', 'copy', 'overwrite']) {
    // A separate file for each policy. Its name becomes the note's title, hence 'copy (conflict
    // copy)' below.
    const file = fileOf(`${conflictPolicy}.txt`)
    const { noteId } = (await file.send('From the file')).body
    await edit(noteId, { content: 'From the file, and mine', contentText: 'From the file, and mine' })
    const { status, body } = await file.send('A later file', { conflictPolicy })
    // Read after the second import, so the comparison at the end shows which text won under each
    // policy.
    texts[conflictPolicy] = (await noteOf(noteId)).content
    if (conflictPolicy === 'protect') expect([status, body.code]).toEqual([409, 'SYNC_CONFLICT'])
    // The original takes the file's text, and the edited text moves to a new note in the same
    // folder.
    if (conflictPolicy === 'copy') {
      expect(await noteOf(body.conflictCopyNoteId)).toMatchObject({
        title: 'copy (conflict copy)',
        content: 'From the file, and mine',
        notebookId: folder.id,
      })
    }
    // The edited text survives as an older version. The list is only used for the ids, and each
    // version's content is fetched on its own.
    if (conflictPolicy === 'overwrite') {
      const { versions } = (await vera.ask<{ versions: NoteVersion[] }>(`/shares/note/${noteId}/versions`)).body
      const kept = await Promise.all(
        versions.map(
          async ({ id }) => (await vera.ask<NoteVersion>(`/shares/note/${noteId}/versions/${id}`)).body.content,
        ),
      )
      expect(kept).toContain('From the file, and mine')
    }
  }
  expect(texts).toEqual({ protect: 'From the file, and mine', copy: 'A later file', overwrite: 'A later file' })
})

it('leaves a locked note unchanged until it is unlocked', async () => {
  const file = fileOf('Rules.md')
  const { noteId } = (await file.send('Fixed')).body
  await edit(noteId, { isLocked: 1 })
  const renamed = { filename: 'New rules.md', conflictPolicy: 'overwrite' }
  // The same text under a new name is skipped, because a locked note keeps its title.
  expect((await file.send('Fixed', renamed)).body.skipped).toBe(true)
  // Changed text is refused even with 'overwrite', and so is moving the note to the trash.
  expect((await file.send('Changed', renamed)).body.code).toBe('NOTE_LOCKED')
  expect((await sourceDeleted(file.source.sourcePathHash, 'trash')).status).toBe(409)
  expect(await noteOf(noteId)).toMatchObject({ title: 'Rules', content: 'Fixed', isTrashed: 0 })
  await edit(noteId, { isLocked: 0 })
  // The request that was refused before now changes both title and text.
  expect((await file.send('Changed', renamed)).body).toMatchObject({ updated: true, noteId })
  expect(await noteOf(noteId)).toMatchObject({ title: 'New rules', content: 'Changed' })
})

it('applies the chosen policy to notes of deleted files, but not to those of other users', async () => {
  const file = fileOf('gone.md')
  const { noteId } = (await file.send('Here')).body
  const stranger = await server.register('stranger')
  // Imports are recorded for each user, so the same path hash from someone else doesn't reach this
  // note.
  await sourceDeleted(file.source.sourcePathHash, 'trash', stranger)
  const known = { method: 'POST', body: { sourcePathHashes: [file.source.sourcePathHash] } }
  expect((await stranger.ask('/folder-sync/check-dedup', known)).body).toEqual({ existing: {} })
  expect((await vera.ask('/folder-sync/check-dedup', known)).body).toEqual({
    existing: { [file.source.sourcePathHash]: { noteId, sha256: 'Here' } },
  })
  const intoHers = { method: 'POST', body: { ...file.source, sha256: 'x', contentText: 'x' } }
  // The stranger can't write to the folder and gets 404, as if it didn't exist.
  expect((await stranger.ask('/folder-sync/import-file', intoHers)).status).toBe(404)

  await sourceDeleted(file.source.sourcePathHash, 'trash')
  expect((await noteOf(noteId)).isTrashed).toBe(1)
  const thrownAway = fileOf('thrown away.md')
  const { noteId: trashed } = (await thrownAway.send('Here')).body
  // Trashing by hand keeps the link to the file, so a change still reaches the note in the trash.
  await edit(trashed, { isTrashed: 1 })
  expect((await thrownAway.send('Changed')).body).toMatchObject({ updated: true, isTrashed: true })
  expect(await noteOf(trashed)).toMatchObject({ content: 'Changed', isTrashed: 1 })
  // The 'trash' policy removed the link, so even the id of the old note leads to a new note.
  const again = (await file.send('Here', { existingNoteId: noteId })).body
  expect(again.created).toBe(true)
  // 'detach' leaves the note where it is and only cuts the link, which is why the next import
  // creates another one.
  await sourceDeleted(file.source.sourcePathHash, 'detach')
  expect((await noteOf(again.noteId)).isTrashed).toBe(0)
  expect((await file.send('Changed', { existingNoteId: again.noteId })).body.created).toBe(true)
})

it('finds notes by the text of their document, for users who may download it', async () => {
  const send = async (bytes: Uint8Array, filename: string, more: Record<string, string> = {}) => {
    const form = new FormData()
    form.append('file', new File([bytes as BlobPart], filename))
    const fields = { sourcePathHash: filename, relativePath: filename, filename, targetNotebookId: folder.id }
    // The byte count serves as `sha256`, which is enough to tell an unchanged file from a changed
    // one.
    const all = { ...fields, sha256: String(bytes.length), conflictPolicy: 'overwrite', extractText: '1', ...more }
    for (const [name, value] of Object.entries(all)) form.append(name, value)
    const answer = await vera.fetch('/api/folder-sync/import-attachment', { method: 'POST', body: form })
    return (await answer.json()) as FolderSyncImportResult
  }
  const pdf = pdfWith('Zitronenfalter in May')
  const { noteId, attachmentId, extractionError } = await send(pdf, 'Report.pdf')
  expect(extractionError).toBeUndefined()
  expect(await found('zitronenfalter')).toEqual([noteId])
  // Changing the note's own text must not remove the document's text from the search.
  await edit(noteId, { content: `Mine, ${(await noteOf(noteId)).content}`, contentText: 'Mine' })
  expect(await found('zitronenfalter')).toEqual([noteId])
  expect(await send(pdf, 'Report.pdf')).toMatchObject({ skipped: true, noteId, attachmentId })

  const reader = await server.register('reader')
  const { id: userId } = (await reader.ask<{ id: string }>('/me')).body
  // Writes the grant directly into the server's database, to get a reader who may see the note but
  // not download its file.
  const db = openDatabase(server.dataFolder)
  db.prepare(
    `INSERT INTO node_grants (node, userId, kind, right, mayDownload, createdAt) VALUES (?, ?, 'member', 'read', 0, '')`,
  ).run(`note:${noteId}`, userId)
  // The note's own text is found, but the document's text stays hidden without the right to
  // download.
  expect([await found('mine', reader), await found('zitronenfalter', reader)]).toEqual([[noteId], []])
  db.prepare('UPDATE node_grants SET mayDownload = 1').run()
  expect(await found('zitronenfalter', reader)).toEqual([noteId])
  const [hit] = (await reader.ask<SearchHit[]>('/search?q=zitronenfalter')).body
  expect(hit?.snippetHtml).toBe('<mark>Zitronenfalter</mark> in May')
  db.close()

  // These bytes are no real document, yet the note is created and the answer only reports the
  // failed extraction.
  const damaged = await send(new TextEncoder().encode('no document'), 'Damaged.docx')
  expect(damaged.created).toBe(true)
  expect(damaged.extractionError).toMatch(/damaged/)
})
