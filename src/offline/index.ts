/*
 * Gathers the offline layer behind one entry point: an object of functions for the API layer, a
 * start routine, and re-exports for the rest of the app. Most entries of the object are the
 * imported functions themselves, a few under another name: getAllNotes, for instance, is
 * getLocalNotesWithUnsentText. The only state kept here is the flag that lets startOffline do its
 * work once. After that call, control arrives through events: the browser coming online, a changed
 * token, an updated workspace or an opportunity to send. Each of them hands over to a module below
 * this folder, so no queue or sync logic lives here.
 */
import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { watchClosedSpaces } from './closedSpaces'
import { sendNewNotes } from './createNoteAtOnce'
import { onSendOpportunity } from './device/onSendOpportunity'
import { discoverOtherPages } from './device/page'
import { getOfflineScope } from './device/scope'
import { dropOrphanedDrafts } from './drafts/drafts'
import { enqueueOfflineWrite } from './queue/coalesce'
import {
  classifyNoteWrite,
  countQueuedWrites,
  notifyOnChangesInOtherWindows,
  removeQueuedWritesForNotes,
  shouldQueueOffline,
} from './queue/items'
import { watchLostChanges } from './queue/lostChanges'
import { mergeTitleWithUnsent } from './reading/notesWithUnsentText'
import {
  getLocalNotesWithUnsentText,
  getNewNotes,
  getNoteOfflineFirst,
  readWithOfflineFallback,
  setOfflineDataMode,
} from './reading/reads'
import { readSpaceListing } from './reading/spaceListing'
import { getOfflineAttachment, getOfflineAttachmentsByNote, markOfflineAttachmentsAccessed } from './store/attachments'
import { listCachedWorkspaceIds } from './store/listings'
import { getAllNotebooks, getAllTags } from './store/lists'
import { deleteNote, getNote } from './store/notes'
import {
  cacheNoteContent,
  cleanUpSignedOutAccounts,
  scheduleOldTextCleanup,
  sendOrphanedTexts,
  sendWaitingNotes,
} from './sync/syncEngine'

/** For `registerApiServices`. */
export const offlineServices = {
  shouldQueueOffline,
  classifyNoteWrite,
  createClientUuid: randomUuid,
  enqueueOfflineWrite,
  sendNewNotes,
  // Clears two places for the same notes, the drafts first and then the queue, and returns what
  // the queue function returns. Inside the method the name means the imported function, since a
  // method's own name is not in scope in its body, so this does not call itself. The export of the
  // same name further down is the queue function alone, without the draft step.
  removeQueuedWritesForNotes(noteIds: readonly string[]) {
    dropOrphanedDrafts(noteIds)
    return removeQueuedWritesForNotes(noteIds)
  },
  mergeTitleWithUnsent,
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
  getAllNotes: getLocalNotesWithUnsentText,
  getNewNotes,
  listCachedWorkspaceIds,
  getAllTags,
}

/**
 * Local to this module and never set back, so signing out and in again within one page load does
 * not register the listeners a second time.
 */
let hasStarted = false

/** Registers this folder's listeners, once. Call before the first read. */
export function startOffline(): void {
  if (hasStarted) return
  // Set before the listeners are added, so that a call made while this one is still running
  // returns at once, too.
  hasStarted = true
  window.addEventListener('online', () => setOfflineDataMode(false))
  // Remembers the signed-in user, for text that is stored after a forced sign-out.
  on('sorna:token-changed', getOfflineScope)
  // The listener above only hears of later changes. Without this direct call, a user who is
  // already signed in at the start would not be remembered until the token changes.
  getOfflineScope()
  notifyOnChangesInOtherWindows()
  watchLostChanges()
  // Text written while notes were disabled in the workspace may be accepted now.
  realtimeClient.on('workspace:updated', () => {
    // The count is read when the event arrives, not at the start, so an update with an empty queue
    // starts no sending.
    if (countQueuedWrites() > 0) void sendWaitingNotes()
  })
  onSendOpportunity(() => void sendOrphanedTexts())
  watchClosedSpaces()
  // Neither this nor the search for other pages below is awaited. startOffline is synchronous and
  // returns while both may still be running, so code right after it must not count on their
  // results.
  void cleanUpSignedOutAccounts()
  scheduleOldTextCleanup()
  void discoverOtherPages()
}

export { changeNoteText } from './changeNoteText'
export { isWorkspaceClosed, leaveClosedSpaces, registerUnsentContent } from './closedSpaces'
export { conflictCopyTitle } from './conflicts/copyId'
export { hasPendingCopyNotice, startCopyNotices } from './conflicts/notifyConflictCopies'
export { createNoteAtOnce } from './createNoteAtOnce'
export { clearDiskCopy, recoverFromDisk } from './device/diskCopy'
export { onSendOpportunity } from './device/onSendOpportunity'
export {
  areOtherPagesOpen,
  discoverOtherPages,
  isOtherPageOpen,
  onPageClosed,
  pageId,
  recheckOtherPages,
} from './device/page'
export { getAnonymousScope, getOfflineScope } from './device/scope'
export { onStorageFull } from './device/storageQuota'
export { openUnsentStore, type UnsentRecord, type UnsentStore } from './device/unsentStore'
export { withWindowLock } from './device/withWindowLock'
export { forceClearDraft, loadDraft, type NoteDraft, saveDraft } from './drafts/drafts'
export { hasOrphanedDraftOf } from './drafts/orphanedDrafts'
export { findUnsentText, isTextQueued } from './drafts/unsentText'
export { ancestryOf, rememberOwnText, rememberServerText } from './mergeBase/ancestry'
export { keepSent, rememberLocalText } from './mergeBase/mergeBases'
export { clearOfflineIdMap } from './queue/idMap'
export {
  clearOfflineQueue,
  countQueuedWrites,
  isFeatureDisabledItem,
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
  removeQueuedWritesForNotes,
  subscribeOfflineQueue,
} from './queue/items'
export { exportQueueDiagnostics, retryAllQueueItems, retryQueueItem } from './queue/retry'
export {
  listItemsWithUnsentText,
  localNoteWithUnsentText,
  mergeTitleWithUnsent,
  rememberNewTitle,
} from './reading/notesWithUnsentText'
export { isOfflineDataMode, isServerSlow, keepConfirmed, rejectIfServerOffline } from './reading/reads'
export { isNoteInaccessible, readNoteFromServer } from './reading/serverNote'
export { findListedTitle, recallSpaceListing } from './reading/spaceListing'
export { installSaveChain } from './saveChain/install'
export { confirmNoteSave } from './saveChain/settle'
export { hasUnsentSharedText, isEditedInDocument, listMemoryOnlyNotes } from './shared/sharedNotes'
export { getMeta, setMeta } from './store/lists'
export { deleteNote, deleteNotes, getNote, putNote, putSortOrders, toCompleteNote } from './store/notes'
export { endLongWait, followLongWait, longWait } from './sync/longWait'
export {
  bootstrap,
  cacheNoteContent,
  getSyncSummary,
  requestOfflineWorkspaceSync,
  SYNC_SNAPSHOT_APPLIED_EVENT,
  type SyncEngineState,
  type SyncNowResult,
  type SyncSummary,
  sendQueue,
  sendWaitingNotes,
  setMemberships,
  signOutAndDeleteLocalData,
  subscribeSyncSummary,
  syncNow,
  teardown,
} from './sync/syncEngine'
export { traceStep } from './trace'
export { usePersistedDraft } from './usePersistedDraft'
