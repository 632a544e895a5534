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

/*
 * When a pane opens a note for editing:
 *   1. `takeOverQueuedText(id)`: show this text on its `baseVersion`, without asking.
 *   2. else `loadDraft(id)` and `shouldOfferRestore(draft, …server copy)`: ask once. Restore: `takeOverDraft(draft)`,
 *      then save its text on `draft.baseVersion`. Discard: `discardDraft(draft)`.
 * After a failed save, ask before leaving unless `isTextStored(id, text)`. Errors with `queued: true` are queued
 * already.
 * A response may contain a title changed on another device: show it unless the title field has unsent text.
 */

/** For `registerApiServices`. */
export const offlineServices = {
  shouldQueueOffline,
  classifyNoteWrite,
  createClientUuid: randomUuid,
  enqueueOfflineWrite,
  sendNewNotes,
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

let hasStarted = false

/** Registers this folder's listeners, once. Call before the first read. */
export function startOffline(): void {
  if (hasStarted) return
  hasStarted = true
  window.addEventListener('online', () => setOfflineDataMode(false))
  // Remembers the signed-in user, for text that is stored after a forced sign-out.
  on('sorna:token-changed', getOfflineScope)
  getOfflineScope()
  notifyOnChangesInOtherWindows()
  watchLostChanges()
  // Text written while notes were disabled in the workspace may be accepted now.
  realtimeClient.on('workspace:updated', () => {
    if (countQueuedWrites() > 0) void sendWaitingNotes()
  })
  onSendOpportunity(() => void sendOrphanedTexts())
  watchClosedSpaces()
  void cleanUpSignedOutAccounts()
  scheduleOldTextCleanup()
  void discoverOtherPages()
}

export { changeNoteText } from './changeNoteText'
export { isWorkspaceClosed, leaveClosedSpaces, registerUnsentContent } from './closedSpaces'
export { conflictCopyTitle } from './conflicts/copyId'
export { hasPendingCopyNotice, startCopyNotices } from './conflicts/notifyConflictCopies'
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
export { createNoteAtOnce } from './createNoteAtOnce'
export { clearDiskCopy, recovered, recoverFromDisk } from './device/diskCopy'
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
export {
  clearDraft,
  confirmDrafts,
  type DraftText,
  draftTextFor,
  dropDraftText,
  forceClearDraft,
  hasOnlyTitleChange,
  loadDraft,
  type NoteDraft,
  readDraft,
  saveDraft,
  saveTypedTitle,
  shouldOfferRestore,
  takeOverDraft,
} from './drafts/drafts'
export { hasOrphanedDraftOf, isQueuedByOtherWindow } from './drafts/orphanedDrafts'
export {
  discardDraft,
  findUnsentText,
  isTextQueued,
  isTextStored,
  type QueuedText,
  takeOverQueuedText,
} from './drafts/unsentText'
export {
  ancestryOf,
  descendsFrom,
  extendAncestry,
  isOtherFormat,
  mergeAncestry,
  mergeNoteTitle,
  mergeNoteTitleUnlessOlder,
  rememberAncestry,
  rememberOwnText,
  rememberSentText,
  rememberServerText,
} from './mergeBase/ancestry'
export type { NotePayload } from './mergeBase/ancestryRecords'
export {
  dropSharedMergeBase,
  keepMergeBase,
  keepSent,
  keepSharedMergeBase,
  prepareMerge,
  recallSharedMergeBase,
  rememberLocalText,
} from './mergeBase/mergeBases'
export { rebase, rebaseOrMerge } from './mergeBase/rebase'
export { getOfflineSnapshot } from './mergeBase/snapshots'
export { onConversion } from './merging/conversions'
export { enqueueOfflineWrite } from './queue/coalesce'
export { clearOfflineIdMap } from './queue/idMap'
export {
  clearOfflineQueue,
  countQueuedWrites,
  hasLeftQueue,
  isFeatureDisabledItem,
  isVersionConflictItem,
  listFailedQueueItems,
  loadOfflineQueue,
  markFeatureDisabled,
  type OfflineQueueItem,
  queuedPayloadOf,
  removeQueuedWritesForNotes,
  subscribeOfflineQueue,
} from './queue/items'
export { exportQueueDiagnostics, retryAllQueueItems, retryQueueItem } from './queue/retry'
export {
  addUnsentToAncestry,
  hasTextOfOtherWindows,
  listItemsWithUnsentText,
  localNoteWithUnsentText,
  mergeTitleWithUnsent,
  readAgainIfChanged,
  rememberNewTitle,
  setMergeBaseToShown,
} from './reading/notesWithUnsentText'
export { isOfflineDataMode, isServerSlow, keepConfirmed, rejectIfServerOffline } from './reading/reads'
export { isNoteInaccessible, readNoteFromServer } from './reading/serverNote'
export { findListedTitle, recallSpaceListing } from './reading/spaceListing'
export { type CodedError, makeCodedError } from './saveChain/codedError'
export { installSaveChain } from './saveChain/install'
export { isVersionConflict } from './saveChain/safety'
export { confirmNoteSave } from './saveChain/settle'
export {
  hasUnsentSharedText,
  isEditedInDocument,
  listMemoryOnlyNotes,
  setEditedInDocument,
  setMemoryOnly,
} from './shared/sharedNotes'
export { getMeta, setMeta } from './store/lists'
export { deleteNote, deleteNotes, getNote, putNote, putSortOrders, toCompleteNote } from './store/notes'
export { createLongWaitDetector, endLongWait, followLongWait, longWait } from './sync/longWait'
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
export { readTrace, traceStep } from './trace'
export { usePersistedDraft } from './usePersistedDraft'
