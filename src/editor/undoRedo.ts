import { UndoRedo } from '@tiptap/extensions'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type StateField, type Transaction } from '@tiptap/pm/state'
import type { StepMap } from '@tiptap/pm/transform'
import { CollaborativeUndoStep, isReplacement } from './collaborativeUndoStep'
import { linesWithin } from './removeUndoDuplicates'

/*
 * Undo and redo for collaborative editing. They revert only the user's own changes, and keep text that others have
 * added since, with the blocks around it.
 */

export const undoRedo = UndoRedo.extend({
  addProseMirrorPlugins() {
    const plugins = this.parent?.() ?? []
    return plugins.map(({ spec }) => new Plugin({ ...spec, state: spec.state && ofOwnSteps(spec.state) }))
  },
})

const isNewBeginning = 'sorna:newHistory'

/** Internal state of prosemirror-history: the undo and redo stacks. */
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
    // The library records changes appended to an undo, such as a table repair, in one stack. The other needs their maps.
    const { maps } = transaction.mapping
    return Object.assign(next, undone.redo ? { undone: next.undone.addMaps(maps) } : { done: next.done.addMaps(maps) })
  },
})

export const forgetHistory = (transaction: Transaction): Transaction => transaction.setMeta(isNewBeginning, true)

/** Replaces the steps with `CollaborativeUndoStep`s: the history stores the result of their `invert()`. */
function withOwnSteps(transaction: Transaction): Transaction {
  const lines = findRemovedLines(transaction)
  const steps = transaction.steps.map((step) => (isReplacement(step) ? new CollaborativeUndoStep([step], lines) : step))
  return Object.create(transaction, { steps: { value: steps } })
}

/** Ids of lines deleted by a transaction and its appended transactions, which are undone together. */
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
