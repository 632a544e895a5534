import type { Note } from '@/api/records'
import type { SignedInUser } from '../auth'
import { idOf, inputOf, listOf, noteFieldsOf, numberOf } from '../notes/input'
import { createLibrary, crossWorkspace, type Library, sameSpace } from '../notes/library'
import {
  deleteNote,
  emptyTrash,
  findNote,
  insertNote,
  listNotes,
  type NoteFields,
  type NoteQuery,
  restoreNote,
  type StoredNote,
  saveFlags,
  saveText,
  trashNote,
} from '../notes/notes'
import { notebookKey, noteKey, placeNode, spaceFilter, spaceValue } from '../notes/tree'
import { Refusal } from '../refusal'
import type { RouteFamily } from '../services'

type NoteListQuery = NoteQuery & { workspaceId?: string; tagId?: string; tagIds?: string }
type InSpace = { Querystring: { workspaceId?: string } }
type OneNote = { Params: { id: string } }

export const noteRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, transaction, realtime } = services
  const library = createLibrary(services)

  app.get<{ Querystring: NoteListQuery }>('/notes', (request) => {
    const { workspaceId, tagId, tagIds, ...query } = request.query
    const space = access.openSpace(auth.requireUser(request), workspaceId)
    return listNotes(db, space, { ...query, tagIds: (tagIds ?? tagId ?? '').split(',').filter(Boolean) })
  })

  app.post('/notes', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const note = transaction(() => {
      const created = createNote(library, user, input)
      library.recordFiles(user, created)
      return created
    })
    library.tellListed(user, note)
    return library.answer(user, note)
  })

  app.get<InSpace>('/notes/trash/summary', (request) => {
    const space = access.openSpace(auth.requireUser(request), request.query.workspaceId)
    const count = db
      .prepare(`SELECT COUNT(*) FROM notes WHERE ${spaceFilter(space)} AND isTrashed = 1`)
      .pluck()
      .get(spaceValue(space))
    return { count }
  })

  app.delete<InSpace>('/notes/trash/empty', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId, 'write')
    const emptied = transaction(() => emptyTrash(db, space, library.makeFirst(space)))
    realtime.publishNotesDeleted(space, emptied.noteIds, user)
    return { ...emptied, count: emptied.noteIds.length, vacuumed: false }
  })

  app.put('/notes/reorder/batch', (request) => {
    const user = auth.requireUser(request)
    const items = listOf(inputOf(request.body), 'items')
    const [first] = transaction(() =>
      items.map((item) => {
        const note = library.note(user, idOf(item, 'id') ?? '', 'write')
        saveFlags(db, note, { sortOrder: numberOf(item, 'sortOrder') })
        return note
      }),
    )
    // The tree shows the same order.
    if (first) realtime.publishNotesImported(first, 'order-changed')
    return { success: true }
  })

  app.get<OneNote & { Querystring: { slim?: string } }>('/notes/:id', (request) => {
    const user = auth.requireUser(request)
    const note = library.answer(user, library.note(user, request.params.id, 'read'))
    if (request.query.slim !== '1') return note
    const { content: _, ...slim } = note
    return slim
  })

  app.put<OneNote>('/notes/:id', (request) => {
    const user = auth.requireUser(request)
    const { note, saved, trashed } = transaction(() => updateNote(library, user, request.params.id, request.body))
    if (saved) realtime.publishNoteUpdated(note, user)
    if (trashed) realtime.publishNoteDeleted(note, user, true)
    library.tellListed(user, note)
    return library.answer(user, note)
  })

  app.delete<OneNote>('/notes/:id', (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.id, 'write')
    transaction(() => deleteNote(db, note, note.id, library.makeFirst(note)))
    realtime.publishNoteDeleted(note, user, false)
    return { success: true }
  })

  app.post<InSpace>('/export/import', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, request.query.workspaceId, 'write')
    const notes = transaction(() => importNotes(library, user, space, input))
    realtime.publishNotesImported(space, 'notes-imported')
    const notebookIds = [...new Set(notes.map((note) => note.notebookId))]
    return {
      success: true,
      count: notes.length,
      notebookId: notebookIds[0] ?? '',
      notebookIds,
      notes: notes.map(({ id, version }) => ({ id, version })),
      workspaceId: space.workspaceId,
    }
  })
}

function createNote(library: Library, user: SignedInUser, input: Record<string, unknown>): StoredNote {
  const { db, access } = library
  const id = idOf(input, 'id') ?? crypto.randomUUID()
  if (findNote(db, id)) {
    throw new Refusal(409, 'NOTE_ID_CONFLICT', { en: 'This note exists already.', zh: '该笔记已存在' })
  }
  const fields = noteFieldsOf(input)
  const notebook = fields.notebookId ? library.notebook(user, fields.notebookId, 'write') : undefined
  const named = input.workspaceId
  const space = notebook ?? access.openSpace(user, typeof named === 'string' ? named : null, 'write')
  return insertNote(db, {
    ...fields,
    id,
    userId: user.id,
    workspaceId: space.workspaceId,
    parent: notebook ? notebookKey(notebook.id) : null,
    notebookId: notebook?.id ?? library.notebookOf({ userId: user.id, workspaceId: space.workspaceId }, null),
  })
}

/** Everything that one request changes is kept, or nothing of it. */
function updateNote(library: Library, user: SignedInUser, id: string, body: unknown) {
  const { db } = library
  const note = library.note(user, id, 'write')
  const fields = noteFieldsOf(inputOf(body))
  const save = saveText(db, note, fields, fields.version)
  if (save === 'stale') {
    const said = {
      en: 'This note has been changed elsewhere in the meantime.',
      zh: '笔记已在其他地方被修改，请刷新后重试',
    }
    throw new Refusal(409, 'VERSION_CONFLICT', said, { currentVersion: note.version })
  }
  if (save === 'saved') library.recordFiles(user, note)
  saveFlags(db, note, fields)
  const makeFirst = library.makeFirst(note)
  if (fields.notebookId && fields.notebookId !== note.notebookId) moveToNotebook(library, user, note, fields.notebookId)
  const trashed = fields.isTrashed === 1 && !note.isTrashed
  if (trashed) trashNote(db, note, id, makeFirst)
  if (fields.isTrashed === 0 && note.isTrashed) restoreNote(db, note, id, makeFirst)
  return { note: findNote(db, id) ?? note, saved: save === 'saved', trashed }
}

function moveToNotebook(library: Library, user: SignedInUser, note: StoredNote, notebookId: string) {
  const target = library.notebook(user, notebookId, 'write')
  if (!sameSpace(note, target)) throw crossWorkspace()
  placeNode(library.db, note, noteKey(note.id), notebookKey(target.id), library.makeFirst(note))
}

type ImportedNote = NoteFields & Pick<Note, 'id' | 'version' | 'notebookId'>

/** Notes go to the named notebook, or below folders of the names they bring, made where they are missing. */
function importNotes(
  library: Library,
  user: SignedInUser,
  space: { userId: string; workspaceId: string | null },
  input: Record<string, unknown>,
): ImportedNote[] {
  const target = idOf(input, 'notebookId')
  const root = target ? library.notebook(user, target, 'write') : undefined
  if (root && !sameSpace(space, root)) throw crossWorkspace()
  const common = typeof input.notebookName === 'string' ? [input.notebookName] : []
  return listOf(input, 'notes').map((entry) => {
    const path = Array.isArray(entry.notebookPath) ? entry.notebookPath : [entry.notebookName]
    const names = [...common, ...path].filter((name): name is string => typeof name === 'string' && name.trim() !== '')
    const notebookId = library.folderPath(space, root?.id ?? null, names)
    const { notebookId: _, ...fields } = noteFieldsOf(entry)
    const parent = notebookId ? notebookKey(notebookId) : null
    const note = insertNote(library.db, {
      ...fields,
      id: crypto.randomUUID(),
      ...space,
      userId: user.id,
      parent,
      notebookId: notebookId ?? library.notebookOf(space, null),
    })
    library.recordFiles(user, note)
    return note
  })
}
