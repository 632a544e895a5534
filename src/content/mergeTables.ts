import type { RichTextDocument, RichTextNode } from './formats'
import { holdsBlocks, idOf } from './mergeBlockIndex'
import { isSameJson } from './richTextPatch/isSameJson'

/*
 * Tables with merged cells have no rows and columns that could be merged one by one. Usually, only one version has
 * changed the structure, and the other one the text. Then all versions get the new structure before the merge, and the
 * content of each cell moves to its new position.
 */

type Versions<T> = [base: T, own: T, other: T]

interface Cell {
  node: RichTextNode
  row: number
  column: number
  height: number
  width: number
  /** Ids of all blocks in the cell. */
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
  const changedTables = documents.map(() => new Map()) as Versions<Tables>
  for (const [id, table] of tables[0]) {
    const versions = [table, tables[1].get(id), tables[2].get(id)]
    if (!versions.every((version) => version !== undefined)) continue
    const grids = versions.map(readGrid) as Versions<Grid>
    const [base, own, other] = grids
    if (grids.every(isEven)) continue
    const writer =
      hasSameStructure(base, other) || hasSameStructure(own, other) ? own : hasSameStructure(base, own) ? other : null
    if (!writer || hasSameStructure(base, writer)) continue
    const targets = mapCells(base, writer)
    const tablesNow = grids.map((grid) =>
      hasSameStructure(grid, writer) ? grid.table : reshape(grid, base, writer, targets),
    )
    if (tablesNow.includes(null)) continue
    tablesNow.forEach((now, version) => {
      changedTables[version]?.set(id, now as RichTextNode)
    })
  }
  return documents.map((document, version) =>
    withTables(document, changedTables[version] as Tables),
  ) as typeof documents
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
  /** For each column, the first row that no cell above spans. */
  const free: number[] = []
  const rows = table.content ?? []
  rows.forEach(({ content = [] }, row) => {
    let column = 0
    for (const node of content) {
      while ((free[column] ?? 0) > row) column += 1
      const [width, height] = [Number(node.attrs?.colspan ?? 1), Number(node.attrs?.rowspan ?? 1)]
      cells.push({ node, row, column, height, width, ids: blockIdsIn(node) })
      for (const end = column + width; column < end; column += 1) free[column] = row + height
    }
  })
  return { table, cells, height: rows.length, width: free.length }
}

const blockIdsIn = ({ content = [] }: RichTextNode): string[] =>
  content.flatMap((node) => [...(node.attrs?.blockId ? [String(node.attrs.blockId)] : []), ...blockIdsIn(node)])

const isEven = ({ cells, height, width }: Grid) => cells.length === height * width

/** Whether both have the same cells at the same positions, regardless of their content. */
function hasSameStructure(one: Grid, other: Grid): boolean {
  if (one === other) return true
  const isSame = (cell: Cell, counterpart: Cell | undefined) =>
    counterpart && (['row', 'column', 'height', 'width'] as const).every((side) => cell[side] === counterpart[side])
  if (one.cells.length !== other.cells.length || !one.cells.every((cell, at) => isSame(cell, other.cells[at]))) {
    return false
  }
  return mapCells(one, other).every((target, at) => target === at || target === undefined)
}

/** For each cell, the index of the cell that now contains its blocks or, if there is none, its position. */
function mapCells(before: Grid, now: Grid): (number | undefined)[] {
  const holders = new Map(now.cells.flatMap(({ ids }, target) => ids.map((id) => [id, target])))
  const found = before.cells.map(({ ids }) => ids.map((id) => holders.get(id)).find((target) => target !== undefined))
  if (before.height !== now.height || before.width !== now.width) return found
  return found.map((known, index) => {
    if (known !== undefined) return known
    const target = now.cells.findIndex((cell) => covers(cell, before.cells[index] as Cell))
    // If a row was removed, the next one may have moved to this position.
    const isOwn = before.cells.every((cell, at) => found[at] !== target || covers(now.cells[target] as Cell, cell))
    return target !== -1 && isOwn ? target : undefined
  })
}

function covers({ row, column, height, width }: Cell, cell: Cell): boolean {
  return cell.row >= row && cell.row < row + height && cell.column >= column && cell.column < column + width
}

/** Returns null if the text of a removed cell was changed. */
function reshape(grid: Grid, base: Grid, writer: Grid, targets: readonly (number | undefined)[]): RichTextNode | null {
  const isLost = ({ node }: Cell, at: number) =>
    targets[at] === undefined && !isSameJson(node.content, base.cells[at]?.node.content)
  if (grid.cells.some(isLost)) return null
  const rows = (writer.table.content ?? []).map((line, row) => {
    let old: RichTextNode | undefined
    const content = writer.cells.flatMap(({ node, ...cell }, target): RichTextNode[] => {
      if (cell.row !== row) return []
      const sources = grid.cells.filter((_, at) => targets[at] === target)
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
