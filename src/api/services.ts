import type { SpaceListing } from './listingRecords'
import type { Note, Notebook, NoteListItem, Tag } from './records'

export type NoteWriteKind = 'createNote' | 'updateNote' | 'deleteNote'

/** A note write handed to the offline queue. */
export interface OfflineWrite {
  type: NoteWriteKind
  noteId: string
  /** The route as the caller gave it, without the API base. */
  url: string
  method: string
  body?: Record<string, unknown>
  /** Why it isn't with the server: the status of its refusal, or a word for what went wrong. */
  why?: string | number
}

/** A note of the local store. List rows are kept there too; only a complete note holds its text. */
export type LocalNote = NoteListItem & {
  content?: string
  __detailCached?: boolean
  /** The text that the device had before the server listed a newer version, for as long as that isn't here. */
  __earlier?: Pick<Note, 'version' | 'title' | 'content' | 'contentText' | 'contentFormat' | 'updatedAt'>
}

/** A file of the local store. */
interface KeptFile {
  id: string
  noteId: string
  filename: string
  mimeType: string
  size: number
}

export interface OfflineReadHooks<T> {
  onOnline?(answer: T): void
  onFallback?(answer: T): void
  /** The server keeps silent, and the device's copy is shown. For those who can take the answer when it comes. */
  onSilence?: OnLateResponse<T>
}

export type OnLateResponse<T> = (coming: Promise<T>) => void

/**
 * What the features above lend to the line to the server. All of it is optional: without an offline store, a failed note
 * write fails visibly and reads ask only the server.
 */
export interface ApiServices {
  shouldQueueOffline(path: string, method: string, error: unknown): boolean
  classifyNoteWrite(path: string, method: string): NoteWriteKind | null | undefined
  createClientUuid(): string
  /** false: storage refused the write, and nobody else holds it. */
  enqueueOfflineWrite(write: OfflineWrite): boolean
  removeQueuedWritesForNotes(noteIds: readonly string[]): number
  cacheNoteContent(note: Note): Promise<unknown>
  /** Of the local store, as the next one. */
  deleteNote(noteId: string): Promise<unknown>
  getNote(noteId: string): Promise<LocalNote | null | undefined>
  getOfflineAttachment(id: string): Promise<KeptFile | undefined>
  getOfflineAttachmentsByNote(noteId: string): Promise<{ id: string; blob: Blob }[]>
  markOfflineAttachmentsAccessed(ids: readonly string[]): Promise<unknown>
  readWithOfflineFallback<T>(
    network: () => Promise<T>,
    local: () => Promise<T>,
    hooks?: OfflineReadHooks<T>,
  ): Promise<T>
  getNoteOfflineFirst(noteId: string, network: () => Promise<Note>): Promise<Note>
  /** What lists and trees show of a space, as the server has it now; null where it can't say that in one answer. */
  readSpaceListing(workspaceId: string): Promise<SpaceListing | null>
  getAllNotebooks(): Promise<Notebook[]>
  getAllNotes(): Promise<LocalNote[]>
  /** Whose lists this device has read: of others it doesn't know whether they are empty. */
  listKnownSpaces(): Promise<string[]>
  getAllTags(): Promise<Tag[]>
  installTaskOfflineApi(api: object, scope: { getServerUrl(): string; getWorkspaceId(): string }): unknown
  disableQuickLogin(): Promise<unknown>
  /** Shows a failure that no caller is there to show. */
  showError(message: string): void
}

const services: Partial<ApiServices> = {}

export function provideApiServices(provided: Partial<ApiServices>): void {
  Object.assign(services, provided)
}

export const apiServices = (): Readonly<Partial<ApiServices>> => services
