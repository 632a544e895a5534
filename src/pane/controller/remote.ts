import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { NoteListPatch } from '@/api/realtime'
import { isWritableNote, type Note, type NoteListItem } from '@/api/records'
import { isNewerNoteVersion } from '@/editor/saveContract'
import { findHalfWord, type HalfWord } from '@/editor/titleDraft'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { closeNote } from '@/notes/commands/openNote'
import { applyLargeRichTextPolicy } from '@/notes/largeNotePolicy'
import {
  ancestryOf,
  type ConflictResolvedDetail,
  clearDraft,
  confirmNoteSave,
  countQueuedWrites,
  descendsFrom,
  getOfflineSnapshot,
  hasLeftQueue,
  hasUnresolvedLocalEdits,
  isFeatureDisabledItem,
  isOtherFormat,
  isTextQueued,
  loadOfflineQueue,
  mergeNoteTitle,
  mergeTitleWithUnsent,
  pageId,
  recordVersionConflict,
  rememberSentText,
  rememberServerText,
  saveTypedTitle,
  setMergeBaseToShown,
  subscribeOfflineQueue,
  traceStep,
} from '@/offline'
import { toast } from '@/shell/feedback'
import type { NoteTab } from '@/shell/store'
import { isImeComposing, waitForImeComposition } from './caret'
import { rebaseOntoNewFormat, saveAgain, saveUpdate } from './save'
import {
  allSessions,
  draftOf,
  isTextOfNote,
  type NoteSession,
  readSnapshot,
  readUncommittedText,
  reportSyncStatus,
  type StoreAccess,
} from './state'

/*
 * Changes made elsewhere: on another device, in another window, by the offline queue. They reach the note on screen
 * unless somebody is writing in it.
 */

const rowFields = [
  'title',
  'contentText',
  'updatedAt',
  'version',
  'isPinned',
  'isFavorite',
  'isLocked',
  'isTrashed',
  'notebookId',
  'workspaceId',
  'contentFormat',
] as const

const tabFields = ['title', 'updatedAt', 'contentFormat', 'isLocked', 'isTrashed', 'notebookId'] as const
const placeAndFlags = ['isPinned', 'isFavorite', 'isLocked', 'isTrashed', 'notebookId', 'workspaceId'] as const
const deliveryTimeout = 2000
/** One bad moment is not worth a word. */
const silentLooks = 3
/** For a message that stays until somebody closes it. */
const untilRead = 0

/** A row of any note has changed on the server. */
export function showListedNote({ actions }: StoreAccess, note: NoteListPatch): void {
  actions.updateNoteInList({ id: note.id, ...pickGiven<Partial<NoteListItem>>(note, rowFields) })
  actions.updateNoteTab({ id: note.id, ...pickGiven<Partial<NoteTab>>(note, tabFields) })
}

function pickGiven<T extends object>(record: object, names: readonly string[]): T {
  return Object.fromEntries(
    Object.entries(record).filter(([name, value]) => names.includes(name) && value !== undefined),
  ) as T
}

/** The same for the note on screen: place and flags come straight from the row, text only if nobody is writing. */
export function followListedNote(session: NoteSession, listed: NoteListPatch): void {
  if (!session.isShown || listed.id !== session.noteId) return
  showFields(session, pickGiven<Partial<Note>>(listed, placeAndFlags))
  if (!isNewerNoteVersion(session.note, listed)) return
  if (session.shared) session.shared.takeVersion(listed)
  else void takeNewerVersion(session)
}

/**
 * The note's name, once the server has told of one: what its writer has added to it, and the server hasn't got yet, goes with
 * it. Its version must not pass for a name that lacks the words of others.
 */
export function showServerTitle(session: NoteSession, { title, version }: Pick<Note, 'title' | 'version'>): string {
  const { note, unsaved } = session
  // Names from a list, and those of an earlier visit, may still wait.
  if (!unsaved) return mergeTitleWithUnsent({ id: note.id, title, version }, title)
  const joined = mergeNoteTitle({ id: note.id, title }, note.title, ancestryOf(note.id, note.version)) ?? note.title
  session.unsaved = { ...unsaved, title: joined }
  if (joined === title && unsaved.isTitleAlone && !session.isSaving) {
    // The offline queue has brought it there.
    session.unsaved = null
    saveTypedTitle(draftOf(note, { ...note, title }), false)
    reportSyncStatus(session, 'saved')
  }
  return joined
}

/** What was typed until now is handed over before a lock or the trash closes the editor. */
export function showFields(session: NoteSession, fields: Partial<Note>): void {
  const isChanged = ([name, value]: [string, unknown]) => session.note[name as keyof Note] !== value
  if (!Object.entries(fields).some(isChanged)) return
  if (fields.isLocked || fields.isTrashed) flushEditor(session)
  session.put({ ...session.note, ...fields })
}

export function flushEditor(session: NoteSession): void {
  try {
    void session.editor?.flushSave()
  } catch {
    // An editor that fails here has nothing more to give.
  }
}

/** Asks the server for the version of the note on screen. */
export async function checkVersion(session: NoteSession, reason: string): Promise<void> {
  try {
    const listed = await api.getNoteSlim(session.noteId)
    takeRights(session, listed)
    if (session.shared || !isNewerNoteVersion(session.note, listed)) stopVersionRetries(session)
    followListedNote(session, listed)
  } catch (error) {
    console.warn(`[EditorPane] active note version check failed (${reason}):`, error)
    if (classifyFailure(error) !== 'rejected') lookAgain(session)
    else if (reason === 'rights' && statusOf(error) === 404) leaveLostNote(session)
  }
}

/** Somebody was put out of the note that they have open. Whoever writes is told with the copy that keeps their words. */
function leaveLostNote(session: NoteSession): void {
  const { noteId, store } = session
  const { actions, getState } = store
  if (!session.isShown || hasWordsUnderWay(session) || isImeComposing(noteId)) return
  if (noteId === getState().editorSplit?.noteId) actions.closeEditorSplit()
  closeNote({ app: actions, getState })
  actions.removeNoteTab(noteId)
  leaveUnknownFolder(store)
  toast.info(t('noteList.noteClosed'), untilRead)
}

/** A note may have been shared without its folder, whose list has nothing else to show. */
function leaveUnknownFolder({ actions, getState }: StoreAccess): void {
  const { viewMode, selectedNotebookId, notebooks, sharedNotebooks } = getState()
  if (viewMode !== 'notebook' || [...notebooks, ...sharedNotebooks].some(({ id }) => id === selectedNotebookId)) return
  actions.setSelectedNotebook(null)
  actions.setViewMode('all')
}

/** The server tells of each version once: whoever could not read it then has to ask. */
function lookAgain(session: NoteSession): void {
  if (!session.isShown || !session.isAttached) return
  const failures = session.looks.tryLater(() => checkVersion(session, 'again'))
  const { getState, actions } = session.store
  const isCalm = ['idle', 'saved'].includes(getState().syncStatus)
  if (session.isBehind && isCalm && failures > silentLooks) actions.setSyncStatus('offline')
}

/** The note on screen is the server's, or is left. */
export function stopVersionRetries(session: NoteSession): void {
  session.looks.end()
  if (!session.isBehind) return
  session.isBehind = false
  const { getState, actions } = session.store
  if (getState().syncStatus === 'offline') actions.setSyncStatus('idle')
}

const toldRights = ['permission', 'canReshare', 'mayDownload', 'mayMove'] as const

/** Words that are on their way decide first: a save that is refused keeps them in a copy, and brings the new rights. */
function takeRights(session: NoteSession, told: Partial<Note>): void {
  const { note } = session
  const isSame = toldRights.every((right) => told[right] === note[right])
  if (!session.isShown || isSame || hasWordsUnderWay(session)) return
  const { permission, canReshare, mayDownload, mayMove } = told
  session.put({ ...session.note, permission, canReshare, mayDownload, mayMove })
}

function hasWordsUnderWay(session: NoteSession): boolean {
  flushEditor(session)
  return !!(session.unsaved || session.isSaving || session.shared?.isDirty || readUncommittedText(session))
}

async function takeNewerVersion(session: NoteSession): Promise<void> {
  const isSaving = () => session.isSaving || session.store.getState().syncStatus === 'saving'
  // Most often it is the answer to that very save, come round the other way.
  session.hasHeldNotice = true
  if (isSaving() || session.isFetching || isQueueAhead(session)) return
  session.isFetching = true
  session.hasHeldNotice = false
  try {
    let remote = await api.getNote(session.noteId)
    while (isOtherFormat(session.note, remote) && isImeComposing(session.noteId)) {
      await waitForImeComposition(session.noteId)
      remote = await api.getNote(session.noteId)
    }
    // This device's copy doesn't tell what the server has.
    if (getOfflineSnapshot(session.noteId)) {
      session.isBehind = true
      lookAgain(session)
      return
    }
    if (session.isShown && isNewerNoteVersion(session.note, remote)) {
      if (session.shared) session.shared.takeVersion(remote)
      else if (isSaving()) session.hasHeldNotice = true
      else applyUnlessTyped(session, remote)
    }
    stopVersionRetries(session)
  } catch (error) {
    console.warn('[EditorPane] auto apply remote note failed:', error)
    if (classifyFailure(error) === 'rejected') return
    session.isBehind = true
    lookAgain(session)
  } finally {
    session.isFetching = false
  }
}

/** Words of an earlier visit are on the screen, and the queue is about to bring them: the server's text lacks them. */
function isQueueAhead({ noteId, unsaved }: NoteSession): boolean {
  return (
    !unsaved &&
    loadOfflineQueue().some(
      (item) => item.noteId === noteId && item.page === pageId && !item.blocked && !isFeatureDisabledItem(item),
    )
  )
}

/** After a save has ended. */
export function applyDeferredVersion(session: NoteSession): void {
  if (session.hasHeldNotice) void takeNewerVersion(session)
}

function applyUnlessTyped(session: NoteSession, remote: Note): void {
  if (isOtherFormat(session.note, remote)) {
    applyOtherFormat(session, remote)
    return
  }
  const halfWord = findSharedWord(session, remote)
  flushEditor(session)
  session.halfWord = halfWord
  const { unsaved, note } = session
  const hasText = unsaved?.isTitleAlone || unsaved?.content === remote.content
  const isDelivered =
    hasText && mergeNoteTitle(remote, unsaved.title, ancestryOf(note.id, note.version)) === remote.title
  if ((unsaved && !isDelivered) || session.isSaving || readUncommittedText(session)) {
    traceStep(note.id, 'pane.keepsOwn', { own: unsaved ?? note, server: remote })
    const versions = { localVersion: note.version, remoteVersion: remote.version }
    console.warn('[EditorPane] skip active note remote refresh', {
      reason: 'local-unsaved',
      noteId: note.id,
      ...versions,
    })
    return
  }
  session.unsaved = null
  // The offline queue has brought it there.
  if (isDelivered) {
    confirmNoteSave(remote)
    reportSyncStatus(session, 'saved')
  }
  showServerNote(session, remote)
}

/** The words that were typed here go into the new text, and a title is saved over it: the older one would be refused. */
function applyOtherFormat(session: NoteSession, remote: Note): void {
  session.titles = []
  flushEditor(session)
  const { titles, unsaved, note } = session
  session.titles = null
  if (rebaseOntoNewFormat(session, remote)) return
  const isTextWaiting = unsaved?.isTitleAlone === false || !isTextOfNote(session, readSnapshot(session)?.content)
  if (!isTextWaiting && !session.isSaving) {
    session.unsaved = null
    showServerNote(session, remote)
    const title = unsaved && mergeNoteTitle(remote, unsaved.title, ancestryOf(note.id, note.version))
    if (title) void saveUpdate(session, { title, _noteId: note.id })
  }
  for (const title of titles) void saveUpdate(session, title)
}

/** Nothing of the title that is being typed has left this page: what others have of it is their own. */
function findSharedWord(session: NoteSession, { title }: Note): HalfWord | null {
  const { note, unsaved } = session
  const typed = readSnapshot(session)?.title
  if (unsaved || !typed || descendsFrom(ancestryOf(note.id, note.version), 'title', title)) return null
  return findHalfWord(typed, title, note.title)
}

/** The server's copy takes the place of the note on screen. */
export function showServerNote(session: NoteSession, note: Note): void {
  const { store } = session
  if (!session.isShown) return
  traceStep(note.id, 'pane.showsServer', { before: session.note, server: note })
  session.setFlags({ isTextUnkept: false })
  session.shared?.makeWay()
  setMergeBaseToShown(note)
  session.put(applyLargeRichTextPolicy(note, { isBeside: !session.isMain, shown: session.note }))
  session.shared?.takeText()
  clearDraft(note.id)
  showListedNote(store, note)
  store.actions.setLastSynced(new Date().toISOString())
}

/**
 * The server's copy has won a conflict, and the text written here is in a note of its own. What was typed since that
 * copy was made stays on screen, and becomes the next one.
 */
export function showResolvedConflict(session: NoteSession, detail: ConflictResolvedDetail): void {
  const { note: server } = detail
  if (!session.isShown || detail.noteId !== session.noteId) return
  const { note } = session
  const snapshot = readSnapshot(session)
  if (session.editor && !snapshot) return
  if (snapshot && hasUnresolvedLocalEdits(snapshot.content, detail)) {
    const { content, contentText } = snapshot
    const text = { title: snapshot.title ?? note.title, content, contentText }
    const { version, contentFormat } = note
    // The note holds some of it by now.
    rememberSentText(note.id, version, detail.resolvedLocal)
    recordVersionConflict(note.id, { ...text, version, contentFormat }, version, server, detail.copy)
    session.editor?.discardPending()
    session.turn += 1
    session.unsaved = { ...text, contentFormat, isTitleAlone: false, isQueued: true, baseVersion: version }
    session.put({ ...note, ...text })
    reportSyncStatus(session, 'queued')
    return
  }
  session.editor?.discardPending()
  session.turn += 1
  session.unsaved = null
  if (!server) {
    const { actions, getState } = session.store
    const isBeside = getState().editorSplit?.noteId === session.noteId
    if (session.isMain) actions.setActiveNote(null)
    if (isBeside) actions.closeEditorSplit()
    actions.removeNoteTab(session.noteId)
    reportSyncStatus(session, 'saved')
    return
  }
  // Another page may have brought it there.
  rememberServerText(server)
  showServerNote(session, server)
  // What they have made of the title stays with the note.
  const title = mergeNoteTitle(server, note.title, ancestryOf(note.id, note.version)) ?? server.title
  if (isWritableNote(server) && !server.isLocked) void saveUpdate(session, { title, _noteId: note.id })
  reportSyncStatus(session, 'saved')
}

/**
 * Once the queue has delivered the note's text, the pane learns of it even without the realtime channel. Text that is
 * neither there nor delivered is sent again: windows that write to the queue in the same moment replace each other's.
 */
export function followQueue(session: NoteSession): () => void {
  let count = Number.POSITIVE_INFINITY
  let timer: ReturnType<typeof setTimeout> | undefined
  // Read a moment too early, the note lacks what another page, or the sync, has sent for it since.
  if (hasLeftQueue(session.noteId)) void checkVersion(session, 'queue')
  const isMissing = () => session.unsaved?.isQueued && !session.isSaving && !isTextQueued(session.noteId)
  forgetFailure(session)
  const stop = subscribeOfflineQueue((length) => {
    const isShorter = length < count
    count = length
    forgetFailure(session)
    if (isShorter && session.unsaved?.isQueued && !session.isSaving) void checkVersion(session, 'queue')
    if (isShorter && !session.unsaved) applyDeferredVersion(session)
    clearTimeout(timer)
    if (isMissing()) timer = setTimeout(() => isMissing() && saveAgain(session, { mayBeQueued: true }), deliveryTimeout)
  })
  return () => {
    clearTimeout(timer)
    stop()
  }
}

/** The failure may have been that of a note that was left since, and whose words have arrived by another way. */
function forgetFailure(session: NoteSession): void {
  const isFailed = ['error', 'queued'].includes(session.store.getState().syncStatus)
  if (!isFailed || countQueuedWrites() > 0) return
  const isBusy = ({ unsaved, isSaving, shared }: NoteSession) => unsaved !== null || isSaving || shared?.isDirty
  if (!allSessions().some(isBusy)) reportSyncStatus(session, 'saved')
}
