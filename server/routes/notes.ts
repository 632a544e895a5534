/*
 * Registers the HTTP routes for listing, creating, reading, changing, splitting, trashing and
 * deleting notes, and holds the rules for creating and updating one. A handler first resolves the
 * user, then lets the shared node library or its `access` object check the right it needs: 'read',
 * 'write' or 'maintain'. Most database changes run inside `transaction`, and realtime messages go
 * out only after that call has returned, so a change that throws announces nothing. Create and
 * update requests pass through `parseLongTextThenSave`, which calls back into `createNote` or
 * `updateNote`.
 */
import type { NoteSplitResult } from '@/api/records'
import type { EmptiedTrash, YjsExchange } from '@/api/routes/notes'
import { listHeadings } from '@/content/headingSections'
import { sliceText } from '@/lib/sliceText'
import { findFilesShownIn, type InheritedFiles, inheritedFilesFrom, inheritedFilesOf } from '../files/fileUses'
import { HttpError, localizerFor } from '../httpError'
import { findNotebook } from '../notes/folders'
import { splitNote, undoSplit } from '../notes/headingSplit'
import { listBacklinks, maxBacklinks, readerOf } from '../notes/links'
import { parseLongTextThenSave } from '../notes/longTexts'
import { refuseIfMovedAway } from '../notes/movedNotes'
import { createNodeLibrary, type NodeLibrary } from '../notes/nodeLibrary'
import { maxNoteBody, noteFieldsOf } from '../notes/noteFields'
import { listNotes, type NoteQuery } from '../notes/noteList'
import {
  deleteNote,
  emptyTrash,
  findNoteHead,
  insertNote,
  restoreNote,
  type StoredNote,
  saveMetadata,
  saveText,
  trashNote,
} from '../notes/notes'
import { clientFolderId, firstOpenFolder, isSameSpace, moveNode, notebookKey, spaceIdOf } from '../notes/tree'
import { startOfDay, timeZoneOf } from '../requests/clientTime'
import { anyLength, countOf, flagOf, type Input, idOf, inputOf, textOf } from '../requests/input'
import { reorder } from '../requests/reorder'
import { forReading, forWriting, type IdParams, type RouteFamily, type SpaceQuery } from '../services'
import type { SignedInUser, Space } from '../types'

/**
 * The tag and date fields of `NoteQuery` are left out because the handler computes them from the
 * plain strings of the URL, which are added here instead.
 */
type NoteListQuery = Omit<NoteQuery, 'tagIds' | 'changedFrom' | 'changedBefore'> &
  Partial<Record<'workspaceId' | 'tagId' | 'tagIds' | 'dateFrom' | 'dateTo', string>>

/** Characters of a Markdown note that are searched for headings. */
const maxOutlineLength = 2 ** 21
/**
 * Caps the length of the answer, whereas `maxOutlineLength` caps the text that is searched, so a
 * short text with very many headings is limited too.
 */
const maxHeadings = 2000
const forLargeText = { ...forWriting, bodyLimit: maxNoteBody } as const
/** Older notes may contain many embedded images and must remain savable. */
const forLargerNote = { ...forWriting, bodyLimit: 2 * maxNoteBody } as const

export const noteRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const { access } = library

  app.get<{ Querystring: NoteListQuery }>('/notes', forReading, (request) => {
    const user = auth.requireUser(request)
    // Takes out the parameters that need conversion, so that the rest can be spread unchanged into
    // the query for `listNotes`.
    const { workspaceId, tagId, tagIds, dateFrom, dateTo, ...query } = request.query
    // Disabling favorites only disables their list; notes keep the flag.
    if (query.isFavorite === '1') services.access.forFeature('favorites').openSpace(user, workspaceId)
    // `tagIds` wins over `tagId` even when it is empty, because `??` only skips missing values.
    // Empty parts are dropped: 'a,,b' gives ['a', 'b'], and no parameter at all gives an empty
    // list.
    const tags = (tagIds ?? tagId ?? '').split(',').filter(Boolean)
    const zone = timeZoneOf(request)
    return listNotes(services, user, spaceOfList(user, workspaceId, query.notebookId), {
      ...query,
      tagIds: tags,
      changedFrom: dateFrom && startOfDay(dateFrom, zone),
      changedBefore: dateTo && startOfDay(dateTo, zone, 1),
    })
  })

  /** The space of the listed folder if it is shared with the user, whichever space the request names. */
  function spaceOfList(user: SignedInUser, workspaceId?: string, notebookId?: string): Space {
    // Runs before the folder is looked at, so an error for the named space ends the request even
    // if the folder is shared with the user.
    const space = access.openSpace(user, workspaceId)
    const folder = notebookId ? findNotebook(db, notebookId) : undefined
    // Only shared spaces are searched. An unknown folder, or one that is in none of them, falls
    // back to the requested space.
    return (folder && access.sharedSpaces(user).find((shared) => isSameSpace(shared, folder))) ?? space
  }

  app.post('/notes', forLargeText, (request) => {
    const user = auth.requireUser(request)
    return parseLongTextThenSave(services, user, {
      input: inputOf(request.body),
      // Works on the input that is handed to the callback, not on the request body, and everything
      // that depends on the stored note happens in here.
      save(input) {
        const note = transaction(() => createNote(library, user, input))
        library.publishListItem(user, note)
        return library.toResponse(user, note)
      },
    })
  })

  app.get<SpaceQuery>('/notes/trash/summary', forReading, (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    // `where` contains the placeholders for `values`, so both must go into the same statement.
    // Passing the locked folders makes the count depend on what this request has unlocked.
    const { where, values } = access.rowFilter(user, space, 'read', { locked: access.lockedFoldersFor(request, user) })
    return {
      count: db
        .prepare(`SELECT COUNT(*) FROM notes WHERE ${where} AND isTrashed = 1`)
        .pluck()
        .get(...values),
    }
  })

  app.delete<SpaceQuery>('/notes/trash/empty', forWriting, async (request): Promise<EmptiedTrash> => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId, 'maintain')
    const emptied = await emptyTrash(services, user, space, access.lockedFoldersFor(request, user))
    // Needs the ids that `emptyTrash` returns, because the rows can't be looked up afterwards.
    realtime.publishNotesDeleted(space, emptied.noteIds, user)
    return { ...emptied, count: emptied.noteIds.length, vacuumed: false }
  })

  app.put('/notes/reorder/batch', forWriting, async (request) => {
    const user = auth.requireUser(request)
    // Loads no texts, because the list may contain thousands of long notes.
    const { first, isJoined } = await reorder(services, user, 'notes', inputOf(request.body), (id) =>
      access.require(user, 'maintain', findNoteHead(db, id)),
    )
    // The tree shows the same order.
    if (first) realtime.publishTreeChanged(first, 'order-changed')
    return { success: true, isJoined }
  })

  app.get<IdParams & { Querystring: { slim?: string } }>('/notes/:id', forReading, (request) => {
    const user = auth.requireUser(request)
    const note = library.toResponse(user, library.note(user, request.params.id, 'read'))
    if (request.query.slim !== '1') return note
    // Drops the text only from the answer. The note has still been loaded in full, so `slim` saves
    // transfer, not reading.
    const { content: _, ...slim } = note
    return slim
  })

  app.get<IdParams & { Querystring: { limit?: string } }>('/notes/:id/backlinks', forReading, (request) => {
    const reader = readerOf(services, request)
    const { id: noteId } = library.note(reader.user, request.params.id, 'read')
    // Backlinks come from other notes, whose shared documents may hold text that isn't stored yet.
    // This must precede `listBacklinks`, which reads the database.
    library.documents.flush()
    const limit = countOf(request.query.limit, 50, maxBacklinks)
    return { backlinks: listBacklinks(db, access, reader, { noteId }, limit) }
  })

  app.get<IdParams>('/notes/:id/headings', forReading, (request) => {
    const note = library.note(auth.requireUser(request), request.params.id, 'read')
    // Limited, because the outline of a huge text would take seconds.
    const text = note.contentFormat === 'markdown' ? sliceText(note.content, 0, maxOutlineLength) : note.content
    // Headings beyond the limit are cut off silently. In a Markdown note, those after the first
    // 2,097,152 characters are missing as well.
    return listHeadings(text, note.contentFormat).slice(0, maxHeadings)
  })

  app.put<IdParams>('/notes/:id', forLargerNote, (request) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    return parseLongTextThenSave(services, user, {
      input: inputOf(request.body),
      id,
      // Checks write access for this lookup, but `updateNote` loads the note again inside its
      // transaction and decides by that state.
      find: () => library.note(user, id, 'write'),
      save(input) {
        const { note, isSaved, isTrashed, movedFrom } = transaction(() => updateNote(library, user, id, input))
        // Sent only if `saveText` reported 'saved'. Other outcomes, such as a change of metadata
        // alone, still reach the lists through `publishListItem` below.
        if (isSaved) realtime.publishNoteUpdated(note, user)
        if (isTrashed) realtime.publishNoteDeleted(note, user, true)
        library.publishListItem(user, note)
        // Compares with undefined, which alone means "not moved", so that an empty former parent
        // still counts. The message carries the old parent together with the otherwise new state
        // of the note.
        if (movedFrom !== undefined) realtime.publishMoved({ ...note, treeParent: movedFrom })
        return library.toResponse(user, note)
      },
    })
  })

  /** Called after a format change: closes the shared document of the note. */
  app.post<IdParams>('/notes/:id/yjs/release-room', forWriting, (request) => {
    const { id } = library.note(auth.requireUser(request), request.params.id, 'write')
    library.documents.closeIfConverted(id)
    return { success: true }
  })

  /** Exchanges changes of a shared document with pages without a realtime connection. Repeated changes are harmless. */
  app.post<IdParams>('/notes/:id/yjs/exchange', forWriting, async (request): Promise<YjsExchange> => {
    const { user, linkLabel } = readerOf(services, request)
    const { id } = library.note(user, request.params.id, 'write')
    // A missing `updateBase64` becomes an empty buffer, and the exchange still takes place and
    // returns the shared state.
    const update = Buffer.from(textOf(inputOf(request.body), 'updateBase64', anyLength) ?? '', 'base64')
    const result = await library.documents.exchange(id, user, update, linkLabel)
    // A string is the reason for a refusal, while success yields the binary state. For example,
    // 'restoring' is answered with 503 and any reason other than the two below with 409.
    if (typeof result === 'string') {
      const message = { en: 'The shared text does not take these words.', zh: '共享文本无法接收这些内容' }
      // Temporary errors: the client keeps the changes and retries.
      const isTemporary = result === 'server_error' || result === 'restoring'
      throw new HttpError(isTemporary ? 503 : 409, 'SHARED_TEXT_REFUSED', message, { reason: result })
    }
    // Loaded again after the await, because the exchange may have changed the note since the first
    // lookup.
    const note = library.toResponse(user, library.note(user, id, 'read'))
    return { note, stateBase64: Buffer.from(result).toString('base64') }
  })

  app.post<IdParams>('/notes/:id/split', forWriting, (request): NoteSplitResult => {
    const reader = { ...readerOf(services, request), localize: localizerFor(request) }
    const { source, created, result } = transaction(() =>
      splitNote(library, reader, request.params.id, inputOf(request.body)),
    )
    // Without new notes nothing is announced, but the result is still returned. With two new
    // notes, three list items and a single tree change are published.
    if (created.length > 0) {
      realtime.publishNoteUpdated(source, reader.user)
      for (const note of [source, ...created]) library.publishListItem(reader.user, note)
      realtime.publishTreeChanged(source, 'tree-changed')
    }
    return { ...result, sourceNote: library.toResponse(reader.user, source) }
  })

  app.post<{ Params: { id: string; operationId: string } }>(
    '/notes/:id/split/:operationId/undo',
    { config: { scope: 'notes:write', invalidatesResponses: true } },
    (request) => {
      const reader = { ...readerOf(services, request), localize: localizerFor(request) }
      const { id, operationId } = request.params
      const { source, trashed } = transaction(() => undoSplit(library, reader, id, operationId))
      realtime.publishNoteUpdated(source, reader.user)
      library.publishListItem(reader.user, source)
      // Undoing puts the split-off notes into the trash, hence the same `true` as for a note
      // trashed by an update. A final deletion sends `false`.
      for (const note of trashed) realtime.publishNoteDeleted(note, reader.user, true)
      return { sourceNote: library.toResponse(reader.user, source) }
    },
  )

  app.delete<IdParams>('/notes/:id', forWriting, (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.id, 'maintain')
    transaction(() => deleteNote(db, note.id))
    // The note's own node is gone by now, so the message names its parent instead.
    realtime.publishNoteDeleted({ ...note, node: note.treeParent }, user, false)
    return { success: true }
  })
}

function createNote(library: NodeLibrary, user: SignedInUser, input: Input): StoredNote {
  const id = library.newNoteId(input)
  const { notebookId, ...fields } = noteFieldsOf(input)
  // For notes outside of folders, clients send the id of the space as `notebookId`.
  const isInWorkspace = !!library.db.prepare('SELECT 1 FROM workspaces WHERE id = ?').get(notebookId ?? '')
  // A space id sent as `notebookId` takes precedence over the `workspaceId` field.
  const workspaceId = isInWorkspace ? notebookId : textOf(input, 'workspaceId')
  const isRoot = !notebookId || notebookId === user.id || isInWorkspace
  // An explicit `parentId` wins over the folder. With `notebookId` 'n1' alone the key is
  // `notebookKey('n1')`; with the user's own id or a space id there is no parent, and the note
  // goes to the top level.
  const parentKey = textOf(input, 'parentId') ?? (isRoot ? undefined : notebookKey(notebookId))
  const parent = parentKey ? library.node(user, parentKey, 'write') : undefined
  const copyOf = idOf(input, 'copyOf')
  const origin = copyOf === undefined ? undefined : filesOfCopy(library, user, copyOf, fields.content ?? '')
  const location = library.locationForNewNode(user, parent, workspaceId)
  // Has to wait for the location, since the permission to import is checked there.
  if (input.isImport) library.access.requireTransferEnabled(user, location, 'import')
  // `id`, `origin` and the location come after the fields, so they override fields of the same
  // name from the request.
  return insertNote(library, user, { ...fields, id, origin, ...location })
}

/** The files that a copied note may use. The original may be deleted or inaccessible by now. */
function filesOfCopy(
  { db, access, find }: NodeLibrary,
  user: SignedInUser,
  noteId: string,
  text: string,
): InheritedFiles {
  // Uses `find` and a separate access check, so a missing or unreadable original leads to the
  // fallback instead of an error.
  const original = find(noteId)
  return original && access.may(user, 'read', original)
    ? inheritedFilesOf(db, original)
    : inheritedFilesFrom(text, findFilesShownIn(db, { noteId }))
}

/** Applies all changes of a request or none. Runs inside a transaction. */
function updateNote(library: NodeLibrary, user: SignedInUser, id: string, input: Input) {
  const { db, access } = library
  // Must be read before `library.note`, which may raise the version. Example: a client sends a new
  // title with version 7, and loading the note stores shared text as version 8. Since 7 was
  // current before, `saveText` receives 8 and sees no conflict. With `content` in the request, 7
  // is passed on.
  const versionBefore = findNoteHead(db, id)?.version
  const note = library.note(user, id, 'write')
  const { notebookId, ...fields } = noteFieldsOf(input)
  refuseIfLocked(note, input)
  // `library.note` may store text of the shared document, which a change of only the title doesn't conflict with.
  const isCurrent = fields.content === undefined && fields.version === versionBefore
  // Kept because `saveText` updates `note` in place, and the check after it needs the old text to
  // notice a change.
  const { content: previousContent } = note
  const outcome = saveText(library, user, note, fields, isCurrent ? note.version : fields.version)
  if (note.content !== previousContent && fields.isTrashed !== 0) refuseIfMovedAway(db, id)
  if (outcome === 'stale') {
    const message = {
      en: 'This note has been changed elsewhere in the meantime.',
      zh: '笔记已在其他地方被修改，请刷新后重试',
    }
    // Thrown before the metadata is saved, so a stale request changes neither title nor folder.
    // The current version tells the client what it has to catch up with.
    throw new HttpError(409, 'VERSION_CONFLICT', message, { currentVersion: note.version })
  }
  const isMoved =
    notebookId !== undefined && notebookId !== clientFolderId(note) && !isLegacyFolder(library, note, input)
  // Only a real transition counts: trashing a trashed note again does nothing, and a missing
  // `isTrashed` neither trashes nor restores.
  const isTrashed = !!fields.isTrashed && !note.isTrashed
  const isRestored = fields.isTrashed === 0 && !!note.isTrashed
  const isReordered = fields.sortOrder !== undefined && fields.sortOrder !== note.sortOrder
  // Write access is enough for text, but moving, trashing, restoring and reordering need more. A
  // refusal here also undoes the text saved above, because the transaction fails.
  if (isMoved || isTrashed || isRestored || isReordered) access.require(user, 'maintain', note)
  saveMetadata(db, note, fields)
  if (isMoved) {
    // The id of the note's own space means "outside of folders". It gives no target, and
    // `moveNode` then receives null as the parent.
    const target = notebookId === spaceIdOf(note) ? undefined : library.notebook(user, notebookId, 'write')
    library.checkMove(user, note, target)
    moveNode(db, note.node, target?.node ?? null)
  }
  if (isTrashed) trashNote(db, id)
  if (isRestored) restoreNote(db, id)
  // `note` was loaded before the move, so it still holds the former parent.
  const movedFrom = isMoved ? note.treeParent : undefined
  // Reuses the text, because reading it again takes as long as storing it.
  return {
    note: { ...note, ...findNoteHead(db, id) },
    isSaved: outcome === 'saved',
    isTrashed,
    movedFrom,
  }
}

/** Rejects text that was written offline (`unlessLocked`) if the note was locked in the meantime. */
function refuseIfLocked(note: StoredNote, { unlessLocked, content, isLocked }: Input): void {
  // A request that unlocks the note itself may change its text at the same time.
  const isEditable = !note.isLocked || isLocked === 0 || isLocked === false
  // Only different text is refused. A new title alone, or the same text sent again, passes even if
  // the note is locked.
  if (!unlessLocked || isEditable || content === undefined || content === note.content) return
  throw new HttpError(409, 'NOTE_LOCKED', {
    en: 'This note has been locked in the meantime.',
    zh: '笔记已被锁定，无法保存修改',
  })
}

/** Older clients send the first folder when they save a note outside of folders. Newer ones set `isMoved` for moves. */
function isLegacyFolder({ db }: NodeLibrary, note: StoredNote, input: Input): boolean {
  // A request with only a `notebookId` counts as a move. For a note outside of folders, a title
  // plus the id of the first open folder doesn't, unless `isMoved` is set.
  const hasText = input.content !== undefined || input.title !== undefined
  return (
    note.notebookId === null && hasText && !flagOf(input, 'isMoved') && input.notebookId === firstOpenFolder(db, note)
  )
}
