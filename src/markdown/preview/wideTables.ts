import type { Root } from 'mdast'
import { visit } from 'unist-util-visit'
import { textOf } from './callouts'

const maxAddedCells = 2000
/** Maximum of rows × columns, because the browser lays out empty cells as well. */
const maxCells = 300_000

/**
 * Short rows are padded with empty cells later, if `align` is set. Removes it where too many cells would be added:
 * three thousand bars could create a quarter of a million. Tables that are too large are shown as text.
 */
export function remarkWideTables(): (tree: Root) => void {
  return (tree) => {
    visit(tree, 'table', (table, index, parent) => {
      const { align, children: rows } = table
      if (!align) return
      if (parent && index !== undefined && align.length * rows.length > maxCells) {
        const lines = rows.map((row) => row.children.map(textOf).join(' | '))
        parent.children[index] = { type: 'code', value: lines.join('\n'), position: table.position }
        return
      }
      const cellCount = rows.reduce((sum, row) => sum + row.children.length, 0)
      if (align.length * rows.length - cellCount <= maxAddedCells) return
      for (const row of rows) {
        row.children.forEach((cell, index) => {
          if (align[index]) cell.data = { ...cell.data, hProperties: { align: align[index] } }
        })
      }
      table.align = null
    })
  }
}
