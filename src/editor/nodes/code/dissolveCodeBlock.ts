import type { Editor } from '@tiptap/core'
import type { Node, Schema } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { isEditorWritable } from '../../isEditorWritable'

/** One paragraph for each line. */
export function textToParagraphNodes(schema: Schema, text: string): Node[] {
  const { paragraph } = schema.nodes
  if (!paragraph) return []
  return text.split(/\r\n?|\n/).map((line) => paragraph.create(null, line ? schema.text(line) : null))
}

export function dissolveCodeBlock(editor: Editor, position: number, node: Node): boolean {
  if (!isEditorWritable(editor)) return false
  const paragraphs = textToParagraphNodes(editor.schema, node.textContent)
  if (paragraphs.length === 0) return false
  const { tr } = editor.state
  tr.replaceWith(position, position + node.nodeSize, paragraphs)
  const end = position + paragraphs.reduce((size, paragraph) => size + paragraph.nodeSize, 0)
  tr.setSelection(Selection.near(tr.doc.resolve(end - 1), -1))
  editor.view.dispatch(tr.scrollIntoView())
  editor.view.focus()
  return true
}
