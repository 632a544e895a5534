import type { Root } from 'mdast'
import { visit } from 'unist-util-visit'
import { textOf } from './callouts'

/** Cells that a table may get which nobody has written. */
const maxFilledIn = 2000
/** Rows by columns. A browser measures each place, also an empty one. */
const maxPlaces = 300_000

/**
 * Rows shorter than the first are filled up with empty cells. Where these would be many, rows stay as short as they are:
 * three thousand bars could else become a quarter of a million cells. What is larger than any browser can draw is text.
 */
export function remarkWideTables(): (tree: Root) => void {
  return (tree) => {
    visit(tree, 'table', (table, index, parent) => {
      const { align, children: rows } = table
      if (!align) return
      if (parent && index !== undefined && align.length * rows.length > maxPlaces) {
        const lines = rows.map((row) => row.children.map(textOf).join(' | '))
        parent.children[index] = { type: 'code', value: lines.join('\n'), position: table.position }
        return
      }
      const written = rows.reduce((sum, row) => sum + row.children.length, 0)
      if (align.length * rows.length - written <= maxFilledIn) return
      for (const row of rows) {
        row.children.forEach((cell, index) => {
          if (align[index]) cell.data = { ...cell.data, hProperties: { align: align[index] } }
        })
      }
      table.align = null
    })
  }
}
