import type { EditorSession } from '../editorSession'
import { moveListItem } from '../moveListItem'

/** Indents or outdents by one level: list items within their list if possible, other blocks by their indent. */
export function changeSelectionIndent({ editor }: EditorSession, direction: 1 | -1): void {
  if (!editor) return
  const hasMoved = !editor.isActive('codeBlock') && moveListItem(editor, direction)
  const chain = editor.chain().focus()
  if (!hasMoved) chain.changeIndent(direction)
  chain.run()
}
