import { folderUnlockHeaders } from '../folderUnlock'
import { directJson } from '../routeHelpers'

export interface NoteTransferRequest {
  sourceNoteIds: string[]
  /** null: the personal space. */
  targetWorkspaceId: string | null
  targetNotebookId: string
  mode: 'copy' | 'move'
  includeAttachments: boolean
  includeTags: boolean
  /** Those of the preview, for the execution. */
  expectedVersions?: Record<string, number>
}

export interface NoteTransferPreview {
  canExecute: boolean
  noteCount: number
  tagCount: number
  attachmentCount: number
  attachmentBytes: number
  blockers: { code: string; message: string }[]
  warnings: string[]
  sourceVersions: Record<string, number>
}

export interface NoteTransferResult {
  mode: NoteTransferRequest['mode']
  copiedNoteCount: number
  copiedAttachmentCount: number
  movedSourceNoteCount: number
  /** The new ones. */
  notes: { id: string }[]
}

export const noteTransferRoutes = {
  noteTransfers: {
    /** What a transfer would bring along, and what stands in its way. */
    preview: (request: NoteTransferRequest) => send<NoteTransferPreview>('/note-transfers/preview', request),
    /** As long as its files take. */
    execute: (request: NoteTransferRequest) => send<NoteTransferResult>('/note-transfers', request),
  },
}

function send<T>(path: string, body: NoteTransferRequest): Promise<T> {
  return directJson<T>(path, {
    method: 'POST',
    headers: folderUnlockHeaders(),
    body,
    credentials: 'include',
    failure: (status) => `HTTP ${status}`,
  })
}
