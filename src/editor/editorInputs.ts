import type { Ref } from 'react'
import type { TextCounts } from '@/lib/countText'
import type { EditorStateTransfer } from './editorStateTransfer'
import type { EditorHandle, NoteEditorInputs } from './saveContract'

export interface RichTextEditorInputs extends NoteEditorInputs {
  ref?: Ref<EditorHandle>
  onOpenNote?(noteId: string): void
  /** From the editor that showed this text until now, and to the next one. */
  handover?: EditorStateTransfer
  /** What the note list was searched for: marked in the note. */
  searchQuery?: string
  /** Somebody who got the note by a link: no tags, no tools that need an account. */
  isGuest?: boolean
  /** The text alone, without toolbars and title. */
  presentationMode?: boolean
  /** A later section of a long note: its tags stand above the first. */
  windowedSection?: boolean
  /** The text grows with its content, in an area that scrolls several of them. */
  useParentScrollContainer?: boolean
  /** Where the toolbars stand when several editors share one place. null: another editor has it. */
  toolbarPlace?: Element | null
  /** What the text is counted to, where it is only a part of the note. */
  noteStats?: TextCounts
}
