import type { Note, NoteTag } from '@/api/records'

/**
 * The contract between the note pane and whichever editor it has mounted.
 * The editor reports changes as `EditorUpdate`, the pane drives it through `EditorHandle`, and after
 * a confirmed save tells it with a `SaveAcknowledgement` what the server stored.
 */

export interface EditorUpdate {
  title: string
  /** The whole note in its stored format. Absent when only the title changed. */
  content?: string
  contentText?: string
  /** The note that the editor showed when it made this update: not always the one on screen by now. */
  _noteId: string
  /** Rich text only: counts the content updates of one editor, from 1. */
  _saveGeneration?: number
}

export interface EditorSnapshot {
  content: string
  contentText: string
  title?: string
}

export interface SaveAcknowledgement {
  noteId: string
  version: number
  content: string
  saveGeneration: number | undefined
  /** The writer has typed on: keep what the editor shows. */
  preserveLocalEditor: boolean
}

export interface EditorHandle {
  /** Emits at once, through `onUpdate`, whatever is pending. */
  flushSave(): void | Promise<void>
  /** Cancels every pending emission. */
  discardPending(): void
  getSnapshot(): EditorSnapshot | null
  acknowledgeSave?(ack: SaveAcknowledgement): void
  isReady(): boolean
  /** Appends at the end of the note; false when the editor can't. */
  appendMarkdown?(markdown: string): boolean
}

export interface DocumentHeading {
  id: string
  level: number
  text: string
  pos: number
}

export interface NoteEditorInputs {
  note: Note
  /** Resolves to `false` when the text is not confirmed: neither stored by the server nor known to be kept. */
  // biome-ignore lint/suspicious/noConfusingVoidType: callers that only listen return nothing
  onUpdate(update: EditorUpdate): void | Promise<void | boolean>
  onTagsChange?(tags: NoteTag[]): void
  onHeadingsChange?(headings: DocumentHeading[]): void
  /** Hands over the function that brings the heading at a position into view. */
  onEditorReady?(scrollTo: (pos: number) => void): void
  editable: boolean
}
