import type { EditorSession } from '../editorSession'
import { joinAdjacentLists } from '../joinLists'

/** Indents or outdents by one level: list items within their list if possible, other blocks by their indent. */
export function changeSelectionIndent({ editor, listKind }: EditorSession, direction: 1 | -1): void {
  if (!editor) return
  const moveItem = (item: 'taskItem' | 'listItem') => {
    const chain = editor.chain().focus()
    return (direction > 0 ? chain.sinkListItem(item) : chain.liftListItem(item)).run()
  }
  const kind = editor.isActive('codeBlock') ? null : listKind.get()
  if (kind && moveItem(kind === 'taskList' ? 'taskItem' : 'listItem')) {
    if (kind !== 'taskList') joinAdjacentLists(editor)
    return
  }
  editor.chain().focus().changeIndent(direction).run()
}
