import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { NoteListPatch } from '@/api/realtime'
import { isWritableNote, type Note, type NoteListItem } from '@/api/records'
import { isNewerNoteVersion } from '@/editor/saveContract'
import { findUnfinishedWord, type UnfinishedWord } from '@/editor/titleDraft'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { closeNote } from '@/notes/commands/openNote'
import { applyLargeRichTextPolicy } from '@/notes/largeNotePolicy'
import {
  ancestryOf,
  confirmNoteSave,
  countQueuedWrites,
  isFeatureDisabledItem,
  isTextQueued,
  loadOfflineQueue,
  mergeTitleWithUnsent,
  pageId,
  rememberServerText,
  subscribeOfflineQueue,
  traceStep,
} from '@/offline'
import {
  type ConflictResolvedDetail,
  clearDraft,
  confirmDrafts,
  descendsFrom,
  getOfflineSnapshot,
  hasLeftQueue,
  hasUnresolvedLocalEdits,
  isOtherFormat,
  mergeNoteTitle,
  recordVersionConflict,
  rememberSentText,
  saveTypedTitle,
  setMergeBaseToShown,
} from '@/offline/openNote'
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

/* Applies changes by other devices, other windows and the queue to the open note, unless it has unsaved edits. */

const listFields = [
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
const locationAndFlagFields = ['isPinned', 'isFavorite', 'isLocked', 'isTrashed', 'notebookId', 'workspaceId'] as const
const deliveryTimeout = 2000
/** Failed version checks before the status changes to "offline". */
const maxSilentFailures = 3
/** Toast duration: stays until the user closes it. */
const noAutoClose = 0

export function updateLists({ actions }: StoreAccess, note: NoteListPatch): void {
  actions.updateNoteInList({ id: note.id, ...pickDefined<Partial<NoteListItem>>(note, listFields) })
  actions.updateNoteTab({ id: note.id, ...pickDefined<Partial<NoteTab>>(note, tabFields) })
}

function pickDefined<T extends object>(record: object, names: readonly string[]): T {
  return Object.fromEntries(
    Object.entries(record).filter(([name, value]) => names.includes(name) && value !== undefined),
  ) as T
}

/** Updates the open note: notebook and flags at once, the text only if there are no unsaved edits. */
export function applyListedNote(session: NoteSession, listed: NoteListPatch): void {
  if (!session.isShown || listed.id !== session.noteId) return
  updateFields(session, pickDefined<Partial<Note>>(listed, locationAndFlagFields))
  if (!isNewerNoteVersion(session.note, listed)) return
  if (session.collaboration) session.collaboration.applyVersion(listed)
  else void loadNewerVersion(session)
}

/** Merges the title with unsent local changes. Otherwise, the next save would overwrite other users' changes to it. */
export function mergeServerTitle(session: NoteSession, { title, version }: Pick<Note, 'title' | 'version'>): string {
  const { note, unsaved } = session
  // Titles changed in a list or during an earlier visit may still be unsent.
  if (!unsaved) return mergeTitleWithUnsent({ id: note.id, title, version }, title)
  const merged = mergeNoteTitle({ id: note.id, title }, note.title, ancestryOf(note.id, note.version)) ?? note.title
  session.unsaved = { ...unsaved, title: merged }
  if (merged === title && unsaved.isTitleAlone && !session.isSaving) {
    // The offline queue has delivered the title.
    session.unsaved = null
    saveTypedTitle(draftOf(note, { ...note, title }), false)
    reportSyncStatus(session, 'saved')
  }
  return merged
}

/** Saves pending editor text before a lock or the trash makes the note read-only. */
export function updateFields(session: NoteSession, fields: Partial<Note>): void {
  const isChanged = ([name, value]: [string, unknown]) => session.note[name as keyof Note] !== value
  if (!Object.entries(fields).some(isChanged)) return
  if (fields.isLocked || fields.isTrashed) flushEditor(session)
  session.setNote({ ...session.note, ...fields })
}

export function flushEditor(session: NoteSession): void {
  try {
    void session.editor?.flushSave()
  } catch {
    // A failing editor has no text to save.
  }
}

/** Asks the server for the version of the note on screen. */
export async function checkVersion(session: NoteSession, reason: string): Promise<void> {
  try {
    const listed = await api.getNoteSlim(session.noteId)
    applyPermissions(session, listed)
    if (session.collaboration || !isNewerNoteVersion(session.note, listed)) stopVersionRetries(session)
    applyListedNote(session, listed)
  } catch (error) {
    console.warn(`[EditorPane] active note version check failed (${reason}):`, error)
    if (classifyFailure(error) !== 'rejected') retryVersionCheck(session)
    else if (reason === 'rights' && statusOf(error) === 404) closeInaccessibleNote(session)
  }
}

/**
 * Closes a note that the user lost access to. Not with unsaved text: that is kept in a copy, which notifies the user.
 */
function closeInaccessibleNote(session: NoteSession): void {
  const { noteId, store } = session
  const { actions, getState } = store
  if (!session.isShown || flushAndCheckUnsaved(session) || isImeComposing(noteId)) return
  if (noteId === getState().editorSplit?.noteId) actions.closeEditorSplit()
  closeNote({ app: actions, getState })
  actions.removeNoteTab(noteId)
  leaveInaccessibleNotebook(store)
  toast.info(t('noteList.noteClosed'), noAutoClose)
}

/** Shows all notes if the selected notebook isn't accessible: the note may have been shared without it. */
function leaveInaccessibleNotebook({ actions, getState }: StoreAccess): void {
  const { viewMode, selectedNotebookId, notebooks, sharedNotebooks } = getState()
  if (viewMode !== 'notebook' || [...notebooks, ...sharedNotebooks].some(({ id }) => id === selectedNotebookId)) return
  actions.setSelectedNotebook(null)
  actions.setViewMode('all')
}

/** Retries the version check later: the server announces each version only once. */
function retryVersionCheck(session: NoteSession): void {
  if (!session.isShown || !session.isAttached) return
  const failures = session.versionRetries.tryLater(() => checkVersion(session, 'again'))
  const { getState, actions } = session.store
  const isStatusQuiet = ['idle', 'saved'].includes(getState().syncStatus)
  if (session.isBehind && isStatusQuiet && failures > maxSilentFailures) actions.setSyncStatus('offline')
}

/** Call when the open note is up to date, or closed. */
export function stopVersionRetries(session: NoteSession): void {
  session.versionRetries.end()
  if (!session.isBehind) return
  session.isBehind = false
  const { getState, actions } = session.store
  if (getState().syncStatus === 'offline') actions.setSyncStatus('idle')
}

const permissionFields = ['permission', 'canReshare', 'mayDownload', 'mayMove'] as const

/** Applies changed permissions. Waits for unsaved text: a rejected save keeps it in a copy and updates them. */
function applyPermissions(session: NoteSession, listed: Partial<Note>): void {
  const { note } = session
  const isSame = permissionFields.every((right) => listed[right] === note[right])
  if (!session.isShown || isSame || flushAndCheckUnsaved(session)) return
  const { permission, canReshare, mayDownload, mayMove } = listed
  session.setNote({ ...session.note, permission, canReshare, mayDownload, mayMove })
}

function flushAndCheckUnsaved(session: NoteSession): boolean {
  flushEditor(session)
  return !!(session.unsaved || session.isSaving || session.collaboration?.isDirty || readUncommittedText(session))
}

async function loadNewerVersion(session: NoteSession): Promise<void> {
  const isSaving = () => session.isSaving || session.store.getState().syncStatus === 'saving'
  // Usually this is the realtime notification of the running save itself.
  session.hasDeferredVersion = true
  if (isSaving() || session.isFetching || isQueueAhead(session)) return
  session.isFetching = true
  session.hasDeferredVersion = false
  try {
    let remote = await api.getNote(session.noteId)
    // Applying it flushes the editor, which would save the letters of an unfinished word.
    while (isImeComposing(session.noteId)) {
      await waitForImeComposition(session.noteId)
      remote = await api.getNote(session.noteId)
    }
    // In this case, `remote` is the offline copy, which may be older than the server's note.
    if (getOfflineSnapshot(session.noteId)) {
      session.isBehind = true
      retryVersionCheck(session)
      return
    }
    if (session.isShown && isNewerNoteVersion(session.note, remote)) {
      if (session.collaboration) session.collaboration.applyVersion(remote)
      else if (isSaving()) session.hasDeferredVersion = true
      else applyUnlessUnsaved(session, remote)
    }
    stopVersionRetries(session)
  } catch (error) {
    console.warn('[EditorPane] auto apply remote note failed:', error)
    if (classifyFailure(error) === 'rejected') return
    session.isBehind = true
    retryVersionCheck(session)
  } finally {
    session.isFetching = false
  }
}

/** The queue is about to send text of an earlier visit that is visible here but missing on the server. */
function isQueueAhead({ noteId, unsaved }: NoteSession): boolean {
  return (
    (!unsaved || unsaved.isTitleAlone) &&
    loadOfflineQueue().some(
      (item) => item.noteId === noteId && item.page === pageId && !item.blocked && !isFeatureDisabledItem(item),
    )
  )
}

/** Call after a save: loads a newer version that was announced while it was running. */
export function applyDeferredVersion(session: NoteSession): void {
  if (session.hasDeferredVersion) void loadNewerVersion(session)
}

function applyUnlessUnsaved(session: NoteSession, remote: Note): void {
  if (isOtherFormat(session.note, remote)) {
    applyOtherFormat(session, remote)
    return
  }
  const unfinishedWord = findSharedWord(session, remote)
  flushEditor(session)
  session.unfinishedWord = unfinishedWord
  const { unsaved, note } = session
  const isTextOnServer = unsaved?.isTitleAlone || unsaved?.content === remote.content
  const isDelivered =
    isTextOnServer && mergeNoteTitle(remote, unsaved.title, ancestryOf(note.id, note.version)) === remote.title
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
  // The offline queue has delivered the unsaved text.
  if (isDelivered) {
    // Closed windows may have left drafts of earlier versions of this text.
    if (!unsaved.isTitleAlone) confirmDrafts(note.id, unsaved, ancestryOf(note.id, note.version), remote)
    confirmNoteSave(remote)
    reportSyncStatus(session, 'saved')
  }
  showServerNote(session, remote)
}

/** Merges text typed here into the converted note. Titles are saved afterwards, based on the new version. */
function applyOtherFormat(session: NoteSession, remote: Note): void {
  session.deferredTitles = []
  flushEditor(session)
  const { deferredTitles, unsaved, note } = session
  session.deferredTitles = null
  if (rebaseOntoNewFormat(session, remote)) return
  const isTextWaiting = unsaved?.isTitleAlone === false || !isTextOfNote(session, readSnapshot(session)?.content)
  if (!isTextWaiting && !session.isSaving) {
    session.unsaved = null
    showServerNote(session, remote)
    const title = unsaved && mergeNoteTitle(remote, unsaved.title, ancestryOf(note.id, note.version))
    if (title) void saveUpdate(session, { title, _noteId: note.id })
  }
  for (const title of deferredTitles) void saveUpdate(session, title)
}

/** Finds a word in the server's title that the user is also typing. The title was never sent, so both are separate. */
function findSharedWord(session: NoteSession, { title }: Note): UnfinishedWord | null {
  const { note, unsaved } = session
  const typed = readSnapshot(session)?.title
  if (unsaved || !typed || descendsFrom(ancestryOf(note.id, note.version), 'title', title)) return null
  return findUnfinishedWord(typed, title, note.title)
}

export function showServerNote(session: NoteSession, note: Note): void {
  const { store } = session
  if (!session.isShown) return
  traceStep(note.id, 'pane.showsServer', { before: session.note, server: note })
  session.setFlags({ hasUnstoredText: false })
  session.collaboration?.prepareForServerText()
  setMergeBaseToShown(note)
  session.setNote(applyLargeRichTextPolicy(note, { isInSecondPane: !session.isMain, shownNote: session.note }))
  session.collaboration?.copyTextToNote()
  clearDraft(note.id)
  updateLists(store, note)
  store.actions.setLastSynced(new Date().toISOString())
}

/** The local text was copied to a new note. Text typed since stays visible and becomes the next conflict copy. */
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
    // Parts of this text may have reached the note already.
    rememberSentText(note.id, version, detail.resolvedLocal)
    recordVersionConflict(note.id, { ...text, version, contentFormat }, version, server, detail.copy)
    session.editor?.discardPending()
    session.updateCount += 1
    session.unsaved = { ...text, contentFormat, isTitleAlone: false, isQueued: true, baseVersion: version }
    session.setNote({ ...note, ...text })
    reportSyncStatus(session, 'queued')
    return
  }
  session.editor?.discardPending()
  session.updateCount += 1
  session.unsaved = null
  if (!server) {
    const { actions, getState } = session.store
    const isInSidePane = getState().editorSplit?.noteId === session.noteId
    if (session.isMain) actions.setActiveNote(null)
    if (isInSidePane) actions.closeEditorSplit()
    actions.removeNoteTab(session.noteId)
    reportSyncStatus(session, 'saved')
    return
  }
  // Another page may have saved this text.
  rememberServerText(server)
  showServerNote(session, server)
  // Local changes to the title are kept in the original note.
  const title = mergeNoteTitle(server, note.title, ancestryOf(note.id, note.version)) ?? server.title
  if (isWritableNote(server) && !server.isLocked) void saveUpdate(session, { title, _noteId: note.id })
  reportSyncStatus(session, 'saved')
}

/**
 * Checks the note's version after the queue has delivered its text, so that this works without the realtime channel.
 * Sends text again that is neither queued nor delivered: simultaneous writes of two windows to the queue overwrite each
 * other.
 */
export function watchQueue(session: NoteSession): () => void {
  let count = Number.POSITIVE_INFINITY
  let timer: ReturnType<typeof setTimeout> | undefined
  // The note may have been read before another page or the sync delivered its text.
  if (hasLeftQueue(session.noteId)) void checkVersion(session, 'queue')
  const isMissing = () => session.unsaved?.isQueued && !session.isSaving && !isTextQueued(session.noteId)
  clearFailureStatus(session)
  const stop = subscribeOfflineQueue((length) => {
    const isShorter = length < count
    count = length
    clearFailureStatus(session)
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

/** Clears an error status if nothing is unsaved any more: the failed text may have been delivered by other means. */
function clearFailureStatus(session: NoteSession): void {
  const isFailed = ['error', 'queued'].includes(session.store.getState().syncStatus)
  if (!isFailed || countQueuedWrites() > 0) return
  const isBusy = ({ unsaved, isSaving, collaboration }: NoteSession) =>
    unsaved !== null || isSaving || collaboration?.isDirty
  if (!allSessions().some(isBusy)) reportSyncStatus(session, 'saved')
}
