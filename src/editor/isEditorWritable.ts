import type { Editor } from '@tiptap/core'

/** Ask before changing a document from anything but the editor's own keys. */
export function isEditorWritable(editor: Editor | null | undefined): editor is Editor {
  return !!(editor && !editor.isDestroyed && editor.isEditable)
}
