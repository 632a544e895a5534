import type { Ref } from 'react'
import type { EditorHandle, EditorUpdate, NoteEditorInputs } from '@/editor/saveContract'

export interface MarkdownEditorInputs extends NoteEditorInputs {
  ref?: Ref<EditorHandle>
  /** The editor's current text, a moment after each pause in typing; for whoever mirrors the note. */
  onLocalUpdate?(update: EditorUpdate): void
  /** Guests of a shared note have no tags. */
  isGuest?: boolean
}

/** What the note pane mounts for a note stored as Markdown. */
export function MarkdownEditorInitializationRuntime(_inputs: MarkdownEditorInputs) {
  return null
}
