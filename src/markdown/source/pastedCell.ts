import { EditorView } from '@codemirror/view'
import { findSingleCell } from '@/editor/paste/singleCell'

/** Spreadsheets end each row with a line break, which would break the sentence that one cell is pasted into. */
export const pastedCell = EditorView.domEventHandlers({
  paste({ clipboardData }, view) {
    const row = /^([^\r\n]+)\r?\n$/.exec(clipboardData?.getData('text/plain') ?? '')?.[1]
    if (!row || view.state.readOnly) return false
    const { body } = new DOMParser().parseFromString(clipboardData?.getData('text/html') ?? '', 'text/html')
    if (!findSingleCell(body)) return false
    view.dispatch(view.state.replaceSelection(row), { userEvent: 'input.paste', scrollIntoView: true })
    return true
  },
})
