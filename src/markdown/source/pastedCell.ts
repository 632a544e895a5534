import { EditorView } from '@codemirror/view'
import { hasSuperscriptOrFormula, restoreMathInPlainText } from '@/content/copiedText'
import { findSingleCell } from '@/editor/paste/singleCell'

/** The text of a single copied cell. Spreadsheets quote cells with several lines and double the quotes within. */
function getCellText(row: string): string | undefined {
  const [, quoted] = /^"((?:[^"]|"")*)"(?:\r?\n)?$/.exec(row) ?? []
  return quoted?.includes('\n') ? quoted.replaceAll('""', '"') : /^([^\r\n]+)\r?\n$/.exec(row)?.[1]
}

/** Pastes a single cell without the line break that spreadsheets add to each row. */
export const pastedCell = EditorView.domEventHandlers({
  paste({ clipboardData }, view) {
    const text = getCellText(clipboardData?.getData('text/plain') ?? '')
    if (!text || view.state.readOnly) return false
    const html = clipboardData?.getData('text/html') ?? ''
    if (!findSingleCell(new DOMParser().parseFromString(html, 'text/html').body)) return false
    const textWithMath = hasSuperscriptOrFormula(html) ? restoreMathInPlainText(text, html) : text
    view.dispatch(view.state.replaceSelection(textWithMath), { userEvent: 'input.paste', scrollIntoView: true })
    return true
  },
})
