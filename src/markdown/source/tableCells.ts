/*
 * Moves the selection between table cells on Tab and Shift+Tab. The syntax tree locates the table
 * around the caret, and the cells of its header and rows are then flattened into one list in text
 * order, so that moving past the end of a row leads to the next row.
 */
import { syntaxTree } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'
import type { Command, KeyBinding } from '@codemirror/view'
import type { SyntaxNode } from '@lezer/common'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'

/** In tables, Tab and Shift+Tab select the next and the previous cell. Indenting a row would end the table. */
export const tableCells: KeyBinding = { key: 'Tab', run: selectCell(1), shift: selectCell(-1) }

function selectCell(direction: 1 | -1): Command {
  return ({ state, dispatch }) => {
    const { head } = state.selection.main
    const table = findTable(state, head)
    if (!table) return false
    const cells = findCells(state, table)
    // Before the first cell, findLastIndex gives -1, so Tab picks index 0 and Shift+Tab -2, which
    // is no cell.
    const cell = cells[cells.findLastIndex(({ start }) => start <= head) + direction]
    if (cell) dispatch(state.update({ selection: cell, scrollIntoView: true, userEvent: 'select' }))
    return true
  }
}

function findTable(state: EditorState, position: number): SyntaxNode | null {
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(state.doc.lineAt(position).to, -1)
  while (node && node.name !== 'Table') node = node.parent
  return node
}

/** `start` is behind the `|`, `anchor` and `head` enclose the text. */
function findCells(state: EditorState, table: SyntaxNode) {
  return [...table.getChildren('TableHeader'), ...table.getChildren('TableRow')].flatMap(({ from, to }) => {
    const row = stripBlockMarkerTokens(state.sliceDoc(from, to)).trimEnd()
    return Array.from(row.matchAll(/(?:\\.|[^|\\])+/g), ({ 0: cell, index }) => {
      const text = cell.trim()
      // In a row `| ab |` at position 0, the match starts at 1 and the text spans 2 to 4. A blank
      // cell gets a caret one character in.
      const anchor = from + index + (text ? cell.indexOf(text) : 1)
      return { start: from + index, anchor, head: anchor + text.length }
    })
  })
}
