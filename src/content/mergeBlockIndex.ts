/*
 * Flattens a document depth first into a map from block names to nodes, linked by parent names,
 * child names and table grids. Given the index of a base document, blocks without an id, rows and
 * columns take over the base's names where a match is found, so a lookup by name finds the
 * counterpart. The base must therefore be indexed before the versions compared with it. Within one
 * call, blocks outside the table grid draw their names from one shared set, which keeps them
 * unique.
 */
import type { RichTextDocument, RichTextNode } from './formats'
import { isSameJson } from './richTextPatch/isSameJson'
import { isList } from './richTextPatch/operations'

/* Names blocks alike in all versions of a document: by their id, or else by their content or neighbours. */

export interface Block {
  node: RichTextNode
  /**
   * Name of the enclosing block. For a cell this is the table, not its row.
   */
  parent: string
  /** Names of the child blocks. undefined for tables and blocks without children. */
  children?: string[]
  grid?: Grid
  /**
   * Set only for table cells, which are reached through the table's `grid` and not through
   * `children`.
   */
  cell?: { row: string; column: string }
}

/** Rows and columns of a table by name. The names of its cells are built by `cellName`. */
export interface Grid {
  rows: ReadonlyMap<string, RichTextNode>
  columns: ReadonlySet<string>
  /** `noSpans`, or the spans of all cells. Rows and columns of tables with spans are identified by their index. */
  shape: string
}

export type Blocks = Map<string, Block>

export const rootName = '/'
export const noSpans = ''
const containerTypes = new Set(['doc', 'listItem', 'taskItem', 'blockquote', 'tableCell', 'tableHeader'])

export const cellName = (table: string, row: string, column: string) => `${table}|${row}|${column}`

export const isContainer = (node: RichTextNode) => containerTypes.has(node.type) || isList(node)

/**
 * An empty `blockId` counts as missing. A footnote without one is named by its number, such as
 * `^3`.
 */
export function idOf({ type, attrs }: RichTextNode): string | undefined {
  if (typeof attrs?.blockId === 'string' && attrs.blockId) return attrs.blockId
  return type === 'footnoteDefinition' && attrs?.identifier ? `^${attrs.identifier}` : undefined
}

interface BlockIndex {
  blocks: Blocks
  /** Names of blocks without an id, by the nearest sibling that has one: `>id` before them, `<id` after them. */
  withoutId: Map<string, string[]>
}

export function indexBlocks(document: RichTextDocument, base?: BlockIndex): BlockIndex {
  const blocks: Blocks = new Map()
  const withoutId: BlockIndex['withoutId'] = new Map()
  const usedNames = new Set<string>()

  // Appends a counter to a taken name: `x`, then `x 2`, then `x 3`.
  function reserveName(name: string): string {
    let uniqueName = name
    for (let count = 2; usedNames.has(uniqueName); count += 1) uniqueName = `${name} ${count}`
    usedNames.add(uniqueName)
    return uniqueName
  }

  function readChildren(parent: string, nodes: readonly RichTextNode[]): string[] {
    // Reserves the ids of all siblings first, so that no generated name can take one of them. A
    // repeated id counts as missing, and its block is named like one without an id.
    const ids = nodes.map((node) => {
      const id = idOf(node)
      return id === undefined || usedNames.has(id) ? undefined : reserveName(id)
    })
    const names = ids.includes(undefined) ? nameBlocksWithoutId(parent, nodes, ids) : (ids as string[])
    for (let at = 0; at < nodes.length; at += 1) readBlock(names[at] as string, nodes[at] as RichTextNode, parent)
    return names
  }

  function nameBlocksWithoutId(
    parent: string,
    nodes: readonly RichTextNode[],
    ids: readonly (string | undefined)[],
  ): string[] {
    // Filled from the end, as each entry needs the nearest id after the block. In A, x, y, B both
    // x and y get `>A` and `<B`. Where no sibling with an id exists on one side, the parent's name
    // takes its place.
    const nextNeighbours: string[] = []
    for (let at = nodes.length - 1, nextNeighbour = `<${parent}`; at >= 0; at -= 1) {
      nextNeighbours[at] = nextNeighbour
      if (ids[at] !== undefined) nextNeighbour = `<${ids[at]}`
    }
    let previous = `>${parent}`
    return nodes.map((node, index) => {
      const id = ids[index]
      if (id !== undefined) {
        previous = `>${id}`
        return id
      }
      const neighbours = [previous, nextNeighbours[index] as string]
      // Without a match in the base, a list is named after its first item, such as `~i1`, and
      // other blocks after their type and previous neighbour, such as `~image>A`.
      const name = reserveName(findInBase(node, neighbours) ?? `~${firstItemId(node) ?? `${node.type}${previous}`}`)
      // Stored under both neighbours, so that the block can still be found if one of them was
      // removed or changed in another version.
      for (const neighbour of neighbours) withoutId.set(neighbour, [...(withoutId.get(neighbour) ?? []), name])
      return name
    })
  }

  const firstItemId = (node: RichTextNode) => (isList(node) && node.content?.[0] && idOf(node.content[0])) || undefined

  /** Finds the block in the base: lists by their items, others by their neighbours. */
  function findInBase(node: RichTextNode, neighbours: readonly string[]): string | undefined {
    if (!base) return undefined
    const isUnused = (name: string | undefined): name is string => name !== undefined && !usedNames.has(name)
    if (isList(node)) {
      // The first item whose base list is still unused decides. If a list was split in two, only
      // the part read first can keep the name.
      for (const item of node.content ?? []) {
        const list = base.blocks.get(idOf(item) ?? '')?.parent
        if (isUnused(list) && isList(base.blocks.get(list)?.node as RichTextNode)) return list
      }
    }
    // Equal content wins over equal type, since several blocks may share a neighbour. A list whose
    // first item has an id is never matched by type alone, as it may be a different list.
    const candidates = neighbours.flatMap((neighbour) => base.withoutId.get(neighbour) ?? []).filter(isUnused)
    const nodeOf = (name: string) => base.blocks.get(name)?.node as RichTextNode
    return (
      candidates.find((name) => isSameJson(nodeOf(name), node)) ??
      candidates.find((name) => nodeOf(name).type === node.type && !firstItemId(node))
    )
  }

  function readBlock(name: string, node: RichTextNode, parent: string): void {
    const block: Block = { node, parent }
    blocks.set(name, block)
    if (node.type === 'table') block.grid = readTable(name, node)
    else if (isContainer(node)) block.children = readChildren(name, node.content ?? [])
  }

  function readTable(table: string, { content: rows = [] }: RichTextNode): Grid {
    const cells = rows.map(({ content = [] }) => content)
    // The 0 gives a table without rows the width 0 instead of -Infinity.
    const width = Math.max(0, ...cells.map((row) => row.length))
    const baseGrid = base?.blocks.get(table)?.grid
    const shape = shapeOf(cells, width)
    const hasSameShape = baseGrid !== undefined && baseGrid.shape === shape
    // Equal shapes with spans imply equal numbers of rows and cells, so the base names can be used
    // in order.
    const isIdentifiedByIndex = hasSameShape && shape !== noSpans

    function nameLines(
      lines: readonly (RichTextNode | undefined)[][],
      kind: 'row' | 'column',
      baseNames: string[],
    ): string[] {
      if (isIdentifiedByIndex) return baseNames
      const names = hasSameShape ? matchLines(lines, kind, baseNames) : []
      return lines.map((line, index) => {
        const id = line.map((cell) => cell?.content?.[0] && idOf(cell.content[0])).find(Boolean)
        // The prefix keeps new lines apart from base lines named by a plain index. A new row at
        // index 2 whose first identified block is p7 becomes `+p7 2`, or `!p7 2` if the shape
        // changed.
        return names[index] ?? (baseGrid ? `${hasSameShape ? '+' : '!'}${id ?? ''} ${index}` : `${index}`)
      })
    }

    /** Finds rows or columns in the base by the blocks in their cells, else by their neighbours. */
    function matchLines(
      lines: readonly (RichTextNode | undefined)[][],
      kind: 'row' | 'column',
      baseNames: readonly string[],
    ): (string | undefined)[] {
      const unmatched = new Set(baseNames)
      const names = lines.map((line) => {
        const ids = line.flatMap((cell) => cell?.content?.map(idOf) ?? [])
        const cells = ids.map((id) => base?.blocks.get(base.blocks.get(id ?? '')?.parent ?? ''))
        // Goes from a block's id to its base cell, and from there to the row or column. Blocks
        // that came from another table don't count, and each base name is given only once.
        const name = cells.find((cell) => cell?.cell && cell.parent === table && unmatched.has(cell.cell[kind]))
          ?.cell?.[kind]
        if (name !== undefined) unmatched.delete(name)
        return name
      })
      return matchGaps(names, baseNames, unmatched)
    }

    const columnCells = Array.from({ length: width }, (_, index) => cells.map((row) => row[index]))
    const rowNames = nameLines(cells, 'row', [...(baseGrid?.rows.keys() ?? [])])
    const columns = nameLines(columnCells, 'column', [...(baseGrid?.columns ?? [])])
    // Rows and columns must be named first: a cell's name contains both, and serves as the parent
    // name when its content is matched with the base.
    cells.forEach((line, rowIndex) => {
      const row = rowNames[rowIndex] as string
      line.forEach((cell, index) => {
        const column = columns[index] as string
        const name = cellName(table, row, column)
        readBlock(name, cell, table)
        ;(blocks.get(name) as Block).cell = { row, column }
      })
    })
    return {
      rows: new Map(rowNames.map((name, index) => [name, rows[index] as RichTextNode])),
      columns: new Set(columns),
      shape,
    }
  }

  readBlock(rootName, document, '')
  return { blocks, withoutId }
}

/**
 * A row with one cell across two columns above a normal row gives `2x1;1x1,1x1`. Rows of unequal
 * length also count as a shape with spans, because they differ from the full width.
 */
function shapeOf(rows: readonly (readonly RichTextNode[])[], width: number): string {
  const spans = rows.map((row) => row.map(({ attrs }) => `${attrs?.colspan ?? 1}x${attrs?.rowspan ?? 1}`).join())
  const rowWithoutSpans = Array(width).fill('1x1').join()
  return spans.every((row) => row === rowWithoutSpans) ? noSpans : spans.join(';')
}

/** Matches unidentified rows or columns with the base if there are equally many between the same neighbours. */
function matchGaps(
  found: readonly (string | undefined)[],
  baseNames: readonly string[],
  unmatched: ReadonlySet<string>,
): (string | undefined)[] {
  const names = [...found]
  for (let at = 0; at < names.length; at += 1) {
    if (names[at] !== undefined) continue
    let end = at
    while (end < names.length && names[end] === undefined) end += 1
    // With a, ?, c found and a, b, c in the base, the gap is b and fills the unknown place. Two
    // unknown lines there would stay unnamed. If the neighbours have swapped their order, the
    // slice is empty and nothing is matched.
    const from = at === 0 ? 0 : baseNames.indexOf(names[at - 1] as string) + 1
    const to = end === names.length ? baseNames.length : baseNames.indexOf(names[end] as string)
    const gap = baseNames.slice(from, to)
    if (gap.length === end - at && gap.every((name) => unmatched.has(name))) names.splice(at, gap.length, ...gap)
    at = end
  }
  return names
}
