import { getChangedRanges } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import { mergeBlock, wordsOf } from '@/content/mergeBlock'
import { findFormerId, markCutEdited, markCutRestored, toRecord } from './cutLines'

/* Merging restores a deleted block that another user has edited. Undoing the deletion would insert it a second time. */

interface PositionedNode {
  node: Node
  position: number
}

/** A line that the user has deleted or moved. */
interface RemovedLine {
  node: Node
  /** Its last version known to others. */
  shared: Node | undefined
  /** Others have restored or edited it since. */
  isEdited: boolean
}

/** By block id: each text with which the line was removed, oldest first. */
export type UndoMemory = Map<unknown, RemovedLine[]>

/** Call after every remote change. */
export function recordRemote(memory: UndoMemory, { doc, mapping }: Transaction): void {
  function markEdited(line: Node): void {
    for (const removed of memory.get(idOf(line)) ?? []) removed.isEdited = true
  }
  for (const [index, map] of mapping.maps.entries()) {
    const laterSteps = mapping.slice(index + 1)
    map.forEach((_from, _to, start, end) => {
      const [from, to] = [laterSteps.map(start, -1), laterSteps.map(end)]
      for (const { node } of linesWithin(doc, from, to)) {
        markEdited(node)
        markCutEdited(idOf(node))
      }
      const { parent } = doc.resolve(from)
      // Changes of pasted lines are kept by `updateCutAfterUndo`.
      if (parent.isTextblock && !markCutEdited(idOf(parent))) markEdited(parent)
    })
  }
}

/** Call after every local change. `shared`: the last document shared with others. */
export function recordDeleted(memory: UndoMemory, transaction: Transaction, shared: Node): void {
  let sharedBlocks: Map<string, PositionedNode> | null = null
  for (const [index, before] of transaction.docs.entries()) {
    transaction.mapping.maps[index]?.forEach((from, to) => {
      // Also finds a line whose text was deleted as a whole.
      for (const { node } of linesWithin(before, from - 1, to)) {
        const id = idOf(node) as string
        const lines = memory.get(id) ?? []
        if (findVersion(lines, node)) continue
        sharedBlocks ??= readBlocksById(shared)
        memory.set(id, [...lines, { node, shared: sharedBlocks.get(id)?.node, isEdited: false }])
      }
    })
  }
}

const findVersion = (lines: readonly RemovedLine[], { content }: Node) =>
  lines.find(({ node }) => node.content.eq(content))

/** Text blocks with an id that are completely within the range. */
export function linesWithin(document: Node, from: number, to: number): PositionedNode[] {
  const lines: PositionedNode[] = []
  if (to - from < 2) return lines
  document.nodesBetween(from, to, (node, position) => {
    if (node.isTextblock && idOf(node) && isWithin({ node, position }, from, to)) lines.push({ node, position })
    return !node.isTextblock
  })
  return lines
}

/** The range may end before the closing token of the last line: deleting several lines keeps it. */
const isWithin = ({ node, position }: PositionedNode, from: number, to: number) =>
  position >= from && position + node.nodeSize - 1 <= to

/** A block that undo has inserted again (`undo`) although it still existed. */
interface Duplicate {
  undone: PositionedNode
  /** The existing block; null if the undo has removed it. */
  present: PositionedNode | null
  merged: Node
}

/** Call after every change. Returns a transaction that removes blocks duplicated by undo or redo; null if none. */
export function removeUndoDuplicates(undo: Transaction, state: EditorState, memory: UndoMemory): Transaction | null {
  const { doc } = undo
  if (!isHistoryTransaction(undo) || doc.content.size !== state.doc.content.size) return null
  const ranges = getChangedRanges(undo).map(({ newRange }) => newRange)
  const isRestored = (block: PositionedNode) =>
    ranges.some(({ from, to }) => isWithin(block, from, to)) || findFormerId(block.node) !== null
  const duplicates = findDuplicates(undo, isRestored, memory)
  if (duplicates.length === 0) return null
  markCutRestored(duplicates.map(({ merged }) => idOf(merged)))
  const existing = duplicates.filter(({ present }) => present)
  const newCopies = findBlocks(doc, ({ position }) => existing.some((each) => each.undone.position === position))
  const present = findBlocks(doc, ({ position }) => existing.some((each) => each.present?.position === position))
  const restored = findBlocks(doc, isRestored)
  // Other restored blocks are placed around the existing ones.
  const hasOtherRestored =
    restored.length > newCopies.length ||
    restored.some(({ position }, index) => position !== newCopies[index]?.position)
  return hasOtherRestored && areNeighbours([...restored, ...present])
    ? removeCopies(state, duplicates, 'undone', present)
    : removeCopies(state, duplicates, 'present', newCopies)
}

function findDuplicates(
  { before, doc, mapping }: Transaction,
  isRestored: (block: PositionedNode) => boolean,
  memory: UndoMemory,
): Duplicate[] {
  const previousBlocks = readBlocksById(before)
  return readBlocks(doc).flatMap((undone): Duplicate | [] => {
    const id = findFormerId(undone.node) ?? idOf(undone.node)
    const previous = id && previousBlocks.get(id)
    if (!previous || !isRestored(undone)) return []
    const { pos: position, deletedAfter } = mapping.mapResult(previous.position, 1)
    const node = doc.nodeAt(position)
    const present =
      !deletedAfter && position !== undone.position && node && idOf(node) === id ? { node, position } : null
    const isDeleted = deletedAfter && previous.node.isTextblock && previous.node.childCount > 0
    if (!present && !isDeleted) return []
    const lines = memory.get(id) ?? []
    // Undo may also revert edits made just before the deletion: then no version has the restored text.
    const removed = findVersion(lines, undone.node) ?? lines[0]
    if (undone.node.isTextblock && !removed?.isEdited) return []
    // The undo has moved the line back, as it was before later changes.
    const merged = present ? mergeVersions(undone.node, present.node, removed?.shared) : previous.node
    return merged ? { undone, present, merged } : []
  })
}

/** Merges both versions; null on a conflict: then both blocks are kept. */
function mergeVersions(undone: Node, present: Node, shared: Node | undefined): Node | null {
  if (!present.isTextblock) return present
  const local = undone.type.create({ ...undone.attrs, blockId: idOf(present) }, undone.content)
  const [mine, theirs] = [toRecord(local), toRecord(present)]
  // Undoing a paste leaves only what others have added to the line: the restored text isn't in it.
  const words = wordsOf(mine)
  if (words.length > 0 && !wordsOf(theirs).some((word) => words.includes(word))) return null
  const merged = mergeBlock(shared && toRecord(shared), mine, theirs)
  return merged && present.type.schema.nodeFromJSON(merged)
}

function removeCopies(
  { tr, doc, selection }: EditorState,
  duplicates: readonly Duplicate[],
  kept: 'undone' | 'present',
  copies: readonly PositionedNode[],
): Transaction {
  const mapped = (position: number, side = 1) => tr.mapping.map(position, side)
  let caret: { position: number; offset: number } | null = null
  for (const { merged, undone, present } of duplicates) {
    const [{ position }, removed] = present && kept === 'present' ? [present, undone] : [undone, present]
    const node = doc.nodeAt(position) as Node
    if (!node.hasMarkup(merged.type, merged.attrs)) tr.setNodeMarkup(mapped(position), merged.type, merged.attrs)
    if (!merged.isTextblock) continue
    const start = mapped(position) + 1
    if (!node.content.eq(merged.content)) tr.replaceWith(start, start + node.content.size, merged.content)
    const offset = removed ? selection.head - removed.position - 1 : -1
    if (offset >= 0 && offset <= (removed?.node.content.size ?? 0)) caret = { position, offset }
  }
  for (const { node, position } of copies) tr.delete(mapped(position), mapped(position + node.nodeSize, -1))
  if (caret) {
    const start = mapped(caret.position)
    const offset = Math.min(caret.offset, tr.doc.nodeAt(start)?.content.size ?? 0)
    tr.setSelection(Selection.near(tr.doc.resolve(start + 1 + offset)))
  }
  return tr.setMeta('addToHistory', false)
}

const idOf = (node: Node): string | null => node.attrs.blockId ?? null

function readBlocks(document: Node): PositionedNode[] {
  const blocks: PositionedNode[] = []
  document.descendants((node, position) => {
    blocks.push({ node, position })
    return !node.isTextblock
  })
  return blocks
}

const readBlocksById = (document: Node) =>
  new Map(readBlocks(document).flatMap((block) => (idOf(block.node) ? [[idOf(block.node) as string, block]] : [])))

/** The largest blocks in which all lines match. */
function findBlocks(document: Node, isMatch: (block: PositionedNode) => boolean | undefined): PositionedNode[] {
  function visit(parent: Node, start: number): PositionedNode[] {
    const blocks: PositionedNode[] = []
    parent.forEach((node, offset) => {
      const block = { node, position: start + offset }
      if (node.isTextblock || node.isLeaf) {
        if (isMatch(block)) blocks.push(block)
        return
      }
      const inside = visit(node, block.position + 1)
      const hasOnlyMatches =
        inside.length === node.childCount && inside.every((each, index) => each.node === node.child(index))
      blocks.push(...(hasOnlyMatches ? [block] : inside))
    })
    return blocks
  }
  return visit(document, 0)
}

function areNeighbours(blocks: readonly PositionedNode[]): boolean {
  const sorted = [...blocks].sort((a, b) => a.position - b.position)
  return sorted.every((block, index) => {
    const next = sorted[index + 1]
    return !next || next.position === block.position + block.node.nodeSize
  })
}
