import type { ContentFormat } from '@/api/records'

/** Text of a closed editor that the server may not have yet. */
export interface UnsentText {
  title: string | undefined
  content: string
  contentText: string
  contentFormat: ContentFormat
  /** The server's version that the text is based on. */
  baseVersion: number
}

/** Savers by note id. In a separate module, because the pane needs them before the editor is loaded. */
export const savers = new Map<string, { takeText(): UnsentText | null }>()

/** Call when a note is reopened. The caller must show the returned text and is responsible for saving it. */
export const takeUnsentText = (noteId: string) => savers.get(noteId)?.takeText() ?? null
