import type { Node } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'

/** Puts a block in the place of typed text, and the caret behind it, on a new line where there is none. */
export function replaceTypedText(transaction: Transaction, from: number, to: number, block: Node): void {
  transaction.delete(from, to).replaceRangeWith(from, from, block)
  let end = transaction.mapping.map(to)
  transaction.doc.descendants((node, position) => {
    if (node === block) end = position + node.nodeSize
    return true
  })
  const place = transaction.doc.resolve(end)
  const paragraph = transaction.doc.type.schema.nodes.paragraph
  if (paragraph && !place.nodeAfter && place.parent.canReplaceWith(place.index(), place.index(), paragraph)) {
    transaction.insert(end, paragraph.create())
  }
  const selection = TextSelection.findFrom(transaction.doc.resolve(end), 1, true)
  if (selection) transaction.setSelection(selection)
  transaction.scrollIntoView()
}
