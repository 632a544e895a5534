/*
 * Replaces a code block by paragraphs made from its text; `position` must be where `node` starts
 * in the current document.
 */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { isEditorWritable } from '../../isEditorWritable'
import { paragraphsOf } from '../../plainText'

export function dissolveCodeBlock(editor: Editor, position: number, node: Node): boolean {
  if (!isEditorWritable(editor)) return false
  const paragraphs = paragraphsOf(editor.schema, node.textContent)
  const { tr } = editor.state
  tr.replaceWith(position, position + node.nodeSize, paragraphs)
  const end = position + paragraphs.reduce((size, paragraph) => size + paragraph.nodeSize, 0)
  // `end - 1` lies inside the last paragraph. For 'alpha\n\nbeta' at 0 the sizes 7, 2 and 6 give
  // 15, so the caret lands at 14, behind 'beta'.
  tr.setSelection(Selection.near(tr.doc.resolve(end - 1), -1))
  editor.view.dispatch(tr.scrollIntoView())
  editor.view.focus()
  return true
}
