import { callServer } from './callServer'
import type { Attachment, Note, Notebook, Tag } from './records'
import { apiRequest } from './request'
import { always, route, withQuery } from './routeHelpers'
import { getBaseUrl } from './serverAddress'
import { personalWorkspace } from './session'

/*
 * How a device keeps a copy of a whole space: a plan, all its notes page by page, and from then on only what has changed.
 * `sequence` is how far the copy has come in the server's record of changes.
 */

export interface OfflineSyncPlan {
  notebooks: Notebook[]
  tags: Tag[]
  noteCount: number
  serverSequence: number
  /** Another one: the reader's rights are others, or the space has another history. Everything has to come anew. */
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

/** For the reader it is no longer in this space, whatever became of it. */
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
  /** "personal", or "workspace:" and its id. */
  scopeKey: string
  sequence: number
}

/** null: the personal space. */
type WorkspaceId = string | null

const snapshotPage = 80
const changePage = 500

export const offlineSyncRequests = {
  plan: (workspaceId: WorkspaceId, after: number, signal: AbortSignal) =>
    read<OfflineSyncPlan>('plan', workspaceId, { after }, signal),
  snapshot: (workspaceId: WorkspaceId, cursor: string, snapshotSequence: number, signal: AbortSignal) =>
    read<OfflineSyncSnapshotPage>('snapshot', workspaceId, { limit: snapshotPage, cursor, snapshotSequence }, signal),
  changes: (workspaceId: WorkspaceId, after: number, signal: AbortSignal) =>
    read<OfflineSyncChangePage>('changes', workspaceId, { after, limit: changePage }, signal),
  acknowledge: (ack: OfflineSyncAck, signal: AbortSignal) =>
    apiRequest<unknown>('/offline-sync/ack', { method: 'POST', body: JSON.stringify(ack), signal }),
}

function read<T>(
  step: string,
  workspaceId: WorkspaceId,
  query: Record<string, string | number>,
  signal: AbortSignal,
): Promise<T> {
  const sent = Object.entries({ workspaceId: workspaceId ?? personalWorkspace, ...query })
  const path = withQuery(
    `/offline-sync/${step}`,
    Object.fromEntries(sent.map(([name, value]) => [name, always(value)])),
  )
  return apiRequest<T>(path, { cache: 'no-store', signal })
}

interface WatchedCall {
  signal: AbortSignal
  /** So long may the download stand still. */
  timeout: number
  failure(status: number): string
}

/** A whole attachment, however long it takes while something arrives. */
export function fetchWatchedAttachment(id: string, { failure, ...call }: WatchedCall): Promise<Blob> {
  const address = getBaseUrl() + route`/attachments/${id}`
  const headers = { Accept: 'application/json' }
  return callServer(address, { ...call, headers, cache: 'no-store' }, async (response, goesOn) => {
    if (!response.ok) throw new Error(failure(response.status))
    if (!response.body) return response.blob()
    const watched = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, reader) {
        goesOn()
        reader.enqueue(piece)
      },
    })
    return new Response(response.body.pipeThrough(watched), response).blob()
  })
}
