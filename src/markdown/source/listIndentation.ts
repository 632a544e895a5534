import type { ChangeSpec, EditorState } from '@codemirror/state'
import type { Command, KeyBinding } from '@codemirror/view'
import { isInCode } from './isInCode'

interface ListItem {
  /** Columns before the marker. */
  indent: number
  /** Column at which the text begins. Children have to be indented that far. */
  contentColumn: number
  number?: string
}

/**
 * Tab makes a list item a child of the item above, and Shift+Tab a sibling of its parent, with everything below it.
 * Other lines are left to the next key binding.
 */
export const listIndentation: KeyBinding = {
  key: 'Tab',
  run: moveItems(findChildIndent),
  shift: moveItems(findParentIndent),
}

type Line = ReturnType<typeof readLine>
const quotePrefix = /^(?: {0,3}> ?)*/

/** A line without the `>` of the quote it is in. Lines outside of this quote count as empty. */
function readLine({ doc }: EditorState, number: number, quote = quotePrefix.exec(doc.line(number).text)?.[0] ?? '') {
  const { from, text } = doc.line(number)
  return { number, quote, from: from + quote.length, text: text.startsWith(quote) ? text.slice(quote.length) : '' }
}

function readItem({ text }: Line): ListItem | undefined {
  const match = /^( *)((?:[-*+]|(\d{1,9})[.)]) +)(?=\S)|^( *)((?:[-*+]|(\d{1,9})[.)]) )$/.exec(text)
  if (!match) return undefined
  const [indent = '', marker = '', number] = match[2] ? match.slice(1, 4) : match.slice(4)
  return { indent: indent.length, contentColumn: indent.length + marker.length, number }
}

function moveItems(findIndent: (state: EditorState, line: Line, item: ListItem) => number | undefined): Command {
  return ({ state, dispatch }) => {
    if (state.readOnly || state.selection.ranges.length > 1) return false
    const { from, to } = state.selection.main
    const first = readLine(state, state.doc.lineAt(from).number)
    const item = readItem(first)
    const indent = item && !isInCode(state, first.from) ? findIndent(state, first, item) : undefined
    if (!item || indent === undefined) return false
    const changes: ChangeSpec[] = []
    for (const line of getItemLines(state, first, to, item.indent)) {
      if (indent > item.indent) changes.push({ from: line.from, insert: ' '.repeat(indent - item.indent) })
      else changes.push({ from: line.from, to: line.from + item.indent - indent })
    }
    if (item.number) {
      const numberStart = first.from + item.indent
      const insert = String(Number(findSiblingAbove(state, first, indent)?.number ?? 0) + 1)
      changes.push({ from: numberStart, to: numberStart + item.number.length, insert })
    }
    dispatch(state.update({ changes, scrollIntoView: true, userEvent: 'input.indent' }))
    return true
  }
}

/** The selected lines and the rest of the last selected item, without empty lines. */
function getItemLines(state: EditorState, first: Line, to: number, indent: number): Line[] {
  const lines: Line[] = []
  for (let { number } = first; number <= state.doc.lines; number += 1) {
    const line = readLine(state, number, first.quote)
    if (!line.text.trim()) continue
    if (line.from > to && indentOf(line) <= indent) break
    if (indentOf(line) < indent) break
    lines.push(line)
  }
  return lines
}

const indentOf = ({ text }: Line) => text.length - text.trimStart().length

/** The items above the line, the nearest first, until the list ends. */
function* itemsAbove(state: EditorState, { number, quote }: Line): Generator<ListItem> {
  for (let above = number - 1; above > 0; above -= 1) {
    const line = readLine(state, above, quote)
    const item = readItem(line)
    if (item) yield item
    else if (line.text.trim() && indentOf(line) === 0) return
  }
}

function findChildIndent(state: EditorState, line: Line, { indent }: ListItem): number | undefined {
  for (const item of itemsAbove(state, line)) {
    if (item.indent <= indent) return item.contentColumn > indent ? item.contentColumn : undefined
  }
  return undefined
}

function findParentIndent(state: EditorState, line: Line, { indent }: ListItem): number | undefined {
  for (const item of itemsAbove(state, line)) if (item.indent < indent) return item.indent
  return undefined
}

function findSiblingAbove(state: EditorState, line: Line, indent: number): ListItem | undefined {
  for (const item of itemsAbove(state, line))
    if (item.indent <= indent) return item.indent === indent ? item : undefined
  return undefined
}
