import type { Awareness } from 'y-protocols/awareness'
import type { Text } from 'yjs'
import type { Note, NoteTag } from '@/api/records'

/*
 * The contract between the note pane and whichever editor it has mounted.
 * The editor reports changes as `EditorUpdate`, the pane drives it through `EditorHandle`, and after
 * a confirmed save tells it with a `SaveAcknowledgement` what the server stored.
 */

export interface EditorUpdate {
  title: string
  /** The one that it grew from: others may have renamed the note since. */
  _baseTitle?: string
  /** The whole note in its stored format. Absent when only the title changed. */
  content?: string
  contentText?: string
  /** The note that the editor showed when it made this update: not always the one on screen by now. */
  _noteId: string
  /** Rich text only: the version that the editor's text grew from. What others have written since, it may lack. */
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
  /** The writer has typed on: keep what the editor shows. */
  preserveLocalEditor: boolean
}

/** A note's text that others write in at the same moment. */
export interface SharedText {
  text: Text
  awareness: Awareness
  /** Resolves to whether the server has everything typed until now, or this device keeps it. */
  whenSafe(): Promise<boolean>
  /** The editor has gone: another one may join. */
  editorClosed(): void
}

export interface EditorHandle {
  /** Emits at once, through `onUpdate`, whatever is pending. */
  flushSave(): void | Promise<void>
  /** Cancels every pending emission, and forgets what could be undone: the text that comes next is another one. */
  discardPending(): void
  getSnapshot(): EditorSnapshot | null
  acknowledgeSave?(ack: SaveAcknowledgement): void
  isReady(): boolean
  /** Rich text on its way to the server by blocks: the note doesn't hold it yet. */
  holdsText?(): boolean
  /** Appends at the end of the note; false when the editor can't. */
  appendMarkdown?(markdown: string): boolean
  /**
   * From now on the text is the shared one, with what was typed here until now. `false`: not yet, words are still on
   * their way to the note.
   */
  joinText?(shared: SharedText): boolean
  /** The text on screen is the note's own again. */
  leaveText?(): void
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
  /** A text that is still being written: until its update comes, it has to outlive this page. */
  onKeep?(update: EditorUpdate): void
  /** The title is being typed, and is sent only when the writer leaves its field: until then it has to outlive this page. */
  onTitleTyping?(): void
  onTagsChange?(tags: readonly NoteTag[]): void
  onHeadingsChange?(headings: readonly DocumentHeading[]): void
  /** Hands over the function that brings the heading at a position into view. */
  onEditorReady?(scrollTo: (pos: number) => void): void
  editable: boolean
  /** A note just made takes the caret. */
  startAt?: 'title' | 'text'
}

/** What the store should hold after a save, and whether the editor must keep what it shows. */
export function buildSaveAck(save: {
  serverContent?: string | null
  serverContentText?: string | null
  sentContent: string
  sentContentText?: string | null
  editorSnapshot?: EditorSnapshot | null
  fallbackContentText: string
}): { content: string; contentText: string; preserveLocalEditor: boolean } {
  const content = save.serverContent ?? save.sentContent
  const shown = save.editorSnapshot?.content
  return {
    content,
    contentText: save.serverContentText ?? save.sentContentText ?? save.fallbackContentText,
    preserveLocalEditor: shown !== undefined && (shown !== save.sentContent || shown === content),
  }
}

export function isNewerNoteVersion(
  note: { id: string; version: number } | null | undefined,
  result: { noteId?: string; id?: string; version?: unknown } | null | undefined,
): boolean {
  if (!note || !result || typeof result.version !== 'number') return false
  return (result.noteId ?? result.id) === note.id && result.version > note.version
}

/** A title that the note has already, and nothing else. */
export function isRedundantTitleUpdate(title: string, update: Partial<EditorUpdate>): boolean {
  return update.content === undefined && update.contentText === undefined && update.title === title
}

/** The note with an update in it; the same object when nothing changes. */
export function mergeEditorUpdate<T extends Pick<Note, 'title' | 'content' | 'contentText'>>(
  note: T,
  { title, content = note.content, contentText = note.contentText }: EditorUpdate,
): T {
  const isSame = title === note.title && content === note.content && contentText === note.contentText
  return isSame ? note : { ...note, title, content, contentText }
}

/** Whether the note now given to the editor is the answer to its own save, past which the writer has typed on. */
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
