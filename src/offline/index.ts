import type { ContentFormat, Note } from '@/api/records'
import type { ApiServices, LocalNote, OfflineWrite } from '@/api/services'

/*
 * The door of this room. Signatures first: the bodies follow file by file, and these declarations turn into exports.
 *
 * What a pane does when it opens a note for editing:
 *   1. `takeOverQueuedText(id)`: text that still waits for the server. Show it, on its `baseVersion`; ask nothing.
 *   2. else `loadDraft(id)` and `shouldOfferRestore(draft, …server copy)`: ask once. Restore: `takeOverDraft(draft)`,
 *      then save its text on `draft.baseVersion`. Discard: `forceClearDraft(id)`.
 * Drafts of other living windows, confirmed ones and those of an open conflict are never offered.
 *
 * After a failed save, `isTextKept(id, text)` says whether this device holds that text (draft or queue). If not, say so
 * and ask before leaving. An error with `queued: true` needs no further `enqueueOfflineWrite`.
 *
 * A save's answer may carry a newer title than the one sent, when only another device changed it: show the answer's
 * title unless the title field holds unsent text.
 */

// ---- start-up ----

/** For `provideApiServices`. */
export declare const offlineServices: Partial<ApiServices>
/** Listeners of this room, once; before the first read. */
export declare function startOffline(): void
/** The four guards around `api.updateNote`, in their order, once; before the first render. */
export declare function installSaveChain(): void

// ---- sync ----

export type SyncEngineState = 'idle' | 'bootstrapping' | 'ready' | 'error'

export interface SyncSummary {
  state: SyncEngineState
  lastError: string | null
  pending: number
  versionConflicts: number
  lastSyncAt: number | null
}

export interface SyncNowResult {
  ok: boolean
  pending: number
  versionConflicts: number
  lastSyncAt?: number
  error?: string
}

export declare function bootstrap(user: { id: string }): Promise<void>
export declare function syncNow(): Promise<SyncNowResult>
export declare function teardown(): void
export declare function getSyncSummary(): SyncSummary
export declare function subscribeSyncSummary(listener: (summary: SyncSummary) => void): () => void
/** `sorna:sync-snapshot-applied` */
export declare const SYNC_SNAPSHOT_APPLIED_EVENT: string

// ---- local store ----

export declare function getNote(noteId: string): Promise<LocalNote | undefined>
export declare function putNote(note: LocalNote): Promise<void>
export declare function deleteNotes(noteIds: string[]): Promise<void>
/** Stores a complete note, never an older version over a newer one. */
export declare function cacheNoteContent(note: Note): Promise<void>
export declare function isNoteDetailCached(note: LocalNote | null | undefined): boolean
/** The server's own copy, or an error: never a copy from this device. */
export declare function readNoteFromServer(noteId: string): Promise<Note>

// ---- queue ----

export interface OfflineQueueItem extends Omit<OfflineWrite, 'body'> {
  id: string
  body: Record<string, unknown> | null
  enqueuedAt: number
  retryCount: number
  conflict?: boolean
  blocked?: boolean
  retryable?: boolean
  errorCode?: string
  serverVersion?: number
  failedAt?: number
  lastAttemptAt?: number
  lastHttpStatus?: number
  message?: string
}

/** Text of a note that waits for the server. */
export interface QueuedText {
  title?: string
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  /** The server version the text was written against. */
  baseVersion: number
}

/** `false`: the device refused to store it. */
export declare function enqueueOfflineWrite(write: OfflineWrite): boolean
export declare function countQueuedWrites(): number
export declare function loadOfflineQueue(): OfflineQueueItem[]
export declare function listFailedQueueItems(): OfflineQueueItem[]
export declare function queuedPayloadOf(item: OfflineQueueItem): Omit<QueuedText, 'baseVersion'>
export declare function subscribeOfflineQueue(listener: (length: number) => void): () => void
export declare function retryQueueItem(id: string): boolean
export declare function retryAllQueueItems(): number
export declare function exportQueueDiagnostics(): string
export declare function clearOfflineQueue(): void
export declare function clearOfflineIdMap(): void
/** The newest waiting text of the note; from now on it is this page's. */
export declare function takeOverQueuedText(noteId: string): QueuedText | null

// ---- drafts ----

export interface DraftText {
  noteId: string
  editorMode: 'md' | 'tiptap'
  content: string
  contentText: string
  title: string
  /** The server version the text was written against. */
  baseVersion: number
  savedAt: number
}

export interface NoteDraft extends DraftText {
  conflicted?: true
  serverVersion?: number
}

/** `false`: the device refused to store it. */
export declare function saveDraft(draft: DraftText): boolean
/** The draft this page may show or offer: its own, else one left behind by a closed page and never confirmed. */
export declare function loadDraft(noteId: string): NoteDraft | null
export declare function shouldOfferRestore(
  draft: NoteDraft | null,
  serverVersion: number,
  serverUpdatedAt: string,
  serverContent?: string,
  serverTitle?: string,
): boolean
export declare function takeOverDraft(draft: NoteDraft): void
/** After a confirmed save: the draft goes after a grace, unless it holds newer text. */
export declare function clearDraft(noteId: string): boolean
export declare function forceClearDraft(noteId: string): void
/** Is exactly this text stored on the device, as this page's draft or queued write? */
export declare function isTextKept(noteId: string, text: { title?: string; content?: string }): boolean

// ---- saves and conflicts ----

/**
 * Settles draft and queued update after a save that did not go through `api.updateNote`. `sentAt` (`Date.now()` when the
 * request left) keeps text that was written since.
 */
export declare function confirmNoteSave(note: Note, sentAt?: number): void

export interface NotePayload {
  title?: string
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  version?: number
}

export interface ConflictResolvedDetail {
  note: Note
  resolvedLocal: { title: string; content: string; contentText: string; contentFormat?: ContentFormat }
}

/** `sorna:note-conflict-auto-resolved`, with `ConflictResolvedDetail`. */
export declare const CONFLICT_AUTO_RESOLVED_EVENT: string
/** Has this page a conflict on the note that the next sync will settle? */
export declare function hasOpenConflict(noteId: string): boolean
export declare function recordVersionConflict(
  noteId: string,
  payload: NotePayload,
  baseVersion: number,
  server: Note | null,
): void
/** Does the editor hold text that is neither the resolved local side nor the server's note? */
export declare function hasUnresolvedLocalEdits(
  state: { title?: string; content: string },
  title: string,
  detail: ConflictResolvedDetail,
): boolean
