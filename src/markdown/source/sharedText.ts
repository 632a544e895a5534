import { type ChangeSpec, EditorState, type Text, Transaction } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { yCollab, ySyncAnnotation, yUndoManagerKeymap } from 'y-codemirror.next'
import { UndoManager } from 'yjs'
import type { SharedText } from '@/editor/saveContract'
import { mergeIncoming } from '@/lib/mergeIncoming'
import { textChanges } from '@/lib/textChanges'
import type { TextSource } from './createView'
import { remoteChangePredicate } from './hiddenBlockMarkers'
import { scrollAnchoring } from './scrollAnchoring'
import { sharedHistory } from './sourceStateTransfer'

const captureTimeout = 350

const cursorLabelTheme = EditorView.theme({
  '.cm-ySelectionInfo': {
    top: '-1.7em',
    padding: '1px 6px',
    borderRadius: '4px',
    fontFamily: 'inherit',
    fontSize: '11px',
    fontWeight: '500',
    lineHeight: '1.5',
  },
})

const isRemote = (transaction: Transaction) => transaction.annotation(ySyncAnnotation) !== undefined

function isWithinCharacter(doc: Text, position: number): boolean {
  return /^[\ud800-\udbff][\udc00-\udfff]$/.test(doc.sliceString(position - 1, position + 1))
}

/** Replaces emoji completely, because changing only one half of a surrogate pair would corrupt the shared text. */
const keepSurrogatePairs = EditorState.transactionFilter.of((transaction) => {
  const { docChanged, changes, startState, newDoc, newSelection: selection, effects, scrollIntoView } = transaction
  if (!docChanged || isRemote(transaction)) return transaction
  const { doc } = startState
  const expandedChanges: ChangeSpec[] = []
  let isPairSplit = false
  changes.iterChanges((fromA, toA, fromB, toB) => {
    const from = isWithinCharacter(doc, fromA) ? fromA - 1 : fromA
    const to = isWithinCharacter(doc, toA) ? toA + 1 : toA
    isPairSplit ||= from < fromA || to > toA
    const insert = doc.sliceString(from, fromA) + newDoc.sliceString(fromB, toB) + doc.sliceString(toA, to)
    expandedChanges.push({ from, to, insert })
  })
  const userEvent = transaction.annotation(Transaction.userEvent)
  return isPairSplit ? { changes: expandedChanges, selection, effects, scrollIntoView, userEvent } : transaction
})

/**
 * Connects the editor to a shared text, and adds text typed since `base`, the last stored text that the editor has
 * received. `lastSaved`: what it has saved since. `previousHistory`: the undo history of the previous editor.
 */
export function bindSharedText(
  view: EditorView,
  { text, awareness }: SharedText,
  base: string,
  lastSaved?: readonly string[],
  previousHistory?: unknown,
): TextSource {
  const belongsToText = previousHistory instanceof UndoManager && previousHistory.scope.includes(text)
  const undoManager = belongsToText ? previousHistory : createUndoManager(text)
  const incoming = text.toString()
  const changes = mergeIncoming(base, view.state.doc.toString(), incoming, lastSaved)
  if (!changes.empty) view.dispatch({ changes, annotations: Transaction.addToHistory.of(false) })
  const merged = view.state.doc.toString()
  if (merged !== incoming) {
    text.doc?.transact(() => {
      for (const { from, to, insert } of textChanges(incoming, merged)) {
        if (to > from) text.delete(from, to - from)
        if (insert) text.insert(from, insert)
      }
    })
  }
  const undoSteps = EditorState.transactionExtender.of((transaction) => {
    // Replacements are always a separate undo step.
    if (transaction.isUserEvent('input.replace')) undoManager.stopCapturing()
    // A composition of an input method is a single one, however long it takes.
    const isCompositionContinued =
      transaction.isUserEvent('input.type.compose') && !transaction.isUserEvent('input.type.compose.start')
    undoManager.captureTimeout = isCompositionContinued ? Number.POSITIVE_INFINITY : captureTimeout
    return null
  })
  return {
    text: merged,
    extensions: [
      undoSteps,
      sharedHistory.of(undoManager),
      yCollab(text, awareness, { undoManager }),
      cursorLabelTheme,
      keymap.of(yUndoManagerKeymap),
      keepSurrogatePairs,
      remoteChangePredicate.of(isRemote),
      scrollAnchoring(isRemote),
    ],
    undo: () => undoManager.undo() !== null,
    redo: () => undoManager.redo() !== null,
    clearHistory: () => undoManager.clear(),
  }
}

function createUndoManager(text: SharedText['text']): UndoManager {
  const undoManager = new UndoManager(text, { captureTimeout })
  // After restoring an older version, undoing could insert text that exists again.
  text.doc?.getMap('restored').observe(() => undoManager.clear())
  return undoManager
}
