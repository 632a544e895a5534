import type { Node } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'

/**
 * Replaces typed text with a block. An otherwise empty paragraph is replaced, too; else the paragraph is split there.
 * Moves the cursor after the block, and returns the block's position.
 */
export function replaceTypedText(transaction: Transaction, from: number, to: number, block: Node): number {
  transaction.delete(from, to)
  const caret = transaction.doc.resolve(from)
  if (!caret.parent.isTextblock) {
    // The cursor is between two blocks.
    transaction.insert(from, block)
    setCaretAfter(transaction, from + block.nodeSize)
    return from
  }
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
  setCaretAfter(transaction, start + block.nodeSize)
  return start
}

/**
 * Moves the cursor after inserted content. Adds an empty paragraph if there is no text after a block: the next typed
 * character would replace the block.
 */
export function setCaretAfter(transaction: Transaction, end: number): void {
  const $end = transaction.doc.resolve(end)
  const { nodeBefore, nodeAfter, parent } = $end
  const { paragraph } = parent.type.schema.nodes
  if (paragraph && nodeBefore?.isBlock && nodeBefore.isAtom && (!nodeAfter || nodeAfter.isAtom)) {
    if (parent.canReplaceWith($end.index(), $end.index(), paragraph)) transaction.insert(end, paragraph.create())
  }
  transaction.setSelection(Selection.near(transaction.doc.resolve(end), 1)).scrollIntoView()
}
