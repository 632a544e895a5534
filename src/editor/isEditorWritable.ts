import type { Editor } from '@tiptap/core'

/** Check this before changing the document from outside the editor's own key handling. */
export function isEditorWritable(editor: Editor | null | undefined): editor is Editor {
  return !!(editor && !editor.isDestroyed && editor.isEditable)
}
