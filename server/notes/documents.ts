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
import { filesNamedIn } from '../files/fileUses'
import { currentClient, type Scheduler } from '../scheduling/scheduler'
import type { Access, Database, Gate, Right, Transaction } from '../types'
import { changesBy, createDocumentStore, hasMissingUpdates, hasSingleOrigin, restoredOf, textOf } from './documentStore'
import { isFastToApply, isFastToLoad, takesTooLong, tryChange } from './documentTrials'
import { hasMovedAway } from './movedNotes'
import { findNote, type StoredNote, saveText } from './notes'

/*
 * Markdown notes that several people write in at once. The document holds the text from the moment somebody joins it,
 * and only the server ever makes it, from the note's row. Pages send their changes here; the row follows at pauses, and
 * whenever somebody is about to read it (`settle`). A text that was saved any other way goes into the document
 * (`putText`), so that both always say the same.
 */

/** One connection, as far as shared notes are concerned. */
export interface DocumentClient {
  user: { id: string; username: string }
  /** What plain text calls a link without words of its own. */
  linkLabel?: string
  send<T extends 'y:update' | 'y:awareness' | 'error'>(type: T, message: RealtimeMessages[T]): void
}

/** A note that is open somewhere. */
interface OpenDocument {
  noteId: string
  /** Always what is stored. None: it has to be read again. */
  doc?: Y.Doc
  /** Of the document, in bytes, when it was read. */
  size: number
  awareness: Awareness
  /** Each with the cursors that are its own. */
  pages: Map<DocumentClient, Set<number>>
  linkLabel?: string
  /** What the row named when it was last written. */
  files: Set<string>
  /** What may take long is done in order, and this is the last of it. */
  work: Promise<unknown>
  /** How much of that is still to come. */
  ahead: number
}

interface Waiting {
  noteId: string
  page: DocumentClient
  update: Uint8Array
  /** It is known to fit into the document, and to be quick. */
  isTried?: boolean
  answer(refusal?: YjsRefusal): void
}

type Outcome = YjsRefusal | { changes?: Uint8Array } | 'untried'

export type NoteDocuments = ReturnType<typeof createNoteDocuments>

/** Changes of so many milliseconds are stored together: each transaction costs a flush of the disk. */
const storeEvery = 50
/** The row and all that follows from it are written anew at most so often while somebody types. */
const settleEvery = 2000
/** Notes that take long are written less often, so that the server has time for others. */
const shareOfTime = 20
/** No update may be larger. */
const maxSize = 2 ** 20
/** Bytes beyond its text with which a document is made anew when it is opened, and with which it takes no more. */
const maxHidden = { opened: 2 ** 20, written: 16 * 2 ** 20 }
/** Bytes of long documents that are open: of one account, and of all. Beyond them, pages save whole texts. */
const maxOpen = { own: 64 * 2 ** 20, all: 256 * 2 ** 20 }
const minCounted = 2 ** 20
/** Of one page in one note, which has a single one. */
const maxCursors = 10

export function createNoteDocuments({
  db,
  access,
  transaction,
  gate,
  turns,
}: {
  db: Database
  access: Access
  transaction: Transaction
  gate: Gate
  turns: Scheduler
}) {
  const store = createDocumentStore(db)
  const findFormat = db.prepare('SELECT contentFormat FROM notes WHERE id = ?').pluck()
  const openDocuments = new Map<string, OpenDocument>()
  let waiting: Waiting[] = []
  let storeTimer: NodeJS.Timeout | undefined
  let settleTimer: NodeJS.Timeout | undefined
  let settleDelay = settleEvery
  /** Notes whose rows have followed, with the last writer. */
  const untold = new Map<string, string>()
  let isClosed = false
  let tellStored = (_note: StoredNote, _writerId: string) => {}

  /** Why somebody can't take part, or write. Locked notes and those in the recycle bin take what was typed before. */
  function whyNot(noteId: string, user: DocumentClient['user'], right: Right): YjsRefusal | undefined {
    if (!gate.isOpen) return 'restoring'
    const note = access.noteThing(noteId)
    const { may } = access.of('notes')
    if (!note || !may(user, 'read', note)) return 'not_found'
    if (!may(user, right, note) || (right !== 'read' && hasMovedAway(db, noteId))) return 'forbidden'
    return findFormat.get(noteId) === 'markdown' ? undefined : 'other_format'
  }

  function openedOf(noteId: string): OpenDocument {
    const known = openDocuments.get(noteId)
    if (known) return known
    const awareness = new Awareness(new Y.Doc())
    const opened: OpenDocument = {
      noteId,
      size: 0,
      awareness,
      pages: new Map(),
      files: new Set(),
      work: Promise.resolve(),
      ahead: 0,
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

  function docOf(opened: OpenDocument): Y.Doc {
    const { noteId } = opened
    // A note that was deleted and came back has none yet.
    const lag = store.lagOf(noteId)
    if (!opened.doc || lag === undefined) {
      const content = findNote(db, noteId)?.content ?? ''
      if (lag === undefined) store.make(noteId, content)
      opened.doc = store.read(noteId) as Y.Doc
      opened.size = store.sizeOf(noteId).size
      opened.files = filesNamedIn(content)
    }
    if (typeof lag === 'number') followRow(opened, opened.doc, lag)
    return opened.doc
  }

  /** The note was saved in another way: what that has changed goes into the document, around what others write. */
  function followRow(opened: OpenDocument, doc: Y.Doc, restored: number): void {
    const { noteId } = opened
    const note = findNote(db, noteId)
    if (note?.contentFormat !== 'markdown') return
    function write(): void {
      const text = textOf(doc)
      for (const { from, to, insert } of textChanges(text.toString(), normalizeLineEndings(note?.content ?? ''))) {
        text.delete(from, to - from)
        text.insert(from, insert)
      }
      if (restored) restoredOf(doc).set('version', restored)
    }
    try {
      transaction(() => {
        const changes = store.write(doc, write)
        store.markFollowed(noteId)
        if (!changes) return
        store.add(noteId, changes)
        store.pack(noteId, doc)
        afterCommit(db, () => relay(opened, 'y:update', changes))
      })
    } catch (error) {
      opened.doc = undefined
      throw error
    }
  }

  /** Whoever opens long ones by the dozen would fill the memory. */
  function hasRoom(opened: OpenDocument, userId: string): boolean {
    const size = opened.doc ? 0 : store.sizeOf(opened.noteId).size
    if (size < minCounted) return true
    let own = size
    let all = size
    for (const { size: taken, doc, pages } of openDocuments.values()) {
      if (!doc || taken < minCounted) continue
      all += taken
      if ([...pages.keys()].some(({ user }) => user.id === userId)) own += taken
    }
    return own === size || (own <= maxOpen.own && all <= maxOpen.all)
  }

  const isReady = ({ doc, noteId }: OpenDocument) => doc !== undefined || isFastToLoad(store.updatesOf(noteId))

  /**
   * Tried beside the server's thread first. A document that takes too long is made anew from its note, which has its words;
   * so is one that holds much beside them, as long as nobody writes in it (`isFree`). Pages that still have words for the
   * old one find out, and bring them as a text.
   */
  async function makeReady(opened: OpenDocument, isFree = false): Promise<void> {
    const { noteId } = opened
    if (isReady(opened)) return
    const isFull = isFree && store.sizeOf(noteId).hidden > maxHidden.opened
    if (!isFull && !(await takesTooLong(store.updatesOf(noteId)))) return
    settle(noteId)
    if (store.writerAhead(noteId) === undefined) store.drop(noteId)
  }

  /** Work that waits for another thread. Gives why it could not be done, if so. */
  function inOrder(
    opened: OpenDocument,
    { id }: DocumentClient['user'],
    work: () => Promise<YjsRefusal | undefined>,
  ): Promise<YjsRefusal | undefined> {
    opened.ahead += 1
    const done = opened.work
      .then(() => (isClosed ? 'restoring' : currentClient.run(id, work)))
      .finally(() => {
        opened.ahead -= 1
        if (!isClosed) closeIfEmpty(opened)
      })
      .catch((error: unknown): YjsRefusal => {
        if (isClosed) return 'restoring'
        console.error('A shared note could not be opened or changed:', error)
        return 'server_error'
      })
    opened.work = done
    return done
  }

  function relay(
    opened: OpenDocument,
    type: 'y:update' | 'y:awareness',
    update: Uint8Array,
    except?: DocumentClient,
  ): void {
    const note = access.noteThing(opened.noteId)
    if (!note || opened.pages.size === 0) return
    const mayRead = access.readersOf(note)
    const message = { noteId: opened.noteId, update: Buffer.from(update).toString('base64') }
    for (const page of opened.pages.keys()) if (page !== except && mayRead(page.user.id)) page.send(type, message)
  }

  /** Answers with the whole document as one update, or with why there is none for this user. */
  function join(noteId: string, page: DocumentClient, answer: (joined: Uint8Array | YjsRefusal) => void): void {
    const { user } = page
    const refusal = whyNot(noteId, user, 'read')
    if (refusal) {
      answer(refusal)
      return
    }
    const opened = openedOf(noteId)
    if (!opened.pages.has(page)) opened.pages.set(page, new Set())
    function refuse(reason: YjsRefusal): void {
      leave(page, noteId)
      answer(reason)
    }
    function open(): void {
      // It may have left, or lost its right, while the document was tried.
      if (!opened.pages.has(page)) return
      const reason = whyNot(noteId, user, 'read') ?? (hasRoom(opened, user.id) ? undefined : 'too_large')
      if (reason) refuse(reason)
      else answer(Y.encodeStateAsUpdate(docOf(opened)))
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
    void inOrder(opened, user, async () => {
      await makeReady(opened, opened.pages.size === 1 && !waiting.some((change) => change.noteId === noteId))
      await turns.inTurn(user.id, open)
      return undefined
    }).then((reason) => reason && refuse(reason))
  }

  /** What the page lacks, which names what it has. */
  function missing(noteId: string, page: DocumentClient, stateVector: Uint8Array): Uint8Array | undefined {
    const opened = openDocuments.get(noteId)
    if (!opened?.pages.has(page) || !isReady(opened) || whyNot(noteId, page.user, 'read')) return undefined
    const doc = docOf(opened)
    const known = Y.decodeStateVector(stateVector)
    const isBehind = [...Y.decodeStateVector(Y.encodeStateVector(doc))].some(([id, at]) => (known.get(id) ?? 0) < at)
    return isBehind ? Y.encodeStateAsUpdate(doc, stateVector) : undefined
  }

  /** From one note, or from all when the line is gone. */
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
    if (opened.pages.size + opened.ahead > 0 || waiting.some(({ noteId }) => noteId === opened.noteId)) return
    settle(opened.noteId)
    tell(opened.noteId)
    opened.awareness.destroy()
    openDocuments.delete(opened.noteId)
  }

  /** Answers once the change is stored, or with the reason why it never will be. */
  function applyUpdate(noteId: string, page: DocumentClient, update: Uint8Array, answer: Waiting['answer']): void {
    const refusal = update.length > maxSize ? 'too_large' : whyNot(noteId, page.user, 'write')
    if (refusal) {
      answer(refusal)
      return
    }
    waiting.push({ noteId, page, update, answer })
    storeTimer ??= setTimeout(storeWaiting, storeEvery)
  }

  /** For a page whose line is blocked: takes what its document holds, and gives the whole one in return. */
  function exchange(
    noteId: string,
    user: DocumentClient['user'],
    update: Uint8Array,
    linkLabel?: string,
  ): Promise<Uint8Array<ArrayBufferLike> | YjsRefusal> {
    const page: DocumentClient = { user, linkLabel, send() {} }
    return new Promise<Uint8Array | YjsRefusal>((resolve) =>
      applyUpdate(noteId, page, update, (refusal) =>
        resolve(refusal ?? Y.encodeStateAsUpdate(docOf(openedOf(noteId)))),
      ),
    )
  }

  function storeWaiting(): void {
    clearTimeout(storeTimer)
    storeTimer = undefined
    const batch = waiting
    waiting = []
    let outcomes: Outcome[]
    try {
      outcomes = transaction(() => batch.map(take))
    } catch (error) {
      console.error('Shared notes could not be stored:', error)
      for (const { noteId } of batch) forget(noteId)
      outcomes = batch.map(() => 'server_error')
    }
    for (const [index, { noteId, page, answer }] of batch.entries()) {
      const outcome = outcomes[index] ?? 'server_error'
      const opened = openDocuments.get(noteId)
      if (outcome === 'untried') void tryFirst(batch[index] as Waiting)
      else if (typeof outcome === 'string') answer(outcome)
      else {
        if (opened && outcome.changes) relay(opened, 'y:update', outcome.changes, page)
        answer()
      }
    }
    if (outcomes.some((outcome) => typeof outcome === 'object' && outcome.changes)) settleLater()
    for (const { noteId } of batch) {
      const opened = openDocuments.get(noteId)
      if (opened) closeIfEmpty(opened)
    }
  }

  function forget(noteId: string): void {
    const opened = openDocuments.get(noteId)
    if (opened) opened.doc = undefined
  }

  /** Each meets what the one before has left. What people type meanwhile doesn't wait for it. */
  async function tryFirst(change: Waiting): Promise<void> {
    const { noteId, page, update, answer } = change
    const opened = openedOf(noteId)
    const refusal = await inOrder(opened, page.user, async () => {
      await makeReady(opened)
      if (store.sizeOf(noteId).hidden + update.length > maxHidden.written) return 'too_large'
      const isSure = await turns.inTurn(page.user.id, () => isFastToApply(docOf(opened), update))
      const found = isSure ? undefined : await tryChange(store.updatesOf(noteId), update)
      if (found) return found
      await turns.inTurn(page.user.id, () => {
        waiting.push({ ...change, isTried: true })
        storeWaiting()
      })
      return undefined
    })
    if (refusal) answer(refusal)
  }

  /** Inside a transaction. */
  function take({ noteId, page, update, isTried }: Waiting): Outcome {
    // It may have gone, or the right to write in it, while the change waited.
    const refusal = whyNot(noteId, page.user, 'write')
    if (refusal) return refusal
    const opened = openedOf(noteId)
    if (!isTried && !isReady(opened)) return 'untried'
    const doc = docOf(opened)
    if (!isTried && !isFastToApply(doc, update)) return 'untried'
    const writer = store.writerAhead(noteId)
    if (writer !== undefined && writer !== page.user.id && namesNewFiles(opened, doc)) settle(noteId)
    let changes: Uint8Array | undefined
    try {
      changes = changesBy(doc, () => Y.applyUpdate(doc, update))
    } catch {
      opened.doc = undefined
      return 'invalid_update'
    }
    // The document may have begun anew since the change was tried.
    if (!hasSingleOrigin(doc) || hasMissingUpdates(doc)) {
      opened.doc = undefined
      return hasSingleOrigin(doc) ? 'incomplete' : 'other_history'
    }
    if (!changes) return {}
    if (!hasRoomInNote(noteId, doc)) {
      opened.doc = undefined
      return 'too_large'
    }
    store.add(noteId, changes)
    store.markAhead(noteId, page.user.id)
    opened.linkLabel = page.linkLabel
    return { changes }
  }

  /** As when the text is saved: what is taken here has to fit into the note's row. */
  function hasRoomInNote(noteId: string, doc: Y.Doc): boolean {
    const text = textOf(doc)
    return text.length <= maxNoteText || fitsNote(text.toString(), findNote(db, noteId)?.content)
  }

  /**
   * A file counts in a note when whoever stores the text may read it. What one writer has put in is therefore stored
   * under that name before another writes on.
   */
  function namesNewFiles(opened: OpenDocument, doc: Y.Doc): boolean {
    return [...filesNamedIn(textOf(doc).toString())].some((id) => !opened.files.has(id))
  }

  function settleLater(): void {
    settleTimer ??= setTimeout(() => {
      settleTimer = undefined
      const start = performance.now()
      settle()
      settleDelay = Math.max(settleEvery, (performance.now() - start) * shareOfTime)
      for (const noteId of untold.keys()) tell(noteId)
    }, settleDelay)
  }

  /** No more often than that, or pages that fetch what they hear of would have every key written to the row. */
  function tell(noteId: string): void {
    const writerId = untold.get(noteId)
    const note = writerId === undefined ? undefined : findNote(db, noteId)
    untold.delete(noteId)
    if (note) tellStored(note, writerId ?? '')
  }

  /**
   * Before a note's row is read, or many rows are: writes there what its document is ahead. Whoever reads gets the older
   * text if that fails, and can't save it; nothing is lost, and it is tried again.
   */
  function settle(noteId?: string): void {
    const ahead = noteId === undefined ? store.notesAhead() : [noteId]
    for (const id of ahead) {
      if (store.writerAhead(id) === undefined) continue
      try {
        transaction(() => settleNote(id))
      } catch (error) {
        console.error('The text of a shared note could not be stored:', error)
        settleLater()
      }
    }
  }

  /** Inside a transaction. */
  function settleNote(noteId: string): void {
    const writerId = store.writerAhead(noteId) ?? ''
    const note = findNote(db, noteId)
    const opened = openDocuments.get(noteId)
    const doc = opened ? docOf(opened) : store.read(noteId)
    store.markSettled(noteId)
    if (!note || !doc) return
    const content = textOf(doc).toString()
    const fields = { content, contentText: markdownToPlainText(content, opened?.linkLabel) }
    const save = saveText(
      { db, access, documents: { putText() {}, settle() {} } },
      { id: writerId },
      note,
      fields,
      note.version,
    )
    store.pack(noteId, doc)
    // A transaction that fails takes this back, too.
    afterCommit(db, () => {
      if (opened) opened.files = filesNamedIn(content)
    })
    if (save !== 'saved') return
    afterCommit(db, () => {
      untold.set(noteId, writerId)
      settleLater()
    })
  }

  /**
   * In the transaction that saves a note's text: its document says the same from then on, and so do open pages. One that
   * nobody has open follows when it is opened.
   */
  function putText({ id, contentFormat, version }: StoredNote, isRestored = false): void {
    // Whoever saves has read the row. What it still lacks would be taken for deleted.
    if (store.writerAhead(id) !== undefined) throw new Error(`Words of a shared note are not in its row yet: ${id}`)
    if (contentFormat !== 'markdown' || !store.markBehind(id, isRestored ? version : 0)) return
    afterCommit(db, () => {
      const opened = openDocuments.get(id)
      if (opened?.doc) docOf(opened)
    })
  }

  function shareCursor(noteId: string, page: DocumentClient, update: Uint8Array): void {
    const opened = openDocuments.get(noteId)
    const known = opened?.pages.get(page)
    if (!opened || !known || known.size >= maxCursors || whyNot(noteId, page.user, 'read')) return
    const { id, username: name } = page.user
    // A page may say where its cursor is, never whose it is.
    const user = { id, name, color: awarenessUserColor(id), colorLight: awarenessUserColor(id, 0.25) }
    const own = modifyAwarenessUpdate(update, (state) => state && { ...state, user })
    applyAwarenessUpdate(opened.awareness, own, page)
  }

  function cursorsIn(noteId: string): Uint8Array | undefined {
    const { awareness } = openDocuments.get(noteId) ?? {}
    return awareness?.states.size ? encodeAwarenessUpdate(awareness, [...awareness.states.keys()]) : undefined
  }

  /** The note is no Markdown any more. Its document stays, for words that somebody still has on a device. */
  function release(noteId: string): void {
    const opened = openDocuments.get(noteId)
    if (!opened || findFormat.get(noteId) === 'markdown') return
    const pages = [...opened.pages.keys()]
    opened.pages.clear()
    closeIfEmpty(opened)
    for (const page of pages) page.send('error', { noteId, code: 'other_format' })
  }

  /** Before the database is closed or exchanged. */
  function close(): void {
    if (waiting.length > 0) storeWaiting()
    settle()
    isClosed = true
    clearTimeout(settleTimer)
    for (const { awareness } of openDocuments.values()) awareness.destroy()
    openDocuments.clear()
  }

  return {
    join,
    missing,
    leave,
    applyUpdate,
    exchange,
    putText,
    settle,
    shareCursor,
    cursorsIn,
    release,
    close,
    /** Who tells others that a note's row has followed its document. */
    onStored(tell: typeof tellStored) {
      tellStored = tell
    },
  }
}
