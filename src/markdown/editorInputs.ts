import type { Ref } from 'react'
import type { EditorHandle, EditorUpdate, NoteEditorInputs } from '@/editor/saveContract'
import type { SourceStateTransfer } from './source/sourceStateTransfer'

export interface MarkdownEditorInputs extends NoteEditorInputs {
  ref?: Ref<EditorHandle>
  /** The editor's current text, a moment after each pause in typing; for whoever mirrors the note. */
  onLocalUpdate?(update: EditorUpdate): void
  /** Guests of a shared note have no tags. */
  isGuest?: boolean
  /** The text may soon be that of a document shared with others: see `EditorHandle.joinText`. */
  mayJoin?: boolean
  /** Nothing that the editor has handed over is still on its way. */
  isIdle?(): boolean
  /** The words that the note was found by. */
  searchQuery?: string
  /** From the editor that showed this note until now, and to the next one. */
  handover?: SourceStateTransfer
}

export interface SourceEditorInputs extends MarkdownEditorInputs {
  /** The pane wants everything handed over that is not safe yet. */
  onFlush?(): void
}
