/*
 * Sends the requests for attachments of notes, for the file library and for the folders that hold
 * attachments. Answers that can carry signed URLs pass through `registerUrlsOf` before the caller
 * gets them, so a new route that returns files needs the same wrapper. Uploads send a form with a
 * time limit that depends on the file, while other changes send JSON. Only the details of a single
 * file have a fallback on this device: `files.get` gets a second reader, `readStoredFile`, which
 * builds a reduced record from the offline store.
 */
import { t } from '@/i18n'
import { registerUrlsOf } from '../attachmentAccess'
import type { Attachment, Flag, SuccessResponse } from '../records'
import {
  getJson,
  getJsonWithFolderUnlock,
  ifDefined,
  readNetworkFirst,
  route,
  sendForm,
  sendJson,
  withQuery,
  workspaceQuery,
} from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { apiServices } from '../services'
import { withBase } from '../updateBody'
import { longUploadTimeout } from '../upload'

/**
 * Taken from `Attachment`, so that the map of a whole page can't drift from the map of a single
 * file.
 */
type AccessUrls = Attachment['accessUrls']

export interface LibraryFile extends Attachment {
  thumbnailUrl?: string
  /** SHA-256 of the content. */
  hash?: string
  /**
   * An empty string if the record comes from `readStoredFile`, so check it before parsing it as a
   * date.
   */
  createdAt: string
  folderId?: string | null
  /** Whether the user may rename and delete it. */
  mayChange?: boolean
  /** Permanent public link, relative to the server. Absent if the user can't download the file. */
  directUrl?: string
  /** Absent if no note uses the file. */
  primaryNote?: {
    id: string
    title: string
    notebookId: string | null
    notebookName?: string | null
    notebookIcon?: string | null
  }
}

interface AttachmentReference {
  id: string
  title: string
  isPrimary: boolean
  isTrashed: Flag
  notebookName?: string
  notebookIcon?: string
  updatedAt: string
}

interface PlannerUse {
  id: string
  kind: 'task' | 'moment'
  /** The task's title or the moment's text; may be empty. */
  text: string
  createdAt: string
}

/** Uses are absent offline and in lists. */
export interface FileDetails extends LibraryFile {
  references?: AttachmentReference[]
  otherUses?: PlannerUse[]
  /** The file is also used by content that the user can't read. */
  hasHiddenUses?: boolean
}

/**
 * The folders form a tree through `parentId`; null marks a folder at the top level.
 */
export interface AttachmentFolder {
  id: string
  name: string
  parentId: string | null
  fileCount?: number
}

export interface FileStats {
  total: number
  totalBytes: number
  images: { count: number }
  files: { count: number }
  /** Files uploaded in the file library, not in an editor. */
  myUploads?: { total: number; referenced: number; unreferenced: number }
  unreferenced?: { count: number }
  /** `mode`: 'object' for object storage, 'fallback' for the local disk while object storage is unavailable. */
  storage?: { mode: string; bucket?: string; prefix?: string }
}

/**
 * `files.list` copies these fields one by one. A field added here has no effect until it is added
 * there, too.
 */
export interface FileListQuery {
  category?: 'image' | 'file'
  filter?: 'unreferenced' | 'myUploads'
  /** Only with the filter 'myUploads'. */
  myUploadsRef?: 'referenced' | 'unreferenced'
  mime?: string
  notebookId?: string
  noteId?: string
  folderId?: string
  q?: string
  sort?: 'created_desc' | 'created_asc' | 'size_desc' | 'size_asc' | 'name_asc' | 'name_desc'
  order?: string
  page?: number
  pageSize?: number
}

export interface FileListPage {
  items: LibraryFile[]
  total: number
  /**
   * One map for the page, besides the `accessUrls` that an item may have as an `Attachment`.
   */
  accessUrls?: AccessUrls
}

export const fileRoutes = {
  attachments: {
    // The note's id travels as a form field next to the file, not in the path. `failure` turns the
    // HTTP status into the translated message.
    upload: (noteId: string, file: File) =>
      registerUrlsOf(
        sendForm<Attachment>(
          '/attachments',
          [
            ['file', file],
            ['noteId', noteId],
          ],
          { failure: (status) => t('api.failed.attachment', { status }), timeout: longUploadTimeout(file) },
        ),
      ),
    // Only builds the address and sends nothing. The base URL is read at each call, so an address
    // that was kept still points to the old server after a change.
    urlFor: (id: string) => getBaseUrl() + route`/attachments/${id}`,
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/attachments/${id}`),
    /** The server downloads an image from the web. `source`: the feature that requested it. */
    importRemoteImage: (noteId: string, url: string, source: string) =>
      registerUrlsOf(sendJson<Attachment>('POST', '/attachments/import-remote-image', { noteId, url, source })),
  },

  files: {
    stats: () => getJsonWithFolderUnlock<FileStats>(withQuery('/files/stats', workspaceQuery())),
    // `myUploadsRef` is dropped unless the filter fits: `{ filter: 'unreferenced', myUploadsRef:
    // 'referenced' }` sends only the filter. The workspace is spread in last, so that no field of
    // the query can override it.
    list: (query: FileListQuery = {}) =>
      registerUrlsOf(
        getJsonWithFolderUnlock<FileListPage>(
          withQuery('/files', {
            category: query.category,
            filter: query.filter,
            myUploadsRef: query.filter === 'myUploads' ? query.myUploadsRef : undefined,
            mime: query.mime,
            notebookId: query.notebookId,
            noteId: query.noteId,
            folderId: query.folderId,
            q: query.q,
            sort: query.sort,
            order: query.order,
            page: ifDefined(query.page),
            pageSize: ifDefined(query.pageSize),
            ...workspaceQuery(),
          }),
        ),
      ),
    // Both sources are passed as functions, so that neither is read before `readNetworkFirst` asks
    // for it. Only the answer from the network has URLs to register; the stored record contains
    // none.
    get: (id: string) =>
      readNetworkFirst<FileDetails>(
        () => registerUrlsOf(getJsonWithFolderUnlock(route`/files/${id}`)),
        () => readStoredFile(id),
      ),
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/files/${id}`),
    /** Deletes all files but those in `failed`. */
    batchRemove: (ids: readonly string[]) =>
      sendJson<{ deleted: number; failed: { id: string; reason: string }[] }>('POST', '/files/batch-delete', { ids }),
    // Sends `'one value'` where routes such as `updateHabit` pass a merge base, since there is
    // just one field to set. `unchanged` is optional in the answer, so its absence must not be
    // read as an error.
    rename: (id: string, filename: string) =>
      sendJson<{ filename: string; unchanged?: boolean }>(
        'PATCH',
        route`/files/${id}`,
        withBase({ filename }, 'one value'),
      ),
    // Unlike `attachments.upload`, this needs no note and sends the workspace in the query.
    // Without options, the form list still has four entries, three of them undefined, so
    // `sendForm` has to keep accepting undefined values.
    upload: (file: File, options: { noteId?: string; notebookId?: string; folderId?: string } = {}) =>
      registerUrlsOf(
        sendForm<LibraryFile>(
          withQuery('/files/upload', workspaceQuery()),
          [
            ['file', file],
            ['noteId', options.noteId],
            ['notebookId', options.notebookId],
            ['folderId', options.folderId],
          ],
          { failure: (status) => t('api.failed.file', { status }), timeout: longUploadTimeout(file) },
        ),
      ),
  },

  attachmentFolders: {
    // Sends no workspace, in contrast to `files.list` and `files.stats`.
    list: () => getJson<{ folders: AttachmentFolder[] }>('/attachment-folders'),
    // JSON leaves out an undefined `parentId` but keeps null, so the two reach the server as
    // different requests.
    create: (name: string, parentId?: string | null) =>
      sendJson<AttachmentFolder>('POST', '/attachment-folders', { name, parentId }),
    rename: (id: string, name: string) =>
      sendJson<SuccessResponse>('PATCH', route`/attachment-folders/${id}`, withBase({ name }, 'one value')),
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/attachment-folders/${id}`),
  },
}

/**
 * The fallback of `files.get`. It rejects instead of returning null, so callers handle a missing
 * file like any other failed request.
 */
async function readStoredFile(id: string): Promise<FileDetails> {
  // The service is optional. If it isn't registered, `?.` gives undefined, which ends in the same
  // error as a file that isn't stored.
  const stored = await apiServices().getOfflineAttachment?.(id)
  if (!stored) throw new Error(t('offline.store.fileMissing'))
  const { noteId, filename, mimeType, size } = stored
  // The store keeps no category, so it is derived from the MIME type: `image/png` becomes 'image',
  // `application/pdf` becomes 'file'.
  const category = mimeType.startsWith('image/') ? 'image' : 'file'
  // The URL is relative to the server, unlike the result of `attachments.urlFor`. Fields that the
  // store can't supply, such as `mayChange`, `hash` and `references`, stay undefined, so callers
  // must treat them as unknown.
  return { id, noteId, filename, mimeType, size, category, url: `/api/attachments/${id}`, createdAt: '' }
}
