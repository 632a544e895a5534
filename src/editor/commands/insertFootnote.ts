import { nextFootnoteId } from '@/content/schema/footnotes'
import type { EditorSession } from '../editorSession'

/** Inserts a footnote reference after the selection, and an empty footnote at the end of the note. */
export function insertFootnote({ editor }: EditorSession): void {
  if (!editor) return
  const identifier = nextFootnoteId(editor)
  const attrs = { identifier }
  const position = editor.state.selection.to
  const reference = { type: 'footnoteReference', attrs }
  if (!editor.chain().focus().setTextSelection(position).insertContent(reference).run()) return
  const end = editor.state.doc.content.size
  const definition = { type: 'footnoteDefinition', attrs: { identifier, content: '' } }
  editor.chain().insertContentAt(end, definition, { updateSelection: false }).run()
}
