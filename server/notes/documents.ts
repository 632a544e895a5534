import {
  Awareness,
  applyAwarenessUpdate,
  encodeAwarenessUpdate,
  modifyAwarenessUpdate,
  removeAwarenessStates,
} from 'y-protocols/awareness'
import * as Y from 'yjs'
import type { RealtimeMessages, YjsRefusal } from '@/api/realtime'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { fitsNote, maxNoteText } from '@/content/noteLimits'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { textChanges } from '@/lib/textChanges'
import { awarenessUserColor } from '@/lib/userColor'
import { afterCommit } from '../data/db'
import { fileIdsIn } from '../files/fileUses'
import { currentClient, type Scheduler } from '../scheduling/scheduler'
import type { Access, Database, Gate, Right, Transaction } from '../types'
import {
  changesBy,
  createDocumentStore,
  hasMissingUpdates,
  hasSingleOrigin,
  restoredOf,
  sharedTextOf,
} from './documentStore'
import { isFastToApply, isFastToLoad, takesTooLongToLoad, tryChange } from './documentTrials'
import { hasMovedAway } from './movedNotes'
import { findNote, type StoredNote, saveText } from './notes'

/*
 * Collaborative editing with Yjs. The server creates a note's document from its row; pages never do. The row is updated
 * at pauses and before it is read (`flush`); texts saved without Yjs are merged into the document (`mergeSavedText`).
 */

export interface DocumentClient {
  user: { id: string; username: string }
  /** In plain text, the title of links without one, in the user's language. */
  linkLabel?: string
  send<T extends 'y:update' | 'y:awareness' | 'error'>(type: T, message: RealtimeMessages[T]): void
}

interface OpenDocument {
  noteId: string
  /** Equal to the stored document. undefined: must be loaded. */
  doc?: Y.Doc
  /** Stored bytes when it was loaded. */
  size: number
  awareness: Awareness
  /** The connected pages, each with the Yjs client ids of its cursors. */
  pages: Map<DocumentClient, Set<number>>
  linkLabel?: string
  /** Ids of the files in the row's text. */
  files: Set<string>
  /** The last task of the queue for slow work (`runInOrder`). */
  lastTask: Promise<unknown>
  pendingTasks: number
}

interface QueuedUpdate {
  noteId: string
  page: DocumentClient
  update: Uint8Array
  /** The worker thread has applied it without problems. */
  isTested?: boolean
  answer(refusal?: YjsRefusal): void
}

/** 'untested': the update must be tested in the worker thread first. */
type Outcome = YjsRefusal | { changes?: Uint8Array } | 'untested'

export type NoteDocuments = ReturnType<typeof createNoteDocuments>

/** Milliseconds. Updates that arrive within this time share a transaction, since each one flushes the disk. */
const storeDelay = 50
/** Minimum milliseconds between two updates of rows, with their search index and history, while users type. */
const flushInterval = 2000
/** After updating rows, the server waits 20 times as long as that took: it uses at most 5 % of the time for it. */
const pauseFactor = 20
/** Bytes of one update. */
const maxUpdateSize = 2 ** 20
/** Bytes beside the text. Above `opened`, a document is rebuilt when opened; above `written`, it refuses updates. */
const maxHidden = { opened: 2 ** 20, written: 16 * 2 ** 20 }
/** Bytes of open documents, per account and in all. Above that, pages can't open more and save whole texts instead. */
const maxOpenSize = { perUser: 64 * 2 ** 20, total: 256 * 2 ** 20 }
/** Bytes. Smaller documents don't count. */
const minCounted = 2 ** 20
/** Cursors per page and note. Pages normally have one. */
const maxCursors = 10

export function createNoteDocuments({
  db,
  access,
  transaction,
  gate,
  scheduler,
}: {
  db: Database
  access: Access
  transaction: Transaction
  gate: Gate
  scheduler: Scheduler
}) {
  const store = createDocumentStore(db)
  const findFormat = db.prepare('SELECT contentFormat FROM notes WHERE id = ?').pluck()
  const openDocuments = new Map<string, OpenDocument>()
  let queuedUpdates: QueuedUpdate[] = []
  let storeTimer: NodeJS.Timeout | undefined
  let flushTimer: NodeJS.Timeout | undefined
  let flushDelay = flushInterval
  /** Notes whose rows were updated, but not published yet, with the last author. */
  const unpublished = new Map<string, string>()
  let isClosed = false
  let notifyStored = (_note: StoredNote, _writerId: string) => {}

  /** Notes that are locked or in the recycle bin still accept updates, because these may have been typed before. */
  function yjsRefusal(noteId: string, user: DocumentClient['user'], right: Right): YjsRefusal | undefined {
    if (!gate.isOpen) return 'restoring'
    const note = access.noteResource(noteId)
    const { may } = access.forFeature('notes')
    if (!note || !may(user, 'read', note)) return 'not_found'
    if (!may(user, right, note) || (right !== 'read' && hasMovedAway(db, noteId))) return 'forbidden'
    return findFormat.get(noteId) === 'markdown' ? undefined : 'other_format'
  }

  function getOpenDocument(noteId: string): OpenDocument {
    const existing = openDocuments.get(noteId)
    if (existing) return existing
    const awareness = new Awareness(new Y.Doc())
    const opened: OpenDocument = {
      noteId,
      size: 0,
      awareness,
      pages: new Map(),
      files: new Set(),
      lastTask: Promise.resolve(),
      pendingTasks: 0,
    }
    opened.awareness.setLocalState(null)
    opened.awareness.on('update', ({ added, updated, removed }: Record<string, readonly number[]>, origin: unknown) => {
      const cursors = [...(added ?? []), ...(updated ?? []), ...(removed ?? [])]
      const page = origin as DocumentClient
      for (const id of cursors) opened.pages.get(page)?.add(id)
      relay(opened, 'y:awareness', encodeAwarenessUpdate(opened.awareness, cursors), page)
    })
    openDocuments.set(noteId, opened)
    return opened
  }

  function loadDoc(opened: OpenDocument): Y.Doc {
    const { noteId } = opened
    // The stored document is deleted with its note. A restored note gets a new one.
    const lag = store.lagOf(noteId)
    if (!opened.doc || lag === undefined) {
      const content = findNote(db, noteId)?.content ?? ''
      if (lag === undefined) store.create(noteId, content)
      opened.doc = store.read(noteId) as Y.Doc
      opened.size = store.sizeOf(noteId).size
      opened.files = fileIdsIn(content)
    }
    if (typeof lag === 'number') mergeRowText(opened, opened.doc, lag)
    return opened.doc
  }

  /** Merges a text that was saved to the row into the document. Concurrent typing stays. */
  function mergeRowText(opened: OpenDocument, doc: Y.Doc, restored: number): void {
    const { noteId } = opened
    const note = findNote(db, noteId)
    if (note?.contentFormat !== 'markdown') return
    function write(): void {
      const text = sharedTextOf(doc)
      for (const { from, to, insert } of textChanges(text.toString(), normalizeLineEndings(note?.content ?? ''))) {
        text.delete(from, to - from)
        text.insert(from, insert)
      }
      if (restored) restoredOf(doc).set('version', restored)
    }
    try {
      transaction(() => {
        const changes = store.write(doc, write)
        store.markCaughtUp(noteId)
        if (!changes) return
        store.addUpdate(noteId, changes)
        store.packIfNeeded(noteId, doc)
        afterCommit(db, () => relay(opened, 'y:update', changes))
      })
    } catch (error) {
      opened.doc = undefined
      throw error
    }
  }

  /** Checks the limits of `maxOpenSize`. An account may always open one document. */
  function fitsMemory(opened: OpenDocument, userId: string): boolean {
    const size = opened.doc ? 0 : store.sizeOf(opened.noteId).size
    if (size < minCounted) return true
    let userSize = size
    let totalSize = size
    for (const { size: openSize, doc, pages } of openDocuments.values()) {
      if (!doc || openSize < minCounted) continue
      totalSize += openSize
      if ([...pages.keys()].some(({ user }) => user.id === userId)) userSize += openSize
    }
    return userSize === size || (userSize <= maxOpenSize.perUser && totalSize <= maxOpenSize.total)
  }

  const isReady = ({ doc, noteId }: OpenDocument) => doc !== undefined || isFastToLoad(store.updatesOf(noteId))

  /**
   * Tests in a worker thread how long the document takes to load. If that is too long, or if it is unused and contains
   * much hidden data, it is deleted and created again from the note's row. Pages with updates for the old document get
   * the error `other_history`, and send their text instead.
   */
  async function makeReady(opened: OpenDocument, isUnused = false): Promise<void> {
    const { noteId } = opened
    if (isReady(opened)) return
    const isFull = isUnused && store.sizeOf(noteId).hidden > maxHidden.opened
    if (!isFull && !(await takesTooLongToLoad(store.updatesOf(noteId)))) return
    flush(noteId)
    if (store.unflushedWriter(noteId) === undefined) store.drop(noteId)
  }

  /** Queues work that waits for the worker thread. Resolves with the reason if it fails. */
  function runInOrder(
    opened: OpenDocument,
    { id }: DocumentClient['user'],
    work: () => Promise<YjsRefusal | undefined>,
  ): Promise<YjsRefusal | undefined> {
    opened.pendingTasks += 1
    const done = opened.lastTask
      .then(() => (isClosed ? 'restoring' : currentClient.run(id, work)))
      .finally(() => {
        opened.pendingTasks -= 1
        if (!isClosed) closeIfEmpty(opened)
      })
      .catch((error: unknown): YjsRefusal => {
        if (isClosed) return 'restoring'
        console.error('A shared note could not be opened or changed:', error)
        return 'server_error'
      })
    opened.lastTask = done
    return done
  }

  /** Sends an update to the other pages whose users may read the note. */
  function relay(
    opened: OpenDocument,
    type: 'y:update' | 'y:awareness',
    update: Uint8Array,
    except?: DocumentClient,
  ): void {
    const note = access.noteResource(opened.noteId)
    if (!note || opened.pages.size === 0) return
    const mayRead = access.readersOf(note)
    const message = { noteId: opened.noteId, update: Buffer.from(update).toString('base64') }
    for (const page of opened.pages.keys()) if (page !== except && mayRead(page.user.id)) page.send(type, message)
  }

  /** Calls `answer` with the whole document as one update, or with the reason for a refusal. */
  function join(noteId: string, page: DocumentClient, answer: (joined: Uint8Array | YjsRefusal) => void): void {
    const { user } = page
    const refusal = yjsRefusal(noteId, user, 'read')
    if (refusal) {
      answer(refusal)
      return
    }
    const opened = getOpenDocument(noteId)
    if (!opened.pages.has(page)) opened.pages.set(page, new Set())
    function refuse(reason: YjsRefusal): void {
      leave(page, noteId)
      answer(reason)
    }
    function open(): void {
      // The page may have left, or its user lost the right, during the test in the worker thread.
      if (!opened.pages.has(page)) return
      const reason = yjsRefusal(noteId, user, 'read') ?? (fitsMemory(opened, user.id) ? undefined : 'too_large')
      if (reason) refuse(reason)
      else answer(Y.encodeStateAsUpdate(loadDoc(opened)))
    }
    try {
      if (isReady(opened)) {
        open()
        return
      }
    } catch (error) {
      console.error('A shared note could not be opened:', error)
      refuse('server_error')
      return
    }
    void runInOrder(opened, user, async () => {
      await makeReady(opened, opened.pages.size === 1 && !queuedUpdates.some((change) => change.noteId === noteId))
      await scheduler.runTask(user.id, open)
      return undefined
    }).then((reason) => reason && refuse(reason))
  }

  /** The updates that a page with this state vector lacks. undefined: none. */
  function missingUpdates(noteId: string, page: DocumentClient, stateVector: Uint8Array): Uint8Array | undefined {
    const opened = openDocuments.get(noteId)
    if (!opened?.pages.has(page) || !isReady(opened) || yjsRefusal(noteId, page.user, 'read')) return undefined
    const doc = loadDoc(opened)
    const pageState = Y.decodeStateVector(stateVector)
    const isBehind = [...Y.decodeStateVector(Y.encodeStateVector(doc))].some(
      ([id, clock]) => (pageState.get(id) ?? 0) < clock,
    )
    return isBehind ? Y.encodeStateAsUpdate(doc, stateVector) : undefined
  }

  /** Without `noteId`: the connection was closed, so the page leaves all notes. */
  function leave(page: DocumentClient, noteId?: string): void {
    for (const opened of [...openDocuments.values()]) {
      if (noteId !== undefined && opened.noteId !== noteId) continue
      const cursors = opened.pages.get(page)
      if (!cursors) continue
      opened.pages.delete(page)
      removeAwarenessStates(opened.awareness, [...cursors], null)
      closeIfEmpty(opened)
    }
  }

  function closeIfEmpty(opened: OpenDocument): void {
    if (opened.pages.size + opened.pendingTasks > 0 || queuedUpdates.some(({ noteId }) => noteId === opened.noteId))
      return
    flush(opened.noteId)
    publishStored(opened.noteId)
    opened.awareness.destroy()
    openDocuments.delete(opened.noteId)
  }

  /** Calls `answer` when the update is stored, or with the reason for a refusal. */
  function applyUpdate(noteId: string, page: DocumentClient, update: Uint8Array, answer: QueuedUpdate['answer']): void {
    const refusal = update.length > maxUpdateSize ? 'too_large' : yjsRefusal(noteId, page.user, 'write')
    if (refusal) {
      answer(refusal)
      return
    }
    queuedUpdates.push({ noteId, page, update, answer })
    storeTimer ??= setTimeout(storeQueued, storeDelay)
  }

  /** For pages without a realtime connection: stores their update and resolves with the whole document. */
  function exchange(
    noteId: string,
    user: DocumentClient['user'],
    update: Uint8Array,
    linkLabel?: string,
  ): Promise<Uint8Array<ArrayBufferLike> | YjsRefusal> {
    const page: DocumentClient = { user, linkLabel, send() {} }
    return new Promise<Uint8Array | YjsRefusal>((resolve) =>
      applyUpdate(noteId, page, update, (refusal) =>
        resolve(refusal ?? Y.encodeStateAsUpdate(loadDoc(getOpenDocument(noteId)))),
      ),
    )
  }

  function storeQueued(): void {
    clearTimeout(storeTimer)
    storeTimer = undefined
    const batch = queuedUpdates
    queuedUpdates = []
    let outcomes: Outcome[]
    try {
      outcomes = transaction(() => batch.map(applyQueued))
    } catch (error) {
      console.error('Shared notes could not be stored:', error)
      for (const { noteId } of batch) unload(noteId)
      outcomes = batch.map(() => 'server_error')
    }
    for (const [index, { noteId, page, answer }] of batch.entries()) {
      const outcome = outcomes[index] ?? 'server_error'
      const opened = openDocuments.get(noteId)
      if (outcome === 'untested') void testThenApply(batch[index] as QueuedUpdate)
      else if (typeof outcome === 'string') answer(outcome)
      else {
        if (opened && outcome.changes) relay(opened, 'y:update', outcome.changes, page)
        answer()
      }
    }
    if (outcomes.some((outcome) => typeof outcome === 'object' && outcome.changes)) scheduleFlush()
    for (const { noteId } of batch) {
      const opened = openDocuments.get(noteId)
      if (opened) closeIfEmpty(opened)
    }
  }

  function unload(noteId: string): void {
    const opened = openDocuments.get(noteId)
    if (opened) opened.doc = undefined
  }

  /** Tests an update in the worker thread before it is applied. Fast updates of other pages don't wait for that. */
  async function testThenApply(change: QueuedUpdate): Promise<void> {
    const { noteId, page, update, answer } = change
    const opened = getOpenDocument(noteId)
    const refusal = await runInOrder(opened, page.user, async () => {
      await makeReady(opened)
      if (store.sizeOf(noteId).hidden + update.length > maxHidden.written) return 'too_large'
      const isFast = await scheduler.runTask(page.user.id, () => isFastToApply(loadDoc(opened), update))
      const reason = isFast ? undefined : await tryChange(store.updatesOf(noteId), update)
      if (reason) return reason
      await scheduler.runTask(page.user.id, () => {
        queuedUpdates.push({ ...change, isTested: true })
        storeQueued()
      })
      return undefined
    })
    if (refusal) answer(refusal)
  }

  /** Call inside a transaction. */
  function applyQueued({ noteId, page, update, isTested }: QueuedUpdate): Outcome {
    // The note may have been deleted, or the right withdrawn, while the update was queued.
    const refusal = yjsRefusal(noteId, page.user, 'write')
    if (refusal) return refusal
    const opened = getOpenDocument(noteId)
    if (!isTested && !isReady(opened)) return 'untested'
    const doc = loadDoc(opened)
    if (!isTested && !isFastToApply(doc, update)) return 'untested'
    const writer = store.unflushedWriter(noteId)
    if (writer !== undefined && writer !== page.user.id && hasNewFiles(opened, doc)) flush(noteId)
    let changes: Uint8Array | undefined
    try {
      changes = changesBy(doc, () => Y.applyUpdate(doc, update))
    } catch {
      opened.doc = undefined
      return 'invalid_update'
    }
    // The document may have been rebuilt since the update was tested.
    if (!hasSingleOrigin(doc) || hasMissingUpdates(doc)) {
      opened.doc = undefined
      return hasSingleOrigin(doc) ? 'incomplete' : 'other_history'
    }
    if (!changes) return {}
    if (!fitsRow(noteId, doc)) {
      opened.doc = undefined
      return 'too_large'
    }
    store.addUpdate(noteId, changes)
    store.markUnflushed(noteId, page.user.id)
    opened.linkLabel = page.linkLabel
    return { changes }
  }

  /** The same limit as for texts that are saved to the row. */
  function fitsRow(noteId: string, doc: Y.Doc): boolean {
    const text = sharedTextOf(doc)
    return text.length <= maxNoteText || fitsNote(text.toString(), findNote(db, noteId)?.content)
  }

  /** A note only shows files that its author may read: with new ones, the row is saved before an update by others. */
  function hasNewFiles(opened: OpenDocument, doc: Y.Doc): boolean {
    return [...fileIdsIn(sharedTextOf(doc).toString())].some((id) => !opened.files.has(id))
  }

  function scheduleFlush(): void {
    flushTimer ??= setTimeout(() => {
      flushTimer = undefined
      const start = performance.now()
      flush()
      flushDelay = Math.max(flushInterval, (performance.now() - start) * pauseFactor)
      for (const noteId of unpublished.keys()) publishStored(noteId)
    }, flushDelay)
  }

  /** Not called for each update: pages then fetch the note, which flushes its document. */
  function publishStored(noteId: string): void {
    const writerId = unpublished.get(noteId)
    const note = writerId === undefined ? undefined : findNote(db, noteId)
    unpublished.delete(noteId)
    if (note) notifyStored(note, writerId ?? '')
  }

  /**
   * Writes newer document texts to the rows of their notes. Call before reading one row, or all rows (no `noteId`).
   * Failures are retried; until then, readers get the older text, and `mergeSavedText` refuses to save over it.
   */
  function flush(noteId?: string): void {
    const noteIds = noteId === undefined ? store.unflushedNotes() : [noteId]
    for (const id of noteIds) {
      if (store.unflushedWriter(id) === undefined) continue
      try {
        transaction(() => flushNote(id))
      } catch (error) {
        console.error('The text of a shared note could not be stored:', error)
        scheduleFlush()
      }
    }
  }

  /** Call inside a transaction. */
  function flushNote(noteId: string): void {
    const writerId = store.unflushedWriter(noteId) ?? ''
    const note = findNote(db, noteId)
    const opened = openDocuments.get(noteId)
    const doc = opened ? loadDoc(opened) : store.read(noteId)
    store.markFlushed(noteId)
    if (!note || !doc) return
    const content = sharedTextOf(doc).toString()
    const fields = { content, contentText: markdownToPlainText(content, opened?.linkLabel) }
    const save = saveText(
      { db, access, documents: { mergeSavedText() {}, flush() {} } },
      { id: writerId },
      note,
      fields,
      note.version,
    )
    store.packIfNeeded(noteId, doc)
    // Only after the commit: the transaction may still fail.
    afterCommit(db, () => {
      if (opened) opened.files = fileIdsIn(content)
    })
    if (save !== 'saved') return
    afterCommit(db, () => {
      unpublished.set(noteId, writerId)
      scheduleFlush()
    })
  }

  /** Call in the transaction that saves a text. Open documents are updated after the commit, others when opened. */
  function mergeSavedText({ id, contentFormat, version }: StoredNote, isRestored = false): void {
    // The saved text is based on the row. Document text that the row still lacks would be deleted.
    if (store.unflushedWriter(id) !== undefined)
      throw new Error(`The row of a shared note lacks text of its document: ${id}`)
    if (contentFormat !== 'markdown' || !store.markBehind(id, isRestored ? version : 0)) return
    afterCommit(db, () => {
      const opened = openDocuments.get(id)
      if (opened?.doc) loadDoc(opened)
    })
  }

  function shareCursor(noteId: string, page: DocumentClient, update: Uint8Array): void {
    const opened = openDocuments.get(noteId)
    const cursors = opened?.pages.get(page)
    if (!opened || !cursors || cursors.size >= maxCursors || yjsRefusal(noteId, page.user, 'read')) return
    const { id, username: name } = page.user
    // Names and colours come from the account, not from the page.
    const user = { id, name, color: awarenessUserColor(id), colorLight: awarenessUserColor(id, 0.25) }
    const verifiedUpdate = modifyAwarenessUpdate(update, (state) => state && { ...state, user })
    applyAwarenessUpdate(opened.awareness, verifiedUpdate, page)
  }

  function cursorsIn(noteId: string): Uint8Array | undefined {
    const { awareness } = openDocuments.get(noteId) ?? {}
    return awareness?.states.size ? encodeAwarenessUpdate(awareness, [...awareness.states.keys()]) : undefined
  }

  /** The stored document stays: if the note becomes Markdown again, unsent updates still merge. */
  function closeIfConverted(noteId: string): void {
    const opened = openDocuments.get(noteId)
    if (!opened || findFormat.get(noteId) === 'markdown') return
    const pages = [...opened.pages.keys()]
    opened.pages.clear()
    closeIfEmpty(opened)
    for (const page of pages) page.send('error', { noteId, code: 'other_format' })
  }

  /** Call before the database is closed or replaced. */
  function close(): void {
    if (queuedUpdates.length > 0) storeQueued()
    flush()
    isClosed = true
    clearTimeout(flushTimer)
    for (const { awareness } of openDocuments.values()) awareness.destroy()
    openDocuments.clear()
  }

  return {
    join,
    missingUpdates,
    leave,
    applyUpdate,
    exchange,
    mergeSavedText,
    flush,
    shareCursor,
    cursorsIn,
    closeIfConverted,
    close,
    /** Sets the listener for rows that were updated from their document. */
    onStored(listener: typeof notifyStored) {
      notifyStored = listener
    },
  }
}
