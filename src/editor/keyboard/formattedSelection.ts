import { isHistoryTransaction } from '@tiptap/pm/history'
import { type EditorState, NodeSelection, Plugin, PluginKey, Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/*
 * Commands leave text selected, so that the next one can format it, too. The next letter doesn't replace that text, as
 * it would after selecting it, but continues after it.
 */

const key = new PluginKey<boolean>('formattedSelection')

/** Whether a command was the last thing to happen to the selected text. */
export const formattedSelection = new Plugin<boolean>({
  key,
  state: {
    init: () => false,
    apply(transaction, isFormatted, before, { selection, doc }) {
      if (selection.empty || selection instanceof NodeSelection) return false
      if (transaction.getMeta(key)) return true
      if (!transaction.docChanged) return isFormatted && selection.eq(before.selection)
      if (transaction.getMeta('addToHistory') === false || transaction.getMeta('appendedTransaction')) {
        return isFormatted
      }
      // Otherwise the command offers its own text for replacement.
      return isHistoryTransaction(transaction) || getSelectedText({ selection, doc }) === getSelectedText(before)
    },
  },
})

const getSelectedText = ({ doc, selection: { from, to } }: Pick<EditorState, 'doc' | 'selection'>) =>
  doc.textBetween(from, to)

/** Call after a command that may not have changed the document, such as copying. */
export function keepSelectedText({ state, dispatch }: EditorView): void {
  if (!state.selection.empty) dispatch(state.tr.setMeta(key, true))
}

/** Moves the caret to the end of selected text, if a command was the last thing to happen to it. */
export function createCaretAfterFormattedText(state: EditorState): Transaction | null {
  const caret = key.getState(state) ? Selection.findFrom(state.selection.$to, -1, true) : null
  return caret && state.tr.setSelection(caret)
}
