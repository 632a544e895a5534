import type { Ref } from 'react'
import type { TextCounts } from '@/lib/countText'
import type { EditorStateTransfer } from './editorStateTransfer'
import type { EditorHandle, NoteEditorInputs } from './saveContract'

export interface RichTextEditorInputs extends NoteEditorInputs {
  ref?: Ref<EditorHandle>
  onOpenNote?(noteId: string): void
  /** Transfers caret and undo history from the previous editor of this text, and to the next one. */
  stateTransfer?: EditorStateTransfer
  /** The search query of the note list; matches are highlighted in the note. */
  searchQuery?: string
  /** The user opened the note by a share link: no tags, and no tools that need an account. */
  isGuest?: boolean
  /** The text alone, without toolbars and title. */
  presentationMode?: boolean
  /** A later section of a long note: the tags are shown only above the first. */
  windowedSection?: boolean
  /** The editor has no scroll container of its own; the parent scrolls several editors. */
  useParentScrollContainer?: boolean
  /** Container of the toolbars if several editors share one. null: another editor uses it. */
  toolbarContainer?: Element | null
  /** Counts of the whole note, if this editor shows only a part of it. */
  noteStats?: TextCounts
}
