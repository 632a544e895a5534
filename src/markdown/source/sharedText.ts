import { type ChangeSpec, EditorState, type Text, Transaction } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { yCollab, ySyncAnnotation, yUndoManagerKeymap } from 'y-codemirror.next'
import { UndoManager } from 'yjs'
import type { SharedText } from '@/editor/saveContract'
import { mergeIncoming } from '@/lib/mergeIncoming'
import { textChanges } from '@/lib/textChanges'
import { remoteChangePredicate } from './blockMarkerSet'
import type { TextSource } from './createView'
import { scrollAnchoring } from './scrollAnchoring'
import { sharedHistory } from './sourceStateTransfer'

const captureTimeout = 350

const names = EditorView.theme({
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

const isOthers = (transaction: Transaction) => transaction.annotation(ySyncAnnotation) !== undefined

function isWithinCharacter(doc: Text, at: number): boolean {
  return /^[\ud800-\udbff][\udc00-\udfff]$/.test(doc.sliceString(at - 1, at + 1))
}

/** Replaces emoji completely, because changing only one half of a surrogate pair would corrupt the shared text. */
const wholeCharacters = EditorState.transactionFilter.of((transaction) => {
  const { docChanged, changes, startState, newDoc, newSelection: selection, effects, scrollIntoView } = transaction
  if (!docChanged || isOthers(transaction)) return transaction
  const { doc } = startState
  const whole: ChangeSpec[] = []
  let isCut = false
  changes.iterChanges((fromA, toA, fromB, toB) => {
    const from = isWithinCharacter(doc, fromA) ? fromA - 1 : fromA
    const to = isWithinCharacter(doc, toA) ? toA + 1 : toA
    isCut ||= from < fromA || to > toA
    const insert = doc.sliceString(from, fromA) + newDoc.sliceString(fromB, toB) + doc.sliceString(toA, to)
    whole.push({ from, to, insert })
  })
  const userEvent = transaction.annotation(Transaction.userEvent)
  return isCut ? { changes: whole, selection, effects, scrollIntoView, userEvent } : transaction
})

/**
 * Connects the editor to a shared text and merges both. `base` is the text with which the editor was opened, and `sent`
 * the last one that it has saved; text typed since is added to the shared text. `before` is the undo history of the
 * previous editor.
 */
export function bindSharedText(
  view: EditorView,
  { text, awareness }: SharedText,
  base: string,
  sent?: readonly string[],
  before?: unknown,
): TextSource {
  const isOfText = before instanceof UndoManager && before.scope.includes(text)
  const undoManager = isOfText ? before : createUndoManager(text)
  const incoming = text.toString()
  const changes = mergeIncoming(base, view.state.doc.toString(), incoming, sent)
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
  // Replacements are always a separate undo step.
  const apart = EditorState.transactionExtender.of((transaction) => {
    if (transaction.isUserEvent('input.replace')) undoManager.stopCapturing()
    return null
  })
  return {
    text: merged,
    extensions: [
      apart,
      sharedHistory.of(undoManager),
      yCollab(text, awareness, { undoManager }),
      names,
      keymap.of(yUndoManagerKeymap),
      wholeCharacters,
      remoteChangePredicate.of(isOthers),
      scrollAnchoring(isOthers),
    ],
    undo: () => undoManager.undo() !== null,
    redo: () => undoManager.redo() !== null,
    forget: () => undoManager.clear(),
  }
}

function createUndoManager(text: SharedText['text']): UndoManager {
  const undoManager = new UndoManager(text, { captureTimeout })
  // After restoring an older version, undoing could insert text that exists again.
  text.doc?.getMap('restored').observe(() => undoManager.clear())
  return undoManager
}
