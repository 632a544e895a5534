import { UndoRedo } from '@tiptap/extensions'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type StateField, type Transaction } from '@tiptap/pm/state'
import { isReplacement, OwnStep } from './ownStep'
import { linesWithin } from './undoOnce'

/*
 * What people take back, or do again, is their own: words that others have written into it since stay where they are, with
 * the blocks around them.
 */

export const undoRedo = UndoRedo.extend({
  addProseMirrorPlugins() {
    const plugins = this.parent?.() ?? []
    return plugins.map(({ spec }) => new Plugin({ ...spec, state: spec.state && ofOwnSteps(spec.state) }))
  },
})

/** The history keeps what takes each step back, for which it asks the step. */
const ofOwnSteps = <T>(field: StateField<T>): StateField<T> => ({
  ...field,
  apply: (transaction, past, before, after) => field.apply(withOwnSteps(transaction), past, before, after),
})

function withOwnSteps(transaction: Transaction): Transaction {
  const lines = findRemovedLines(transaction)
  const steps = transaction.steps.map((step) => (isReplacement(step) ? new OwnStep([step], lines) : step))
  return Object.create(transaction, { steps: { value: steps } })
}

/** The ids of lines that are taken away by a transaction, and by those that follow from it: they come back together. */
const removedLines = new WeakMap<Transaction, Set<unknown>>()

function findRemovedLines(transaction: Transaction): ReadonlySet<unknown> {
  const first: Transaction = transaction.getMeta('appendedTransaction') ?? transaction
  const lines = removedLines.get(first) ?? new Set()
  removedLines.set(first, lines)
  for (const [index, map] of transaction.mapping.maps.entries()) {
    map.forEach((from, to) => {
      for (const { node } of linesWithin(transaction.docs[index] as Node, from, to)) lines.add(node.attrs.blockId)
    })
  }
  return lines
}
