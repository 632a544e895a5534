/*
 * Provides the toggleBlockquote command. It first tries to lift the selected blocks out of a quote
 * around them, and wraps them in a new one only if that changes nothing. Both attempts work on the
 * same transaction.
 */
import { Extension } from '@tiptap/core'
import { NodeRange, type NodeType, type ResolvedPos } from '@tiptap/pm/model'
import { AllSelection, Selection, type Transaction } from '@tiptap/pm/state'
import { findWrapping, liftTarget } from '@tiptap/pm/transform'

/** Quotes whole lists, whose items can't begin with a quote; Tiptap's own command would do nothing there. */
export const toggleQuote = Extension.create({
  name: 'toggleQuote',
  addCommands() {
    return {
      toggleBlockquote:
        () =>
        ({ state, tr, dispatch }) => {
          const { blockquote } = state.schema.nodes
          // The ends of an AllSelection lie directly in the document, outside any quote. Moving
          // them to the first and last selectable place lets unquote find a quote that surrounds
          // everything.
          const isAll = tr.selection instanceof AllSelection
          const { $from } = isAll ? Selection.atStart(tr.doc) : tr.selection
          const { $to } = isAll ? Selection.atEnd(tr.doc) : tr.selection
          if (!blockquote) return false
          // Without dispatch the command is only being queried, so the transaction stays
          // untouched.
          if (dispatch)
            (unquote(tr, $from, $to, blockquote) || quote(tr, $from, $to, blockquote)) && tr.scrollIntoView()
          return true
        },
    }
  },
})

function unquote(tr: Transaction, $from: ResolvedPos, $to: ResolvedPos, blockquote: NodeType): boolean {
  // Finds the innermost quote that contains both ends. Only the selected children are lifted, so
  // the others stay quoted.
  const range = $from.blockRange($to, ({ type }) => type === blockquote)
  const target = range && liftTarget(range)
  if (!range || target === null) return false
  tr.lift(range, target)
  return true
}

/** Quotes the innermost blocks around the selection that can be quoted. */
function quote(tr: Transaction, $from: ResolvedPos, $to: ResolvedPos, blockquote: NodeType): boolean {
  // For "a" in a first list item, the range goes from the paragraph to the item and then to the
  // whole list, the first one that a quote may wrap.
  let range = $from.blockRange($to)
  while (range) {
    const wrapping = findWrapping(range, blockquote)
    if (wrapping) {
      tr.wrap(range, wrapping)
      return true
    }
    range = range.depth > 0 ? new NodeRange($from, $to, range.depth - 1) : null
  }
  return false
}
