import type { RichTextDocument, RichTextNode } from './formats'
import { idOf, isContainer } from './mergeBlockIndex'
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

interface TableLayout {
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
    const layouts = versions.map(readLayout) as Versions<TableLayout>
    const [base, own, other] = layouts
    if (layouts.every(hasNoSpans)) continue
    const changed =
      hasSameStructure(base, other) || hasSameStructure(own, other) ? own : hasSameStructure(base, own) ? other : null
    if (!changed || hasSameStructure(base, changed)) continue
    const targets = mapCells(base, changed)
    const alignedTables = layouts.map((layout) =>
      hasSameStructure(layout, changed) ? layout.table : reshape(layout, base, changed, targets),
    )
    if (alignedTables.includes(null)) continue
    alignedTables.forEach((now, version) => {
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
    else if (isContainer(node)) node.content?.forEach(visit)
  }
  visit(document)
  return tables
}

function withTables<T extends RichTextNode>(node: T, tables: Tables): T {
  if (tables.size === 0 || !node.content || !isContainer(node)) return node
  return { ...node, content: node.content.map((child) => tables.get(idOf(child) ?? '') ?? withTables(child, tables)) }
}

function readLayout(table: RichTextNode): TableLayout {
  const cells: Cell[] = []
  /** For each column, the first row that no cell above spans. */
  const nextFreeRows: number[] = []
  const rows = table.content ?? []
  rows.forEach(({ content = [] }, row) => {
    let column = 0
    for (const node of content) {
      while ((nextFreeRows[column] ?? 0) > row) column += 1
      const [width, height] = [Number(node.attrs?.colspan ?? 1), Number(node.attrs?.rowspan ?? 1)]
      cells.push({ node, row, column, height, width, ids: blockIdsIn(node) })
      for (const end = column + width; column < end; column += 1) nextFreeRows[column] = row + height
    }
  })
  return { table, cells, height: rows.length, width: nextFreeRows.length }
}

const blockIdsIn = ({ content = [] }: RichTextNode): string[] =>
  content.flatMap((node) => [...(node.attrs?.blockId ? [String(node.attrs.blockId)] : []), ...blockIdsIn(node)])

const hasNoSpans = ({ cells, height, width }: TableLayout) => cells.length === height * width

/** Whether both have the same cells at the same positions, regardless of their content. */
function hasSameStructure(one: TableLayout, other: TableLayout): boolean {
  if (one === other) return true
  const isSame = (cell: Cell, counterpart: Cell | undefined) =>
    counterpart && (['row', 'column', 'height', 'width'] as const).every((side) => cell[side] === counterpart[side])
  if (one.cells.length !== other.cells.length || !one.cells.every((cell, at) => isSame(cell, other.cells[at]))) {
    return false
  }
  return mapCells(one, other).every((target, at) => target === at || target === undefined)
}

/** For each cell, the index of the cell that now contains its blocks or, if there is none, its position. */
function mapCells(before: TableLayout, now: TableLayout): (number | undefined)[] {
  const cellsById = new Map(now.cells.flatMap(({ ids }, target) => ids.map((id) => [id, target])))
  const found = before.cells.map(({ ids }) => ids.map((id) => cellsById.get(id)).find((target) => target !== undefined))
  if (before.height !== now.height || before.width !== now.width) return found
  return found.map((known, index) => {
    if (known !== undefined) return known
    const target = now.cells.findIndex((cell) => covers(cell, before.cells[index] as Cell))
    // If a row was removed, the next one may have moved to this position.
    const isUnmoved = before.cells.every((cell, at) => found[at] !== target || covers(now.cells[target] as Cell, cell))
    return target !== -1 && isUnmoved ? target : undefined
  })
}

function covers({ row, column, height, width }: Cell, cell: Cell): boolean {
  return cell.row >= row && cell.row < row + height && cell.column >= column && cell.column < column + width
}

/** Returns null if the text of a removed cell was changed. */
function reshape(
  layout: TableLayout,
  base: TableLayout,
  changed: TableLayout,
  targets: readonly (number | undefined)[],
): RichTextNode | null {
  const isLost = ({ node }: Cell, at: number) =>
    targets[at] === undefined && !isSameJson(node.content, base.cells[at]?.node.content)
  if (layout.cells.some(isLost)) return null
  const rows = (changed.table.content ?? []).map((line, row) => {
    let old: RichTextNode | undefined
    const content = changed.cells.flatMap(({ node, ...cell }, target): RichTextNode[] => {
      if (cell.row !== row) return []
      const sources = layout.cells.filter((_, at) => targets[at] === target)
      const [first] = sources
      if (!first) return [{ ...node, content: [] }]
      old ??= layout.table.content?.[first.row]
      const { colspan, rowspan, colwidth } = node.attrs ?? {}
      const spans = { colspan, rowspan, ...(first.width !== cell.width && { colwidth }) }
      const attrs = { ...first.node.attrs, ...spans }
      return [{ ...first.node, attrs, content: sources.flatMap((source) => source.node.content ?? []) }]
    })
    return { ...(old ?? line), content }
  })
  return { ...layout.table, content: rows }
}
