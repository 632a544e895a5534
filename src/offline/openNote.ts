/*
 * When a pane opens a note for editing:
 *   1. `takeOverQueuedText(id)`: show this text on its `baseVersion`, without asking.
 *   2. else `loadDraft(id)` of `@/offline` and `shouldOfferRestore(draft, …server copy)`: ask once. Restore:
 *      `takeOverDraft(draft)`, then save its text on `draft.baseVersion`. Discard: `discardDraft(draft)`.
 * After a failed save, ask before leaving unless `isTextStored(id, text)`. Errors with `queued: true` are queued
 * already.
 * A response may contain a title changed on another device: show it unless the title field has unsent text.
 */

export { hasOpenConflict, recordVersionConflict } from './conflicts/records'
export { type ConflictResolvedDetail, hasUnresolvedLocalEdits } from './conflicts/resolve'
export {
  clearDraft,
  confirmDrafts,
  type DraftText,
  draftTextFor,
  dropDraftText,
  hasOnlyTitleChange,
  readDraft,
  saveTypedTitle,
  shouldOfferRestore,
  takeOverDraft,
} from './drafts/drafts'
export { isQueuedByOtherWindow } from './drafts/orphanedDrafts'
export { discardDraft, isTextStored, takeOverQueuedText } from './drafts/unsentText'
export {
  descendsFrom,
  extendAncestry,
  isOtherFormat,
  mergeAncestry,
  mergeNoteTitle,
  mergeNoteTitleUnlessOlder,
  rememberAncestry,
  rememberSentText,
} from './mergeBase/ancestry'
export type { NotePayload } from './mergeBase/ancestryRecords'
export {
  dropSharedMergeBase,
  keepMergeBase,
  keepSharedMergeBase,
  prepareMerge,
  recallSharedMergeBase,
} from './mergeBase/mergeBases'
export { rebase, rebaseOrMerge } from './mergeBase/rebase'
export { getOfflineSnapshot } from './mergeBase/snapshots'
export { onConversion } from './merging/conversions'
export { enqueueOfflineWrite } from './queue/coalesce'
export { hasLeftQueue, markFeatureDisabled } from './queue/items'
export {
  addUnsentToAncestry,
  hasTextOfOtherWindows,
  readAgainIfChanged,
  setMergeBaseToShown,
} from './reading/notesWithUnsentText'
export type { CodedError } from './saveChain/codedError'
export { isVersionConflict } from './saveChain/safety'
export { setEditedInDocument, setMemoryOnly } from './shared/sharedNotes'
export { createLongWaitDetector } from './sync/longWait'
