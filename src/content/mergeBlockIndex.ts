import type { RichTextDocument, RichTextNode } from './formats'
import { isSameJson } from './richTextPatch/isSameJson'
import { isList } from './richTextPatch/operations'

/*
 * Indexes the blocks of a document by names that stay the same in all its versions: the block id, or a name derived from
 * the content or the neighbours.
 */

export interface Block {
  node: RichTextNode
  /** Name of the parent block. */
  parent: string
  /** Names of the child blocks. undefined for tables and blocks without children. */
  children?: string[]
  grid?: Grid
  /** Position in the table. */
  cell?: { row: string; column: string }
}

/** Rows and columns of a table by name. The names of its cells are built by `cellName`. */
export interface Grid {
  rows: ReadonlyMap<string, RichTextNode>
  columns: ReadonlySet<string>
  /** `evenTable`, or the spans of all cells. Rows and columns of tables with spans are identified by their index. */
  shape: string
}

export type Blocks = Map<string, Block>

export const root = '/'
export const evenTable = ''
const containers = new Set(['doc', 'listItem', 'taskItem', 'blockquote', 'tableCell', 'tableHeader'])

export const cellName = (table: string, row: string, column: string) => `${table}|${row}|${column}`

export const holdsBlocks = (node: RichTextNode) => containers.has(node.type) || isList(node)

export function idOf({ type, attrs }: RichTextNode): string | undefined {
  if (typeof attrs?.blockId === 'string' && attrs.blockId) return attrs.blockId
  return type === 'footnoteDefinition' && attrs?.identifier ? `^${attrs.identifier}` : undefined
}

interface BlockIndex {
  blocks: Blocks
  /** Names of blocks without an id, by the nearest sibling that has one: `>id` before them, `<id` after them. */
  withoutId: Map<string, string[]>
}

export function readBlocks(document: RichTextDocument, base?: BlockIndex): BlockIndex {
  const blocks: Blocks = new Map()
  const withoutId: BlockIndex['withoutId'] = new Map()
  const claimed = new Set<string>()

  function claim(name: string): string {
    let free = name
    for (let count = 2; claimed.has(free); count += 1) free = `${name} ${count}`
    claimed.add(free)
    return free
  }

  function readChildren(parent: string, nodes: readonly RichTextNode[]): string[] {
    const ids = nodes.map((node) => {
      const id = idOf(node)
      return id === undefined || claimed.has(id) ? undefined : claim(id)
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
    const after: string[] = []
    for (let at = nodes.length - 1, next = `<${parent}`; at >= 0; at -= 1) {
      after[at] = next
      if (ids[at] !== undefined) next = `<${ids[at]}`
    }
    let before = `>${parent}`
    return nodes.map((node, index) => {
      const id = ids[index]
      if (id !== undefined) {
        before = `>${id}`
        return id
      }
      const neighbours = [before, after[index] as string]
      const name = claim(findInBase(node, neighbours) ?? `~${firstItem(node) ?? `${node.type}${before}`}`)
      for (const neighbour of neighbours) withoutId.set(neighbour, [...(withoutId.get(neighbour) ?? []), name])
      return name
    })
  }

  const firstItem = (node: RichTextNode) => (isList(node) && node.content?.[0] && idOf(node.content[0])) || undefined

  /** Finds the block in the base: lists by their items, others by their neighbours. */
  function findInBase(node: RichTextNode, neighbours: readonly string[]): string | undefined {
    if (!base) return undefined
    const isFree = (name: string | undefined): name is string => name !== undefined && !claimed.has(name)
    if (isList(node)) {
      for (const item of node.content ?? []) {
        const list = base.blocks.get(idOf(item) ?? '')?.parent
        if (isFree(list) && isList(base.blocks.get(list)?.node as RichTextNode)) return list
      }
    }
    const candidates = neighbours.flatMap((neighbour) => base.withoutId.get(neighbour) ?? []).filter(isFree)
    const nodeOf = (name: string) => base.blocks.get(name)?.node as RichTextNode
    return (
      candidates.find((name) => isSameJson(nodeOf(name), node)) ??
      candidates.find((name) => nodeOf(name).type === node.type && !firstItem(node))
    )
  }

  function readBlock(name: string, node: RichTextNode, parent: string): void {
    const block: Block = { node, parent }
    blocks.set(name, block)
    if (node.type === 'table') block.grid = readTable(name, node)
    else if (holdsBlocks(node)) block.children = readChildren(name, node.content ?? [])
  }

  function readTable(table: string, { content: rows = [] }: RichTextNode): Grid {
    const cells = rows.map(({ content = [] }) => content)
    const width = Math.max(0, ...cells.map((row) => row.length))
    const old = base?.blocks.get(table)?.grid
    const shape = shapeOf(cells, width)
    const isKnown = old !== undefined && old.shape === shape
    const isIdentifiedByIndex = isKnown && shape !== evenTable

    function nameLines(
      lines: readonly (RichTextNode | undefined)[][],
      kind: 'row' | 'column',
      before: string[],
    ): string[] {
      if (isIdentifiedByIndex) return before
      const names = isKnown ? matchLines(lines, kind, before) : []
      return lines.map((line, index) => {
        const id = line.map((cell) => cell?.content?.[0] && idOf(cell.content[0])).find(Boolean)
        return names[index] ?? (old ? `${isKnown ? '+' : '!'}${id ?? ''} ${index}` : `${index}`)
      })
    }

    /** Finds rows or columns in the base by the blocks in their cells, else by their neighbours. */
    function matchLines(
      lines: readonly (RichTextNode | undefined)[][],
      kind: 'row' | 'column',
      before: readonly string[],
    ): (string | undefined)[] {
      const free = new Set(before)
      const names = lines.map((line) => {
        const ids = line.flatMap((cell) => cell?.content?.map(idOf) ?? [])
        const cells = ids.map((id) => base?.blocks.get(base.blocks.get(id ?? '')?.parent ?? ''))
        const name = cells.find((cell) => cell?.cell && cell.parent === table && free.has(cell.cell[kind]))?.cell?.[
          kind
        ]
        if (name !== undefined) free.delete(name)
        return name
      })
      return matchGaps(names, before, free)
    }

    const columnCells = Array.from({ length: width }, (_, index) => cells.map((row) => row[index]))
    const rowNames = nameLines(cells, 'row', [...(old?.rows.keys() ?? [])])
    const columns = nameLines(columnCells, 'column', [...(old?.columns ?? [])])
    cells.forEach((line, rowAt) => {
      const row = rowNames[rowAt] as string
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

  readBlock(root, document, '')
  return { blocks, withoutId }
}

function shapeOf(rows: readonly (readonly RichTextNode[])[], width: number): string {
  const spans = rows.map((row) => row.map(({ attrs }) => `${attrs?.colspan ?? 1}x${attrs?.rowspan ?? 1}`).join())
  const even = Array(width).fill('1x1').join()
  return spans.every((row) => row === even) ? evenTable : spans.join(';')
}

/** Matches unidentified rows or columns with the base if there are equally many between the same neighbours. */
function matchGaps(
  found: readonly (string | undefined)[],
  before: readonly string[],
  free: ReadonlySet<string>,
): (string | undefined)[] {
  const names = [...found]
  for (let at = 0; at < names.length; at += 1) {
    if (names[at] !== undefined) continue
    let end = at
    while (end < names.length && names[end] === undefined) end += 1
    const from = at === 0 ? 0 : before.indexOf(names[at - 1] as string) + 1
    const to = end === names.length ? before.length : before.indexOf(names[end] as string)
    const gap = before.slice(from, to)
    if (gap.length === end - at && gap.every((name) => free.has(name))) names.splice(at, gap.length, ...gap)
    at = end
  }
  return names
}
