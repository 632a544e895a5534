import type { EditorView } from '@codemirror/view'
import { t } from '@/i18n'
import { focusLater, type MarkdownCommand } from './formatting'

/** Replaces the main selection. The caret goes behind the text, or selects the part that `select` names. */
export function insertAtSelection(view: EditorView, text: string, select?: { from: number; to: number }): boolean {
  const { from, to } = view.state.selection.main
  const anchor = from + (select?.from ?? text.length)
  view.dispatch({
    changes: { from, to, insert: text },
    selection: { anchor, head: from + (select?.to ?? text.length) },
    userEvent: 'input.insert',
    scrollIntoView: true,
  })
  focusLater(view)
  return true
}

const lineBreakBefore = ({ state }: EditorView) =>
  state.doc.lineAt(state.selection.main.from).from === state.selection.main.from ? '' : '\n'

export const insertHorizontalRule: MarkdownCommand = (view) =>
  insertAtSelection(view, `${lineBreakBefore(view)}\n---\n\n`)

/** The address is selected, so typing replaces it. */
export function insertLinkTemplate(url = 'https://'): MarkdownCommand {
  return (view) => {
    const { from, to } = view.state.selection.main
    const start = `[${view.state.sliceDoc(from, to)}](`
    return insertAtSelection(view, `${start}${url})`, { from: start.length, to: start.length + url.length })
  }
}

/** `rows` counts the header. */
export function insertTableTemplate(rows = 3, columns = 3): MarkdownCommand {
  return (view) => {
    const row = (cell: (column: number) => string) =>
      `|${Array.from({ length: columns }, (_, index) => ` ${cell(index + 1)} |`).join('')}`
    const header = row((column) => t('fixed.markdown.tableColumn', { n: column }))
    const lines = [header, row(() => '---'), ...Array.from({ length: rows - 1 }, () => row(() => '   '))]
    const start = lineBreakBefore(view)
    return insertAtSelection(view, `${start}${lines.join('\n')}\n\n`, { from: start.length + 2, to: start.length + 2 })
  }
}
