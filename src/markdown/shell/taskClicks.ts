/*
 * Toggles a task checkbox when it is clicked in the editor. The click is turned into a text
 * position, the syntax tree tells whether a task marker is there, and the character between its
 * brackets is swapped.
 */
import { syntaxTree } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

export const taskClickHandler = EditorView.domEventHandlers({
  mousedown(event, view) {
    // Returning `false` leaves the event to the editor, so double clicks and shift clicks still
    // select text.
    if (event.button !== 0 || event.detail > 1 || event.shiftKey || view.state.readOnly) return false
    const position = view.posAtCoords(event)
    const checkPos = position === null ? null : findCheckPos(view.state, position)
    if (checkPos === null) return false
    const insert = /x/i.test(view.state.sliceDoc(checkPos, checkPos + 1)) ? ' ' : 'x'
    view.dispatch({
      changes: { from: checkPos, to: checkPos + 1, insert },
      selection: { anchor: checkPos + 1 },
      userEvent: 'input',
    })
    event.preventDefault()
    event.stopPropagation()
    return true
  },
})

/** The position between the brackets of a task checkbox, or `null`. */
function findCheckPos(state: EditorState, position: number): number | null {
  // At the edge of a marker, one side resolves to a neighbouring node, so both are tried.
  for (const side of [1, -1] as const) {
    const node = syntaxTree(state).resolveInner(position, side)
    if (node.name === 'TaskMarker') return node.from + 1
  }
  return null
}
