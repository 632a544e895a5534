import { UndoRedo } from '@tiptap/extensions'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type StateField, type Transaction } from '@tiptap/pm/state'
import type { StepMap } from '@tiptap/pm/transform'
import { CollaborativeUndoStep, isReplacement } from './collaborativeUndoStep'
import { linesWithin } from './removeUndoDuplicates'

/* Undo and redo revert only the user's own changes, and keep text that others have added since, with its blocks. */

export const undoRedo = UndoRedo.extend({
  addProseMirrorPlugins() {
    const plugins = this.parent?.() ?? []
    return plugins.map(({ spec }) => new Plugin({ ...spec, state: spec.state && withCollaborativeHistory(spec.state) }))
  },
})

const resetHistoryKey = 'sorna:newHistory'

/** Internal state of prosemirror-history: the undo and redo stacks. */
interface HistoryState {
  done: { addMaps(maps: readonly StepMap[]): HistoryState['done'] }
  undone: HistoryState['done']
}

const withCollaborativeHistory = (field: StateField<HistoryState>): StateField<HistoryState> => ({
  ...field,
  apply(transaction, history, oldState, newState) {
    if (transaction.getMeta(resetHistoryKey)) return field.init({ doc: newState.doc }, newState)
    const next = field.apply(withCollaborativeSteps(transaction), history, oldState, newState)
    const undone = transaction.getMeta('appendedTransaction')?.getMeta('history$')
    if (!undone || !transaction.docChanged) return next
    // The library records changes appended to an undo, such as a table repair, in one stack. The other needs their maps.
    const { maps } = transaction.mapping
    return Object.assign(next, undone.redo ? { undone: next.undone.addMaps(maps) } : { done: next.done.addMaps(maps) })
  },
})

export const resetHistory = (transaction: Transaction): Transaction => transaction.setMeta(resetHistoryKey, true)

/** Replaces the steps with `CollaborativeUndoStep`s: the history stores the result of their `invert()`. */
function withCollaborativeSteps(transaction: Transaction): Transaction {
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
