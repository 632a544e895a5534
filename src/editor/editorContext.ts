import type { Editor } from '@tiptap/core'
import { createContext, useContext } from 'react'
import type { Note, NoteTag } from '@/api/records'
import type { EditorSession } from './editorSession'
import type { PhoneLayout } from './viewState/usePhoneLayout'

/**
 * What toolbars, menus and the tag bar read. It changes with the note and the screen, never with the caret: for what
 * depends on the caret, follow the editor with `useEditorState`. Uploads go through `session.uploadFile`.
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
