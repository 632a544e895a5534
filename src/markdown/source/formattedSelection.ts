import { type Extension, Prec, StateField } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { isComposing } from '@/lib/isComposing'

/*
 * Commands leave text selected, so that the next one can format it, too. The next letter doesn't replace that text, as
 * it would after selecting it, but continues after it.
 */

/** Whether typing replaces the selected text: the user has selected it, or a command offers it for replacement. */
const isReplaceable = StateField.define<boolean>({
  create: () => true,
  update: (before, transaction) =>
    transaction.selection ? transaction.isUserEvent('select') || transaction.isUserEvent('input.insert') : before,
})

/** Makes typing continue after the selected text. Buttons call this, because not all commands change the text. */
export function keepSelectedText(view: EditorView): void {
  view.dispatch({ selection: view.state.selection })
}

/** Handles the key instead of the input, because input methods write into the page themselves. */
export const typeAfterFormattedText: Extension = [
  isReplaceable,
  // Before the key bindings, because Enter has one.
  Prec.highest(
    EditorView.domEventHandlers({
      keydown(event, view) {
        const { selection } = view.state
        if (isWritingKey(event) && !selection.main.empty && !view.state.field(isReplaceable)) {
          view.dispatch({ selection: { anchor: selection.main.to } })
        }
        return false
      },
    }),
  ),
]

function isWritingKey(event: KeyboardEvent): boolean {
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
  return !isShortcut && (event.key.length === 1 || event.key === 'Enter' || isComposing(event))
}
