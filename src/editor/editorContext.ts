import type { Editor } from '@tiptap/core'
import { createContext, useContext } from 'react'
import type { Note, NoteTag } from '@/api/records'
import type { EditorSession } from './editorSession'
import type { PhoneLayout } from './viewState/usePhoneLayout'

/**
 * Context of toolbars, menus and the tag bar. It changes with the note and the layout, never with the caret: for state
 * that depends on the caret, use `useEditorSelector`. Upload files with `session.uploadFile`.
 */
interface RichTextEditorContext extends PhoneLayout {
  editor: Editor
  session: EditorSession
  note: Note
  editable: boolean
  /** The user opened the note by a share link, without an account. */
  isGuest: boolean
  onTagsChange?(tags: readonly NoteTag[]): void
}

export const EditorContext = createContext<RichTextEditorContext | null>(null)

export function useRichTextEditor(): RichTextEditorContext {
  const context = useContext(EditorContext)
  if (!context) throw new Error('useRichTextEditor needs an editor around it')
  return context
}
