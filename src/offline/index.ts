import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { whenWordsMayLeave } from './device/mayLeave'
import { joinOtherPages } from './device/page'
import { getOfflineScope } from './device/scope'
import { dropLeftDrafts } from './drafts/drafts'
import { enqueueOfflineWrite } from './queue/coalesce'
import {
  classifyNoteWrite,
  countQueuedWrites,
  notifyOnForeignChanges,
  removeQueuedWritesForNotes,
  shouldQueueOffline,
} from './queue/items'
import { watchLostChanges } from './queue/lostChanges'
import { getAllNotesAsWritten, getNoteOfflineFirst, readWithOfflineFallback, setOfflineDataMode } from './reading/reads'
import { readSpaceListing } from './reading/spaceListing'
import { getOfflineAttachment, getOfflineAttachmentsByNote, markOfflineAttachmentsAccessed } from './store/attachments'
import { listKnownSpaces } from './store/listings'
import { getAllNotebooks, getAllTags } from './store/lists'
import { deleteNote, getNote } from './store/notes'
import { cacheNoteContent, forgetLeft, planToForgetOldTexts, sendLeftWords, sendWaitingNotes } from './sync/syncEngine'

/*
 * The door of this folder.
 *
 * What a pane does when it opens a note for editing:
 *   1. `takeOverQueuedText(id)`: text that still waits for the server. Show it, on its `baseVersion`; ask nothing.
 *   2. else `loadDraft(id)` and `shouldOfferRestore(draft, …server copy)`: ask once. Restore: `takeOverDraft(draft)`,
 *      then save its text on `draft.baseVersion`. Discard: `discardDraft(draft)`.
 * Drafts of other open windows, confirmed ones and those of an open conflict are never offered.
 *
 * After a failed save, `isTextKept(id, text)` says whether this device holds that text (draft or queue). If not, say so
 * and ask before leaving. An error with `queued: true` needs no further `enqueueOfflineWrite`.
 *
 * A save's answer may carry another title than the one sent, when only another device changed it: show the answer's
 * title unless the title field holds unsent text.
 */

/** For `provideApiServices`. */
export const offlineServices = {
  shouldQueueOffline,
  classifyNoteWrite,
  createClientUuid: randomUuid,
  enqueueOfflineWrite,
  removeQueuedWritesForNotes(noteIds: readonly string[]) {
    dropLeftDrafts(noteIds)
    return removeQueuedWritesForNotes(noteIds)
  },
  cacheNoteContent,
  deleteNote,
  getNote,
  getOfflineAttachment,
  getOfflineAttachmentsByNote,
  markOfflineAttachmentsAccessed,
  readWithOfflineFallback,
  getNoteOfflineFirst,
  readSpaceListing,
  getAllNotebooks,
  getAllNotes: getAllNotesAsWritten,
  listKnownSpaces,
  getAllTags,
}

let hasStarted = false

/** Listeners of this folder, once; before the first read. */
export function startOffline(): void {
  if (hasStarted) return
  hasStarted = true
  window.addEventListener('online', () => setOfflineDataMode(false))
  // Notes who is signed in, for words that arrive after a forced sign-out.
  on('sorna:token-changed', getOfflineScope)
  getOfflineScope()
  notifyOnForeignChanges()
  watchLostChanges()
  // What was written while the space had its notes switched off may have waited for this.
  realtimeClient.on('workspace:updated', () => {
    if (countQueuedWrites() > 0) void sendWaitingNotes()
  })
  whenWordsMayLeave(() => void sendLeftWords())
  void forgetLeft()
  planToForgetOldTexts()
  void joinOtherPages()
}

export { changeNoteText } from './changeNoteText'
export { conflictCopyTitle } from './conflicts/copyId'
export {
  findConflictRecord,
  hasOpenConflict,
  type NoteConflictRecord,
  recordVersionConflict,
} from './conflicts/records'
export {
  type ConflictResolvedDetail,
  hasUnresolvedLocalEdits,
} from './conflicts/resolve'
export { followCopyNotices, isTellingOfCopies } from './conflicts/tellOfCopies'
export { type KeptWords, openShelf, type Shelf } from './device/cellar'
export { inOneWindow } from './device/cellarLock'
export { forgetDisk, recovered, recoverFromDisk } from './device/diskCopy'
export { lendRoom } from './device/localSpace'
export { whenWordsMayLeave } from './device/mayLeave'
export { areOthersOpen, isOtherPageOpen, joinOtherPages, onPageGone, pageId } from './device/page'
export { getAnonymousScope, getOfflineScope } from './device/scope'
export {
  clearDraft,
  type DraftText,
  draftTextFor,
  dropDraftText,
  forceClearDraft,
  holdsTitleAlone,
  loadDraft,
  type NoteDraft,
  readDraft,
  saveDraft,
  saveTypedTitle,
  shouldOfferRestore,
  takeOverDraft,
} from './drafts/drafts'
export { hasLeftDraftOf, isTakenElsewhere } from './drafts/leftDrafts'
export {
  discardDraft,
  isTextKept,
  isTextQueued,
  type QueuedText,
  takeOverQueuedText,
  waitingTextOf,
} from './drafts/unsent'
export { onConversion } from './joining/conversions'
export {
  ancestryOf,
  descendsFrom,
  isOtherFormat,
  joinAncestry,
  rememberAncestry,
  rememberOwnText,
  rememberSentText,
  rememberServerText,
  titleBeside,
  titleOver,
  withPassed,
} from './origin/ancestry'
export type { NotePayload } from './origin/ancestryRecords'
export {
  dropSharedBase,
  keepBase,
  keepSent,
  keepSharedBase,
  prepareJoin,
  recallSharedBase,
  rememberLocalText,
} from './origin/grownFrom'
export { rebase, rebaseOrJoin } from './origin/meeting'
export { getOfflineSnapshot } from './origin/snapshots'
export { enqueueOfflineWrite } from './queue/coalesce'
export { clearOfflineIdMap } from './queue/idMap'
export {
  clearOfflineQueue,
  countQueuedWrites,
  hasLeftQueue,
  isSwitchedOff,
  isVersionConflictItem,
  listFailedQueueItems,
  loadOfflineQueue,
  markSwitchedOff,
  type OfflineQueueItem,
  queuedPayloadOf,
  removeQueuedWritesForNotes,
  subscribeOfflineQueue,
} from './queue/items'
export { exportQueueDiagnostics, retryAllQueueItems, retryQueueItem } from './queue/retry'
export {
  asWritten,
  goOnAmongOthers,
  growFromShown,
  holdsWaitingWords,
  nameAmongWaiting,
  readAgainIfChanged,
  rememberNewTitle,
  withWaitingTexts,
} from './reading/asWritten'
export { isOfflineDataMode, isServerSilent, keepConfirmed, unlessServerGone } from './reading/reads'
export { isOutOfReach, isServerAway, readNoteFromServer } from './reading/serverNote'
export { findListedTitle, recallSpaceListing } from './reading/spaceListing'
export { type CodedError, makeCodedError } from './saveChain/codedError'
export { installSaveChain } from './saveChain/install'
export { isVersionConflict } from './saveChain/safety'
export { confirmNoteSave } from './saveChain/settle'
export { hasWaitingWords, isSharedHere, listUnkeptNotes, setSharedHere, setUnkept } from './shared/sharedNotes'
export { getMeta, setMeta } from './store/lists'
export { asComplete, deleteNote, deleteNotes, getNote, putNote, putSortOrders } from './store/notes'
export { createPatience, endLongWait, followLongWait, longWait } from './sync/longWait'
export {
  bootstrap,
  cacheNoteContent,
  getSyncSummary,
  leaveDevice,
  requestOfflineWorkspaceSync,
  SYNC_SNAPSHOT_APPLIED_EVENT,
  type SyncEngineState,
  type SyncNowResult,
  type SyncSummary,
  sendQueue,
  sendWaitingNotes,
  setMemberships,
  subscribeSyncSummary,
  syncNow,
  teardown,
} from './sync/syncEngine'
export { readTrace, traceStep } from './trace'
export { useKeptWords } from './useKeptWords'
