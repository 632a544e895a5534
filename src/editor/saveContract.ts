import type { Awareness } from 'y-protocols/awareness'
import type { Text } from 'yjs'
import type { Note, NoteTag } from '@/api/records'

/*
 * Interface between the note pane and its editor. The editor reports changes as `EditorUpdate`. The pane controls it
 * through `EditorHandle`, and reports what the server has stored as `SaveAcknowledgement`.
 */

export interface EditorUpdate {
  title: string
  /** Merge base of the title: another user may have renamed the note since. */
  _baseTitle?: string
  /** The whole note in its stored format. Absent when only the title changed. */
  content?: string
  contentText?: string
  /** The note that this update belongs to. Another one may be open by now. */
  _noteId: string
  /** Rich text only: the version that the text is based on. Later changes of others may be missing. */
  _baseVersion?: number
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
  /** The user has continued typing: keep the editor's text. */
  preserveLocalEditor: boolean
}

/** The text of a note during collaborative editing. */
export interface SharedText {
  text: Text
  awareness: Awareness
  /** Resolves to true if everything typed until now is stored on the server or on this device. */
  whenStored(): Promise<boolean>
  /** Call when the editor was closed, so that another one can use the text. */
  onEditorClosed(): void
}

export interface EditorHandle {
  /** Emits pending changes at once through `onUpdate`. */
  flushSave(): void | Promise<void>
  /** Cancels pending updates and clears the undo history. Call before the text is replaced. */
  discardPending(): void
  getSnapshot(): EditorSnapshot | null
  acknowledgeSave?(ack: SaveAcknowledgement): void
  isReady(): boolean
  /** true while rich text is being saved by blocks and isn't part of the note yet. */
  isSavingText?(): boolean
  appendMarkdown?(markdown: string): boolean
  /** Edits the shared text, merged with local edits. false while text is still being saved: try again later. */
  startCollaboration?(shared: SharedText): boolean
  /** Ends collaborative editing: the editor uses the note's own text again. */
  endCollaboration?(): void
}

export interface DocumentHeading {
  id: string
  level: number
  text: string
  pos: number
}

export interface NoteEditorInputs {
  note: Note
  /** Resolves to `false` if the text is unconfirmed: neither stored by the server nor in the unsent store. */
  // biome-ignore lint/suspicious/noConfusingVoidType: callers that only listen return nothing
  onUpdate(update: EditorUpdate): void | Promise<void | boolean>
  /** Called with text that is still being typed. Store it locally until `onUpdate` is called. */
  onSaveDraft?(update: EditorUpdate): void
  /** Called while the title is typed. It is sent only when its field loses the focus: store it locally until then. */
  onTitleTyping?(): void
  onTagsChange?(tags: readonly NoteTag[]): void
  onHeadingsChange?(headings: readonly DocumentHeading[]): void
  /** Called with a function that scrolls to the heading at a position. */
  onEditorReady?(scrollTo: (pos: number) => void): void
  editable: boolean
  /** Where to place the caret in a new note. */
  startAt?: 'title' | 'text'
}

/** The content to store after a save, and whether the editor must keep its newer text. */
export function buildSaveAck(save: {
  serverContent?: string | null
  serverContentText?: string | null
  sentContent: string
  sentContentText?: string | null
  editorSnapshot?: EditorSnapshot | null
  fallbackContentText: string
}): { content: string; contentText: string; preserveLocalEditor: boolean } {
  const content = save.serverContent ?? save.sentContent
  const current = save.editorSnapshot?.content
  return {
    content,
    contentText: save.serverContentText ?? save.sentContentText ?? save.fallbackContentText,
    preserveLocalEditor: current !== undefined && (current !== save.sentContent || current === content),
  }
}

export function isNewerNoteVersion(
  note: { id: string; version: number } | null | undefined,
  result: { noteId?: string; id?: string; version?: unknown } | null | undefined,
): boolean {
  if (!note || !result || typeof result.version !== 'number') return false
  return (result.noteId ?? result.id) === note.id && result.version > note.version
}

/** true if the update contains only the title that the note already has. */
export function isRedundantTitleUpdate(title: string, update: Partial<EditorUpdate>): boolean {
  return update.content === undefined && update.contentText === undefined && update.title === title
}

/** Returns the note with the update applied; the same object if nothing changes. */
export function mergeEditorUpdate<T extends Pick<Note, 'title' | 'content' | 'contentText'>>(
  note: T,
  { title, content = note.content, contentText = note.contentText }: EditorUpdate,
): T {
  const isSame = title === note.title && content === note.content && contentText === note.contentText
  return isSame ? note : { ...note, title, content, contentText }
}

/** Whether the new note is the result of the editor's own save, and the user has continued typing since. */
export function shouldPreserveLocalEditor(state: {
  noteChanged: boolean
  noteId: string
  noteVersion: number
  noteContent: string
  ack: SaveAcknowledgement | null
}): boolean {
  const { ack } = state
  if (state.noteChanged || !ack?.preserveLocalEditor) return false
  return (
    ack.noteId === state.noteId &&
    ack.version === state.noteVersion &&
    ack.content === state.noteContent &&
    Number.isSafeInteger(ack.saveGeneration) &&
    (ack.saveGeneration as number) > 0
  )
}
