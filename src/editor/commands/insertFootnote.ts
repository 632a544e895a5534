import { nextFootnoteId } from '@/content/schema/footnotes'
import type { EditorSession } from '../editorSession'

/** A reference at the caret, and its definition, still empty, at the end of the note. */
export function insertFootnote({ editor }: EditorSession): void {
  if (!editor) return
  const identifier = nextFootnoteId(editor)
  const attrs = { identifier }
  if (!editor.chain().focus().insertContent({ type: 'footnoteReference', attrs }).run()) return
  const end = editor.state.doc.content.size
  const definition = { type: 'footnoteDefinition', attrs: { identifier, content: '' } }
  editor.chain().insertContentAt(end, definition, { updateSelection: false }).run()
}
