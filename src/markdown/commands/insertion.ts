import type { Text } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { t } from '@/i18n'
import { newLinkEvent } from '../source/linkInput'
import { focusAfterClick, type MarkdownCommand } from './formatting'
import { findTableEnd } from './tables'
import '@/editor/texts'

interface Insertion {
  /** Replaces the text from here to `to`. By default, nothing is replaced. */
  from?: number
  to: number
  text: string
  /** The part of `text` to select. By default, the caret moves behind the text. */
  select?: { from: number; to: number }
  userEvent?: string
}

function insert(view: EditorView, insertion: Insertion): boolean {
  const { to, from = to, text, select, userEvent = 'input.insert' } = insertion
  view.dispatch({
    changes: { from, to, insert: text },
    selection: { anchor: from + (select?.from ?? text.length), head: from + (select?.to ?? text.length) },
    userEvent,
    scrollIntoView: true,
  })
  focusAfterClick(view)
  return true
}

/** The end of the selection, or of the table that contains it. */
function findBlockPosition({ state: { doc, selection } }: EditorView): number {
  return findTableEnd(doc, selection.main.to) ?? selection.main.to
}

export const insertHorizontalRule: MarkdownCommand = (view) => {
  const to = findBlockPosition(view)
  const isLineStart = view.state.doc.lineAt(to).from === to
  return insert(view, { to, text: `${isLineStart ? '' : '\n'}\n---\n\n` })
}

/** Without selected text, the address is the text of the link. */
export const insertLinkTemplate: MarkdownCommand = (view) => {
  const { from, to } = view.state.selection.main
  const text = view.state.sliceDoc(from, to)
  const start = `${text ? `[${text}](` : '<'}https://`
  return insert(view, {
    from,
    to,
    text: start + (text ? ')' : '>'),
    select: { from: start.length, to: start.length },
    userEvent: newLinkEvent,
  })
}

export const insertTableTemplate: MarkdownCommand = (view) => {
  const row = (cell: (column: number) => string) => `| ${[1, 2, 3].map(cell).join(' | ')} |`
  const header = row((column) => t('markdown.tableColumn', { n: column }))
  const blank = row(() => '   ')
  const table = [header, row(() => '---'), blank, blank].join('\n')
  const to = findBlockPosition(view)
  const start = blankLineBefore(view.state.doc, to)
  const firstTitle = start.length + 2
  return insert(view, {
    to,
    text: `${start}${table}\n\n`,
    select: { from: firstTitle, to: firstTitle + t('markdown.tableColumn', { n: 1 }).length },
  })
}

/** The line breaks that separate a new block from the text before it. Otherwise, a table would belong to that text. */
function blankLineBefore(doc: Text, position: number): string {
  const line = doc.lineAt(position)
  if (position > line.from) return '\n\n'
  return line.number === 1 || !doc.line(line.number - 1).text.trim() ? '' : '\n'
}
