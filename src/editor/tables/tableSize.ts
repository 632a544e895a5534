/*
 * Reads the size of the table around the selection, tells whether a smaller size would drop
 * content, and builds one transaction that changes the size. All three exported functions start
 * from the editor state and give null or false when the selection isn't in a table. Nothing is
 * dispatched here: the caller gets the transaction and applies it.
 */
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import {
  addColumn,
  addRow,
  isInTable,
  removeColumn,
  removeRow,
  selectedRect,
  TableMap,
  type TableRect,
} from '@tiptap/pm/tables'
import { Transform } from '@tiptap/pm/transform'

export interface TableSize {
  rows: number
  cols: number
}

export function readTableSize(state: EditorState): TableSize | null {
  if (!isInTable(state)) return null
  const { map } = selectedRect(state)
  return { rows: map.height, cols: map.width }
}

/** Whether resizing to this size would delete cells with content. */
export function losesText(state: EditorState, { rows, cols }: TableSize): boolean {
  if (!isInTable(state)) return false
  const { map, table } = selectedRect(state)
  const kept = new Set(
    map.cellsInRect({ left: 0, top: 0, right: Math.min(cols, map.width), bottom: Math.min(rows, map.height) }),
  )
  return map.map.some((position) => {
    const cell = kept.has(position) ? null : table.nodeAt(position)
    return cell !== null && !isBlank(cell)
  })
}

function isBlank(node: Node): boolean {
  // Text of spaces is blank, and so is a block without children. A leaf other than text, such as
  // an image, counts as content.
  if (node.isText) return !node.text?.trim()
  return (node.isTextblock || !node.isLeaf) && node.children.every(isBlank)
}

/**
 * Adds rows and columns after the selected cell, or removes them from the end of the table, in one transaction.
 * Tiptap's commands can't be chained for this: the second column would be added at a wrong position.
 */
export function resizeTable(state: EditorState, { rows, cols }: TableSize): Transaction | null {
  if (!isInTable(state)) return null
  const { tableStart, top, bottom, left, right, map } = selectedRect(state)
  const { tr } = state

  function readTable() {
    const table = tr.doc.nodeAt(tableStart - 1)
    if (!table) throw new RangeError('The table is gone')
    return { table, map: TableMap.get(table), tableStart, top, bottom, left, right }
  }

  function repeatEdit(times: number, edit: (part: Transaction, table: TableRect) => void): void {
    for (let time = 0; time < times; time += 1) {
      // The library maps positions through the steps a transform already holds. A fresh one holds
      // none, so positions read from the current document aren't shifted twice.
      const part = new Transform(tr.doc)
      edit(part as Transaction, readTable())
      for (const step of part.steps) tr.step(step)
    }
  }

  repeatEdit(rows - map.height, (part, table) => addRow(part, table, bottom))
  // A negative count runs no edit, so of adding and removing at most one happens per direction. At
  // least one row stays: from 3 rows to 0, two are removed.
  repeatEdit(map.height - Math.max(1, rows), (part, table) => removeRow(part, table, table.map.height - 1))
  repeatEdit(cols - map.width, (part, table) => addColumn(part, table, right))
  repeatEdit(map.width - Math.max(1, cols), (part, table) => removeColumn(part, table, table.map.width - 1))
  if (!tr.docChanged) return null

  const { map: next } = readTable()
  // The map lists cells row by row. With the selection at row 2, column 1, and a new size of 2 by
  // 4, the index is 1 * 4 + 1 = 5.
  const cell = next.map[Math.min(top, next.height - 1) * next.width + Math.min(left, next.width - 1)] ?? 0
  return tr.setSelection(Selection.near(tr.doc.resolve(tableStart + cell + 1))).scrollIntoView()
}
