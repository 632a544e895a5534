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
  /** Required to execute: `sourceVersions` of the preview. */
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
  notes: { id: string }[]
}

export const noteTransferRoutes = {
  noteTransfers: {
    /** Returns what a transfer would include, and what prevents it. */
    preview: (request: NoteTransferRequest) => send<NoteTransferPreview>('/note-transfers/preview', request),
    /** No time limit, since attachments may be large. */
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
