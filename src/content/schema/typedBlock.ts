import type { Node } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'

/**
 * Puts a block in the place of typed text: instead of its paragraph when nothing else stood there, else below what
 * stood before. The caret goes on behind the block. Returns where the block stands.
 */
export function replaceTypedText(transaction: Transaction, from: number, to: number, block: Node): number {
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
  placeCaretBehind(transaction, start + block.nodeSize)
  return start
}

/**
 * The caret behind what was just inserted, ready for the next letter. Behind a video that ends the note there is no text
 * yet, and the letter would take the video's place.
 */
export function placeCaretBehind(transaction: Transaction, end: number): void {
  const $end = transaction.doc.resolve(end)
  const { nodeBefore, nodeAfter, parent } = $end
  const { paragraph } = parent.type.schema.nodes
  if (paragraph && nodeBefore?.isBlock && nodeBefore.isAtom && (!nodeAfter || nodeAfter.isAtom)) {
    if (parent.canReplaceWith($end.index(), $end.index(), paragraph)) transaction.insert(end, paragraph.create())
  }
  transaction.setSelection(Selection.near(transaction.doc.resolve(end), 1)).scrollIntoView()
}
