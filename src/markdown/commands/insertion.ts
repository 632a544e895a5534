import type { EditorView } from '@codemirror/view'
import { t } from '@/i18n'
import { focusAfterClick, type MarkdownCommand } from './formatting'
import '@/editor/texts'

export const insertHorizontalRule: MarkdownCommand = (view) =>
  insertAtSelection(view, `${lineBreakBefore(view)}\n---\n\n`)

/** Inserts text after the selection, or replaces text from `from` on. Selects `select`, or moves the caret behind. */
function insertAtSelection(
  view: EditorView,
  text: string,
  select?: { from: number; to: number },
  from = view.state.selection.main.to,
): boolean {
  const { to } = view.state.selection.main
  const anchor = from + (select?.from ?? text.length)
  view.dispatch({
    changes: { from, to, insert: text },
    selection: { anchor, head: from + (select?.to ?? text.length) },
    userEvent: 'input.insert',
    scrollIntoView: true,
  })
  focusAfterClick(view)
  return true
}

function lineBreakBefore({ state }: EditorView): '' | '\n' {
  return state.doc.lineAt(state.selection.main.to).from === state.selection.main.to ? '' : '\n'
}

export const insertLinkTemplate: MarkdownCommand = (view) => {
  const { from, to } = view.state.selection.main
  const start = `[${view.state.sliceDoc(from, to)}](`
  const address = 'https://'
  return insertAtSelection(view, `${start}${address})`, { from: start.length, to: start.length + address.length }, from)
}

export const insertTableTemplate: MarkdownCommand = (view) => {
  const row = (cell: (column: number) => string) => `| ${[1, 2, 3].map(cell).join(' | ')} |`
  const header = row((column) => t('markdown.tableColumn', { n: column }))
  const blank = row(() => '   ')
  const start = lineBreakBefore(view)
  const table = [header, row(() => '---'), blank, blank].join('\n')
  return insertAtSelection(view, `${start}${table}\n\n`, { from: start.length + 2, to: start.length + 2 })
}
