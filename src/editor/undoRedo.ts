import { UndoRedo } from '@tiptap/extensions'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type StateField, type Transaction } from '@tiptap/pm/state'
import type { StepMap } from '@tiptap/pm/transform'
import { CollaborativeUndoStep, isReplacement } from './collaborativeUndoStep'
import { linesWithin } from './removeUndoDuplicates'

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

const isNewBeginning = 'sorna:newHistory'

/** As the library keeps it: what can be taken back, and what can be done again. */
interface Past {
  done: { addMaps(maps: readonly StepMap[]): Past['done'] }
  undone: Past['done']
}

const ofOwnSteps = (field: StateField<Past>): StateField<Past> => ({
  ...field,
  apply(transaction, past, before, after) {
    if (transaction.getMeta(isNewBeginning)) return field.init({ doc: after.doc }, after)
    const next = field.apply(withOwnSteps(transaction), past, before, after)
    const undone = transaction.getMeta('appendedTransaction')?.getMeta('history$')
    if (!undone || !transaction.docChanged) return next
    // What follows from undoing, such as a table's repair, is known to the way back alone. Older steps would miss their places.
    const { maps } = transaction.mapping
    return Object.assign(next, undone.redo ? { undone: next.undone.addMaps(maps) } : { done: next.done.addMaps(maps) })
  },
})

/** Of what was done until now, nothing can be taken back any more. */
export const forgetHistory = (transaction: Transaction): Transaction => transaction.setMeta(isNewBeginning, true)

/** The history keeps what takes each step back, for which it asks the step. */
function withOwnSteps(transaction: Transaction): Transaction {
  const lines = findRemovedLines(transaction)
  const steps = transaction.steps.map((step) => (isReplacement(step) ? new CollaborativeUndoStep([step], lines) : step))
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
