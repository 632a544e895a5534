/*
 * Intercepts transactions before they are applied and swaps one kind for a smaller one: a change
 * that leaves a single empty paragraph as it was, except for its block id. Every other transaction
 * passes through unchanged.
 */
import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isBlockId } from '@/content/richTextPatch'

/** If only the id of an empty note's paragraph differs, just that is updated: replacing it would move the caret. */
export const emptyBlockId = Extension.create({
  name: 'sornaEmptyBlockId',
  dispatchTransaction({ transaction, next }) {
    next(reconcileEmptyBlockIdTransaction(this.editor.view, transaction))
  },
})

function reconcileEmptyBlockIdTransaction({ state }: Pick<EditorView, 'state'>, original: Transaction): Transaction {
  if (!original.docChanged || !isEmptyBlockIdChange(state.doc, original.doc)) return original
  const attributes = { ...state.doc.firstChild?.attrs, blockId: original.doc.firstChild?.attrs.blockId }
  // Built on the current state, since it replaces the original. Changing only the attributes keeps
  // the caret at position 1, and staying out of the history means that undo can't bring the old id
  // back.
  const transaction = state.tr
    .setNodeMarkup(0, undefined, attributes)
    .setMeta('addToHistory', false)
    .setMeta('sorna:empty-block-id-reconciliation', true)
  const preventUpdate = original.getMeta('preventUpdate')
  if (preventUpdate !== undefined) transaction.setMeta('preventUpdate', preventUpdate)
  return original.scrolledIntoView ? transaction.scrollIntoView() : transaction
}

function isEmptyBlockIdChange(before: Node, after: Node): boolean {
  const [old, next] = [before.firstChild, after.firstChild]
  if (before.childCount !== 1 || after.childCount !== 1 || old?.type.name !== 'paragraph' || !next) return false
  const { blockId } = next.attrs
  if (old.childCount > 0 || !isBlockId(blockId) || blockId === old.attrs.blockId) return false
  // Compares the whole node, so a new alignment, a heading or added text makes this false.
  return next.eq(old.type.create({ ...old.attrs, blockId }))
}
