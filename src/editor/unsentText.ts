import type { ContentFormat } from '@/api/records'

/** Words that a note's editor left behind, and that the server may not have yet. */
export interface UnsentText {
  title: string | undefined
  content: string
  contentText: string
  contentFormat: ContentFormat
  /** The server's version that they were written against. */
  baseVersion: number
}

/** Stands apart from the savers, since the pane asks for them before any editor is loaded. */
export const savers = new Map<string, { takeText(): UnsentText | null }>()

/** For a note that is opened again. Whoever takes the words shows them, and sends them from now on. */
export const takeUnsentText = (noteId: string) => savers.get(noteId)?.takeText() ?? null
