import type { RichTextDocument, RichTextNode } from './formats'
import { holdsBlocks, idOf } from './mergeBlockIndex'
import { isSameJson } from './richTextPatch/isSameJson'

/*
 * Where cells reach over others, a table has no rows and columns that could be joined one by one. Most often only one writer
 * has changed its shape, and the other has written in it: then all versions get that shape before they are joined, and
 * what stood in a cell stands where the one has put it.
 */

type Versions<T> = [base: T, own: T, other: T]

interface Cell {
  node: RichTextNode
  row: number
  column: number
  height: number
  width: number
  /** Of all blocks in it. */
  ids: string[]
}

interface Grid {
  table: RichTextNode
  cells: Cell[]
  height: number
  width: number
}

export function alignTableShapes(documents: Versions<RichTextDocument>): Versions<RichTextDocument> {
  const tables = documents.map(readTables) as Versions<Tables>
  const shaped = documents.map(() => new Map()) as Versions<Tables>
  for (const [id, table] of tables[0]) {
    const versions = [table, tables[1].get(id), tables[2].get(id)]
    if (!versions.every((version) => version !== undefined)) continue
    const grids = versions.map(readGrid) as Versions<Grid>
    const [base, own, other] = grids
    if (grids.every(isEven)) continue
    const writer = isShapedLike(base, other) || isShapedLike(own, other) ? own : isShapedLike(base, own) ? other : null
    if (!writer || isShapedLike(base, writer)) continue
    const places = followCells(base, writer)
    const tablesNow = grids.map((grid) =>
      isShapedLike(grid, writer) ? grid.table : reshape(grid, base, writer, places),
    )
    if (tablesNow.includes(null)) continue
    tablesNow.forEach((now, version) => {
      shaped[version]?.set(id, now as RichTextNode)
    })
  }
  return documents.map((document, version) => withTables(document, shaped[version] as Tables)) as typeof documents
}

type Tables = Map<string, RichTextNode>

function readTables(document: RichTextDocument): Tables {
  const tables: Tables = new Map()
  function visit(node: RichTextNode): void {
    const id = idOf(node)
    if (node.type === 'table' && id !== undefined) tables.set(id, node)
    else if (holdsBlocks(node)) node.content?.forEach(visit)
  }
  visit(document)
  return tables
}

function withTables<T extends RichTextNode>(node: T, tables: Tables): T {
  if (tables.size === 0 || !node.content || !holdsBlocks(node)) return node
  return { ...node, content: node.content.map((child) => tables.get(idOf(child) ?? '') ?? withTables(child, tables)) }
}

function readGrid(table: RichTextNode): Grid {
  const cells: Cell[] = []
  /** For each column, the first row that no cell above reaches. */
  const free: number[] = []
  const rows = table.content ?? []
  rows.forEach(({ content = [] }, row) => {
    let column = 0
    for (const node of content) {
      while ((free[column] ?? 0) > row) column += 1
      const [width, height] = [Number(node.attrs?.colspan ?? 1), Number(node.attrs?.rowspan ?? 1)]
      cells.push({ node, row, column, height, width, ids: idsIn(node) })
      for (const end = column + width; column < end; column += 1) free[column] = row + height
    }
  })
  return { table, cells, height: rows.length, width: free.length }
}

const idsIn = ({ content = [] }: RichTextNode): string[] =>
  content.flatMap((node) => [...(node.attrs?.blockId ? [String(node.attrs.blockId)] : []), ...idsIn(node)])

const isEven = ({ cells, height, width }: Grid) => cells.length === height * width

/** Whether the same cells stand in the same places, whatever is written in them. */
function isShapedLike(one: Grid, other: Grid): boolean {
  if (one === other) return true
  const isSame = (cell: Cell, twin: Cell | undefined) =>
    twin && (['row', 'column', 'height', 'width'] as const).every((side) => cell[side] === twin[side])
  if (one.cells.length !== other.cells.length || !one.cells.every((cell, at) => isSame(cell, other.cells[at]))) {
    return false
  }
  return followCells(one, other).every((place, at) => place === at || place === undefined)
}

/** For each cell, the one that holds its blocks now, or else the one that has taken its place. */
function followCells(before: Grid, now: Grid): (number | undefined)[] {
  const holders = new Map(now.cells.flatMap(({ ids }, place) => ids.map((id) => [id, place])))
  const found = before.cells.map(({ ids }) => ids.map((id) => holders.get(id)).find((place) => place !== undefined))
  if (before.height !== now.height || before.width !== now.width) return found
  return found.map((known, index) => {
    if (known !== undefined) return known
    const place = now.cells.findIndex((cell) => covers(cell, before.cells[index] as Cell))
    // A row that is gone has left its place to the next one.
    const isOwn = before.cells.every((cell, at) => found[at] !== place || covers(now.cells[place] as Cell, cell))
    return place !== -1 && isOwn ? place : undefined
  })
}

function covers({ row, column, height, width }: Cell, cell: Cell): boolean {
  return cell.row >= row && cell.row < row + height && cell.column >= column && cell.column < column + width
}

/** null: somebody has written in a cell that is gone. */
function reshape(grid: Grid, base: Grid, writer: Grid, places: readonly (number | undefined)[]): RichTextNode | null {
  const isLost = ({ node }: Cell, at: number) =>
    places[at] === undefined && !isSameJson(node.content, base.cells[at]?.node.content)
  if (grid.cells.some(isLost)) return null
  const rows = (writer.table.content ?? []).map((line, row) => {
    let old: RichTextNode | undefined
    const content = writer.cells.flatMap(({ node, ...cell }, place): RichTextNode[] => {
      if (cell.row !== row) return []
      const sources = grid.cells.filter((_, at) => places[at] === place)
      const [first] = sources
      if (!first) return [{ ...node, content: [] }]
      old ??= grid.table.content?.[first.row]
      const { colspan, rowspan, colwidth } = node.attrs ?? {}
      const spans = { colspan, rowspan, ...(first.width !== cell.width && { colwidth }) }
      const attrs = { ...first.node.attrs, ...spans }
      return [{ ...first.node, attrs, content: sources.flatMap((source) => source.node.content ?? []) }]
    })
    return { ...(old ?? line), content }
  })
  return { ...grid.table, content: rows }
}
