import type { Text } from '@codemirror/state'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { clamp } from '@/lib/clamp'

/*
 * Where text can be inserted without breaking the row of a table, which is a single line. Checks the text itself,
 * because notes that are closed or very large have no syntax tree.
 */

/** Returns the end of the table that contains the position, or `null`. */
export function findTableEnd(doc: Text, position: number): number | null {
  const isRow = (number: number) => number > 0 && number <= doc.lines && doc.line(number).text.includes('|')
  const { number } = doc.lineAt(position)
  if (!isRow(number)) return null
  // The line with dashes follows the header.
  let dashes = isRow(number + 1) ? number + 1 : number
  while (isRow(dashes) && !isDelimiterRow(doc.line(dashes).text)) dashes -= 1
  if (!isRow(dashes) || !isRow(dashes - 1)) return null
  let last = number
  while (isRow(last + 1)) last += 1
  return doc.line(last).to
}

const isDelimiterRow = (line: string) => line.includes('-') && /^[-|:> \t]+$/.test(line)

interface Range {
  from: number
  to: number
}

/** Returns where to insert something: blocks go below the table, everything else into a cell. */
export function placeInTable(doc: Text, { from, to }: Range, isBlock: boolean): Range {
  const end = findTableEnd(doc, to)
  if (end === null) return { from, to }
  return isBlock ? { from: end, to: end } : { from: toCell(doc, from), to: toCell(doc, to) }
}

/** Moves a position at the start or end of a row into its first or last cell. */
function toCell(doc: Text, position: number): number {
  const { from, text } = doc.lineAt(position)
  const row = stripBlockMarkerTokens(text).trimEnd()
  const start = /^[ \t>]*\|?/.exec(row)?.[0].length ?? 0
  const end = row.endsWith('|') ? row.slice(0, -1).trimEnd().length : row.length
  return from + clamp(position - from, start, end)
}
