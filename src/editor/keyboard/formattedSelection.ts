import { type EditorState, NodeSelection, Plugin, PluginKey, Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/*
 * Toolbar buttons leave text selected, so that the next one can format it, too. The next letter doesn't replace that
 * text, but continues after it, until the user selects or changes something else.
 */

const key = new PluginKey<boolean>('formattedSelection')

/** Whether a toolbar button was the last thing to happen to the selected text. */
export const formattedSelection = new Plugin<boolean>({
  key,
  state: {
    init: () => false,
    apply: (transaction, isKept) => transaction.getMeta(key) ?? (isKept && !isByUser(transaction)),
  },
})

/** Changes of other users and new block ids aren't undoable. */
const isByUser = (transaction: Transaction) =>
  transaction.getMeta('addToHistory') !== false && (transaction.selectionSet || transaction.docChanged)

/** Makes typing continue after the selected text. Toolbar buttons call this after their command. */
export function keepSelectedText({ state, dispatch }: EditorView): void {
  const { selection, tr } = state
  if (!selection.empty && !(selection instanceof NodeSelection)) dispatch(tr.setMeta(key, true))
}

/** Moves the caret to the end of selected text, if a toolbar button was the last thing to happen to it. */
export function createCaretAfterFormattedText(state: EditorState): Transaction | null {
  const caret = key.getState(state) ? Selection.findFrom(state.selection.$to, -1, true) : null
  return caret && state.tr.setSelection(caret)
}
