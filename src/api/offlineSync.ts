import { callServer } from './callServer'
import type { Attachment, Note, Notebook, Tag } from './records'
import { apiRequest } from './request'
import { watchResponseProgress } from './responseProgress'
import { keepEmpty, route, withQuery } from './routeHelpers'
import { getBaseUrl } from './serverAddress'
import { personalWorkspace } from './session'

/*
 * Requests that keep a copy of a whole workspace on this device: a plan, then all notes page by page, later only
 * changes. `sequence` is the position of the copy in the server's change log.
 */

export interface OfflineSyncPlan {
  notebooks: Notebook[]
  tags: Tag[]
  noteCount: number
  serverSequence: number
  /** Changes with the user's rights and the history of the workspace. The copy must then be loaded again. */
  accessFingerprint: string
  resetRequired: boolean
}

export type OfflineAttachmentDescriptor = Pick<Attachment, 'id' | 'filename' | 'mimeType' | 'size'> & { noteId: string }

export interface OfflineNoteItem {
  operation?: 'upsert'
  note: Note
  attachments: OfflineAttachmentDescriptor[]
  attachmentDownloadAllowed: boolean
}

export interface OfflineSyncSnapshotPage {
  items: OfflineNoteItem[]
  hasMore: boolean
  nextCursor: string | null
  snapshotSequence: number
}

/** The note was deleted or moved, or the user can't read it any more. */
export interface OfflineDeletion {
  operation: 'delete'
  noteId: string
}

export interface OfflineSyncChangePage {
  items: (OfflineNoteItem | OfflineDeletion)[]
  nextSequence: number
  hasMore: boolean
  resetRequired: boolean
}

interface OfflineSyncAck {
  clientId: string
  /** 'personal' or 'workspace:<id>'. */
  scopeKey: string
  sequence: number
}

/** null: the personal space. */
type WorkspaceId = string | null

const notePageSize = 80
const changePageSize = 500

export const offlineSyncRequests = {
  plan: (workspaceId: WorkspaceId, after: number, signal: AbortSignal) =>
    read<OfflineSyncPlan>('plan', workspaceId, { after }, signal),
  snapshot: (workspaceId: WorkspaceId, cursor: string, snapshotSequence: number, signal: AbortSignal) =>
    read<OfflineSyncSnapshotPage>('snapshot', workspaceId, { limit: notePageSize, cursor, snapshotSequence }, signal),
  changes: (workspaceId: WorkspaceId, after: number, signal: AbortSignal) =>
    read<OfflineSyncChangePage>('changes', workspaceId, { after, limit: changePageSize }, signal),
  acknowledge: (ack: OfflineSyncAck, signal: AbortSignal) =>
    apiRequest<unknown>('/offline-sync/ack', { method: 'POST', body: JSON.stringify(ack), signal }),
}

function read<T>(
  step: string,
  workspaceId: WorkspaceId,
  query: Record<string, string | number>,
  signal: AbortSignal,
): Promise<T> {
  const parameters = Object.entries({ workspaceId: workspaceId ?? personalWorkspace, ...query })
  const path = withQuery(
    `/offline-sync/${step}`,
    Object.fromEntries(parameters.map(([name, value]) => [name, keepEmpty(value)])),
  )
  return apiRequest<T>(path, { cache: 'no-store', signal })
}

interface WatchedCall {
  signal: AbortSignal
  /** Milliseconds without any progress after which the download fails. */
  timeout: number
  failure(status: number): string
}

/** Downloads an attachment. The time limit restarts with every chunk. */
export function fetchWatchedAttachment(id: string, { failure, ...call }: WatchedCall): Promise<Blob> {
  const address = getBaseUrl() + route`/attachments/${id}`
  const headers = { Accept: 'application/json' }
  return callServer(address, { ...call, headers, cache: 'no-store' }, async (response, restartTimeout) => {
    if (!response.ok) throw new Error(failure(response.status))
    return watchResponseProgress(response, restartTimeout).blob()
  })
}
