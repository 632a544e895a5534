import type { Node } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'

/**
 * Puts a block in the place of typed text: instead of its paragraph when nothing else stood there, else below what
 * stood before. The caret goes on behind the block, on a new line where there is none.
 */
export function replaceTypedText(transaction: Transaction, from: number, to: number, block: Node): void {
  transaction.delete(from, to)
  const caret = transaction.doc.resolve(from)
  const container = caret.node(-1)
  const index = caret.index(-1)
  let start = caret.after()
  if (caret.parent.content.size === 0 && container.canReplaceWith(index, index + 1, block.type)) {
    start = caret.before()
    transaction.replaceWith(start, caret.after(), block)
  } else {
    if (caret.parentOffset < caret.parent.content.size) {
      transaction.split(from)
      start = from + 1
    }
    transaction.insert(start, block)
  }
  const end = transaction.doc.resolve(start + block.nodeSize)
  const { paragraph } = transaction.doc.type.schema.nodes
  if (!end.nodeAfter && paragraph) transaction.insert(end.pos, paragraph.create())
  transaction.setSelection(TextSelection.near(transaction.doc.resolve(end.pos), 1)).scrollIntoView()
}
