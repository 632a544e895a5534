import type { SpaceListing } from './listingRecords'
import type { Note, Notebook, NoteListItem, Tag } from './records'

export type NoteWriteKind = 'createNote' | 'updateNote' | 'deleteNote'

export interface OfflineWrite {
  type: NoteWriteKind
  noteId: string
  /** Path without the API base. */
  url: string
  method: string
  body?: Record<string, unknown>
  /** Why the server doesn't have it yet: the HTTP status, or a code such as 'timeout'. */
  why?: string | number
}

/** A note in the local store. Notes that were only loaded as part of a list have no `content`. */
export type LocalNote = NoteListItem & {
  content?: string
  __detailCached?: boolean
  /** The stored text of an older version, until the listed newer version has been loaded. */
  __earlier?: Pick<Note, 'version' | 'title' | 'content' | 'contentText' | 'contentFormat' | 'updatedAt'>
}

interface StoredFile {
  id: string
  noteId: string
  filename: string
  mimeType: string
  size: number
}

export interface OfflineReadHooks<T> {
  onOnline?(answer: T): void
  onFallback?(answer: T): void
  /** Called with the pending response when the local copy is returned because the server is slow. */
  onSlowResponse?: OnSlowResponse<T>
}

export type OnSlowResponse<T> = (response: Promise<T>) => void

/** Functions of higher layers, all optional: without an offline store, writes can fail, and reads ask the server. */
export interface ApiServices {
  shouldQueueOffline(path: string, method: string, error: unknown): boolean
  classifyNoteWrite(path: string, method: string): NoteWriteKind | null | undefined
  createClientUuid(): string
  /** Returns false if the write couldn't be stored. The caller must handle it then, or the change is lost. */
  enqueueOfflineWrite(write: OfflineWrite): boolean
  /** Sends the queued new notes that a request names: without them, the server refuses it. undefined: there are none. */
  sendNewNotes(address: string, body: unknown): Promise<void> | undefined
  removeQueuedWritesForNotes(noteIds: readonly string[]): number
  /** Merges a changed title with titles that were entered on this device and not sent yet. */
  mergeTitleWithUnsent(note: Pick<Note, 'id' | 'title' | 'version'>, title: string): string
  cacheNoteContent(note: Note): Promise<unknown>
  /** Deletes from the local store; `getNote` reads from it. */
  deleteNote(noteId: string): Promise<unknown>
  getNote(noteId: string): Promise<LocalNote | null | undefined>
  getOfflineAttachment(id: string): Promise<StoredFile | undefined>
  getOfflineAttachmentsByNote(noteId: string): Promise<{ id: string; blob: Blob }[]>
  markOfflineAttachmentsAccessed(ids: readonly string[]): Promise<unknown>
  readWithOfflineFallback<T>(
    network: () => Promise<T>,
    local: () => Promise<T>,
    hooks?: OfflineReadHooks<T>,
  ): Promise<T>
  getNoteOfflineFirst(noteId: string, network: () => Promise<Note>): Promise<Note>
  /** The current listing of a workspace from the server. null if the server doesn't offer it. */
  readSpaceListing(workspaceId: string): Promise<SpaceListing | null>
  getAllNotebooks(): Promise<Notebook[]>
  getAllNotes(): Promise<LocalNote[]>
  /** Notes that were created on this device and that the server doesn't know yet. */
  getNewNotes(): Promise<LocalNote[]>
  /** Ids of the workspaces whose lists are stored on this device. For others, an empty local list means nothing. */
  listCachedWorkspaceIds(): Promise<string[]>
  getAllTags(): Promise<Tag[]>
  installTaskOfflineApi(api: object, scope: { getServerUrl(): string; getWorkspaceId(): string }): unknown
  disableQuickLogin(): Promise<unknown>
  /** Shows an error that no caller handles. */
  showError(message: string): void
}

const services: Partial<ApiServices> = {}

export function registerApiServices(provided: Partial<ApiServices>): void {
  Object.assign(services, provided)
}

export const apiServices = (): Readonly<Partial<ApiServices>> => services
