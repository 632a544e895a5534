import type { Ref } from 'react'
import type { EditorHandle, EditorUpdate, NoteEditorInputs } from '@/editor/saveContract'
import type { SourceStateTransfer } from './source/sourceStateTransfer'

export interface MarkdownEditorInputs extends NoteEditorInputs {
  ref?: Ref<EditorHandle>
  /** Called with the current text after pauses in typing, for other views of the note. */
  onLocalUpdate?(update: EditorUpdate): void
  /** Guests of a shared note have no tags. */
  isGuest?: boolean
  /** The text may be connected to a shared document later, see `EditorHandle.startCollaboration`. */
  mayCollaborate?: boolean
  /** Whether all saves have finished. */
  isIdle?(): boolean
  /** The search query from which the note was opened. */
  searchQuery?: string
  /** Transfers the editor state when the note changes its editor. */
  stateTransfer?: SourceStateTransfer
}

export interface SourceEditorInputs extends MarkdownEditorInputs {
  /** Called when the pane requests all unsaved text. */
  onFlush?(): void
}
