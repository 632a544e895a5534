import { syntaxTree } from '@codemirror/language'
import { type EditorState, type Extension, Prec, StateEffect, StateField } from '@codemirror/state'
import { type Command, EditorView, keymap } from '@codemirror/view'
import { isComposing } from '@/lib/isComposing'

/*
 * Toolbar buttons leave text selected, so that the next one can format it, too. The next letter doesn't replace that
 * text, but continues after it, until the selection is set again.
 */

const keepEffect = StateEffect.define<null>()

/** Whether a toolbar button was the last thing to happen to the selection. */
const isKept = StateField.define<boolean>({
  create: () => false,
  update: (before, { effects, selection }) => effects.some((effect) => effect.is(keepEffect)) || (before && !selection),
})

/** Makes typing continue after the selected text. Toolbar buttons call this after their command. */
export function keepSelectedText(view: EditorView): void {
  view.dispatch({ effects: keepEffect.of(null) })
}

const inlineFormats = new Set(['Emphasis', 'StrongEmphasis', 'Strikethrough', 'InlineCode'])

/** Moves the caret behind the closing delimiters that follow it, because a line break would end the format there. */
const leaveFormats: Command = ({ state, dispatch }) => {
  const { head, empty } = state.selection.main
  const end = findFormatEnd(state, head)
  if (empty && end > head && state.selection.ranges.length === 1) dispatch(state.update({ selection: { anchor: end } }))
  return false // the line break follows
}

function findFormatEnd(state: EditorState, position: number): number {
  const { name, from, to, parent } = syntaxTree(state).resolve(position, 1)
  const isFormatEnd = parent !== null && inlineFormats.has(parent.name) && to === parent.to
  const isUnderlineEnd = name === 'HTMLTag' && state.sliceDoc(from, to) === '</u>'
  return from === position && (isFormatEnd || isUnderlineEnd) ? findFormatEnd(state, to) : position
}

/** Handles the key instead of the input, because input methods write into the page themselves. */
export const typeAfterFormattedText: Extension = [
  isKept,
  // Before the key bindings, because Enter has one.
  Prec.highest(
    EditorView.domEventHandlers({
      keydown(event, view) {
        const { selection } = view.state
        if (isWritingKey(event) && !selection.main.empty && view.state.field(isKept)) {
          view.dispatch({ selection: { anchor: selection.main.to } })
        }
        return false
      },
    }),
  ),
  Prec.high(keymap.of([{ key: 'Enter', run: leaveFormats, shift: leaveFormats }])),
]

function isWritingKey(event: KeyboardEvent): boolean {
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
  return !isShortcut && (event.key.length === 1 || event.key === 'Enter' || isComposing(event))
}
