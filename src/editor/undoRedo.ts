import { UndoRedo } from '@tiptap/extensions'
import type { Node } from '@tiptap/pm/model'
import {
  type EditorState,
  Plugin,
  Selection,
  type SelectionBookmark,
  type StateField,
  type Transaction,
} from '@tiptap/pm/state'
import type { StepMap } from '@tiptap/pm/transform'
import { CollaborativeUndoStep, isReplacement, type RemovedLines } from './collaborativeUndoStep'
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
  done: HistoryStack
  undone: HistoryStack
  /** The caret isn't where the latest edit has left it. */
  selectionMoved: boolean
}

interface HistoryStack {
  /** The first item of each edit has the selection before the edit. */
  items: {
    length: number
    forEach(visit: (item: { selection?: SelectionBookmark }) => boolean, from: number, to: 0): void
  }
  addMaps(maps: readonly StepMap[]): HistoryStack
}

const withCollaborativeHistory = (field: StateField<HistoryState>): StateField<HistoryState> => ({
  ...field,
  apply(transaction, history, oldState, newState) {
    if (transaction.getMeta(resetHistoryKey)) return field.init({ doc: newState.doc }, newState)
    const next = field.apply(withCollaborativeSteps(transaction), history, oldState, newState)
    const step = transaction.getMeta('history$')
    if (step && history.selectionMoved) keepCaretInChange(step.redo ? next.done : next.undone, transaction, oldState)
    const undone = transaction.getMeta('appendedTransaction')?.getMeta('history$')
    if (!undone || !transaction.docChanged) return next
    // The library records changes appended to an undo, such as a table repair, in one stack. The other needs their maps.
    const { maps } = transaction.mapping
    return Object.assign(next, undone.redo ? { undone: next.undone.addMaps(maps) } : { done: next.done.addMaps(maps) })
  },
})

/** The library would restore a caret after the changed block, which is in the next one. */
function keepCaretInChange({ items }: HistoryStack, { mapping }: Transaction, { doc, selection }: EditorState): void {
  const ranges: number[] = []
  for (const map of mapping.maps) if (ranges.length === 0) map.forEach((from, to) => void ranges.push(from, to))
  const [from, to] = [ranges[0], ranges.at(-1)]
  if (from === undefined || to === undefined) return
  const isInside = selection.from >= from && selection.to <= to
  const caret = isInside ? selection : Selection.findFrom(doc.resolve(to), -1, true)
  if (!caret || caret.from < from) return
  const setFirst = (item: { selection?: SelectionBookmark }) => {
    if (item.selection) item.selection = caret.getBookmark()
    return !item.selection
  }
  items.forEach(setFirst, items.length, 0)
}

export const resetHistory = (transaction: Transaction): Transaction => transaction.setMeta(resetHistoryKey, true)

/** Replaces the steps with `CollaborativeUndoStep`s: the history stores the result of their `invert()`. */
function withCollaborativeSteps(transaction: Transaction): Transaction {
  const lines = findRemovedLines(transaction)
  const steps = transaction.steps.map((step) => (isReplacement(step) ? new CollaborativeUndoStep([step], lines) : step))
  return Object.create(transaction, { steps: { value: steps } })
}

/** Of each transaction with its appended transactions, which are undone together. */
const removedLines = new WeakMap<Transaction, RemovedLines>()

function findRemovedLines(transaction: Transaction): RemovedLines {
  const first: Transaction = transaction.getMeta('appendedTransaction') ?? transaction
  const lines: RemovedLines = removedLines.get(first) ?? new Map()
  removedLines.set(first, lines)
  for (const [index, map] of transaction.mapping.maps.entries()) {
    map.forEach((from, to) => {
      for (const { node } of linesWithin(transaction.docs[index] as Node, from, to)) {
        lines.set(node.attrs.blockId, 'deleted')
      }
    })
  }
  if (lines.size === 0) return lines
  for (const { node } of linesWithin(transaction.doc, 0, transaction.doc.content.size)) {
    if (lines.has(node.attrs.blockId)) lines.set(node.attrs.blockId, 'moved')
  }
  return lines
}
