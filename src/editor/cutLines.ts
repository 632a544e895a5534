import { getChangedRanges } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { RichTextNode } from '@/content/formats'
import { mergeBlock } from '@/content/mergeBlock'
import { generateBlockId } from '@/content/schema/blockId'
import { CollaborativeUndoStep } from './collaborativeUndoStep'

/*
 * Remembers the lines that were cut last. If another user edits one of them meanwhile, merging restores it at its old
 * position; pasting then moves it, with the other user's changes, to the new one. The line keeps its block id.
 */

interface CutLine {
  id: string
  node: Node
  /** The line in the last version shared with other users. */
  shared: Node | null
  /** Others have changed the line since. */
  isEdited?: boolean
}

interface EmptyLine {
  id: string
  position: number
  cutLine: CutLine
}

let cut: { noteId: string; lines: readonly CutLine[]; emptyLine: EmptyLine | null; isPasted: boolean } | null = null

/** Call when something else was copied to the clipboard. */
export function clearCut(): void {
  cut = null
}

/** Returns the empty line that remains after the cut, if any. It needs a new id. */
export function recordCut(noteId: string, { before, doc, mapping }: Transaction, shared: Node): EmptyLine | null {
  const lines: CutLine[] = []
  let emptyLine: EmptyLine | null = null
  mapping.maps[0]?.forEach((from, to) => {
    before.nodesBetween(from, to, (node, position) => {
      const [start, end] = [position + 1, position + node.nodeSize - 1]
      const id = node.attrs.blockId
      if (!node.isTextblock || !id || start < from || end > to || start === end) return
      const sharedPosition = findBlockPosition(shared, id)
      const line = { id, node, shared: sharedPosition === null ? null : shared.nodeAt(sharedPosition) }
      lines.push(line)
      const rest = doc.resolve(mapping.map(start))
      if (rest.parent.attrs.blockId === id && rest.parent.childCount === 0) {
        emptyLine = { id: generateBlockId(), position: rest.before(), cutLine: line }
      }
    })
  })
  cut = lines.length > 0 ? { noteId, lines, emptyLine, isPasted: false } : null
  return emptyLine
}

export function restoreCutIds(noteId: string, transaction: Transaction, replaced: { from: number; to: number }): void {
  const { mapping } = transaction
  matchCutLines(noteId, transaction, { from: mapping.map(replaced.from, -1), to: mapping.map(replaced.to) })
}

/** Call for each line that others have changed. Returns whether it was cut and pasted. */
export function markCutEdited(id: unknown): boolean {
  const line = cut?.lines.find((each) => each.id === id)
  if (line) line.isEdited = true
  return !!line && !!cut?.isPasted
}

/** Restores the former ids of cut lines that undo or redo has inserted again. */
export function updateCutAfterUndo(noteId: string, undone: Transaction, state: EditorState): Transaction | null {
  if (cut?.noteId !== noteId || !isHistoryTransaction(undone)) return null
  const { tr } = state
  const isMoved = (id: string) =>
    undone.steps.some((step) => step instanceof CollaborativeUndoStep && step.hasMoved(id))
  const moved = cut.lines.filter(({ id, isEdited }) => isEdited && isMoved(id) && keepLaterChanges(id, undone, tr))
  const range = getChangedRanges(undone)[0]?.newRange
  if (moved.length > 0) cut.isPasted = undone.getMeta('history$').redo
  else if (range) matchCutLines(noteId, tr, range)
  return tr.docChanged ? tr.setMeta('appendedTransaction', undone) : null
}

/** Undoing a cut restores the first line into the remaining empty one. Returns the id that the line had. */
export function findFormerId(line: Node): string | null {
  const emptyLine = cut?.emptyLine
  return emptyLine && line.attrs.blockId === emptyLine.id && isSameText(emptyLine.cutLine.node, line)
    ? emptyLine.cutLine.id
    : null
}

/** A line pasted in front of other text gets its former id when Enter separates the two. */
export function reuseCutId(line: Node, document: Node): string | null {
  const cutLine = cut?.lines.find((each) => each.node.type.schema === line.type.schema && isSameText(each.node, line))
  if (!cut || !cutLine || findBlockPosition(document, cutLine.id) !== null) return null
  cut.isPasted = true
  return cutLine.id
}

/** The cut lines were restored in their old place: a later paste creates a copy with new ids. */
export function markCutRestored(ids: readonly unknown[]): void {
  if (cut?.lines.some(({ id }) => ids.includes(id))) cut.isPasted = true
}

/** Undo restores the line as it was when it was moved; this adds what other users have written in it since. */
function keepLaterChanges(id: string, { before, mapping }: Transaction, transaction: Transaction): boolean {
  const start = transaction.steps.length
  const [from, to] = [findBlockPosition(before, id), findBlockPosition(transaction.doc, id)]
  if (from === null || to === null) return false
  const [latest, restored] = [before.nodeAt(from), transaction.doc.nodeAt(to)] as [Node, Node]
  if (latest.childCount === 0) return false
  const mapToCurrent = (position: number, side: -1 | 1) => transaction.mapping.map(mapping.map(position, side), side)
  const $remaining = transaction.doc.resolve(mapToCurrent(from + 1, 1))
  if ($remaining.depth > 0 && $remaining.before() === to) return false
  const end = mapToCurrent(from + 1 + latest.content.size, -1)
  if (end > $remaining.pos && latest.textContent.includes(transaction.doc.textBetween($remaining.pos, end))) {
    transaction.delete($remaining.pos, end)
  }
  const linePosition = transaction.mapping.slice(start).map(to)
  if (!latest.content.eq(restored.content)) {
    transaction.replaceWith(linePosition + 1, linePosition + 1 + restored.content.size, latest.content)
  }
  return true
}

/** Finds the cut lines in a range where text was inserted, and gives them their former ids. */
function matchCutLines(noteId: string, transaction: Transaction, { from, to }: { from: number; to: number }): void {
  const pasted = new Map<number, Node>()
  const positionsById = new Map<string, number>()
  transaction.doc.descendants((node, position) => {
    if (position + node.nodeSize > from && position < to) pasted.set(position, node)
    else if (node.attrs.blockId) positionsById.set(node.attrs.blockId, position)
    return !node.isTextblock
  })
  // If the original block still exists, the pasted one is a copy and gets a new id.
  for (const [position, node] of pasted) {
    if (positionsById.has(node.attrs.blockId)) transaction.setNodeAttribute(position, 'blockId', null)
  }
  if (cut?.noteId !== noteId) return
  const { lines, isPasted } = cut
  const start = transaction.steps.length
  const mapToCurrent = (position: number) => transaction.mapping.slice(start).map(position)
  const found = new Set<CutLine>()
  for (const [position, node] of pasted) {
    const cutLine = lines.find((each) => !found.has(each) && isSameText(each.node, node))
    if (!cutLine) continue
    found.add(cutLine)
    const oldPosition = positionsById.get(cutLine.id)
    if (oldPosition !== undefined) {
      if (!isPasted) moveLine(transaction, cutLine, mapToCurrent(oldPosition), mapToCurrent(position))
    } else if (node.attrs.blockId !== cutLine.id)
      transaction.setNodeAttribute(mapToCurrent(position), 'blockId', cutLine.id)
  }
  if (found.size > 0) cut.isPasted = true
}

function isSameText(one: Node, other: Node): boolean {
  return other.isTextblock && one.content.size === other.content.size && one.textContent === other.textContent
}

/** Merges both versions of the line. If the same text was changed in both, both texts are kept. */
function moveLine(transaction: Transaction, { id, node, shared }: CutLine, from: number, to: number): void {
  const { doc } = transaction
  const [pasted, current] = [doc.nodeAt(to), doc.nodeAt(from)] as [Node, Node]
  const merged = mergeBlock(shared ? toRecord(shared) : undefined, toRecord(node), toRecord(current))
  if (!merged) return
  const { content } = doc.type.schema.nodeFromJSON(merged)
  const start = transaction.steps.length
  if (!content.eq(pasted.content)) transaction.replaceWith(to + 1, to + 1 + pasted.content.size, content)
  transaction.setNodeAttribute(to, 'blockId', id)
  removeBlock(transaction, transaction.mapping.slice(start).map(from))
}

export const toRecord = (node: Node) => node.toJSON() as RichTextNode

/** Also removes parents that contain nothing else. */
function removeBlock(transaction: Transaction, position: number): void {
  const $position = transaction.doc.resolve(position)
  let { depth } = $position
  while (depth > 0 && $position.node(depth).childCount === 1 && !$position.node(depth).type.spec.isolating) depth -= 1
  const from = $position.posAtIndex($position.index(depth), depth)
  const to = $position.posAtIndex($position.index(depth) + 1, depth)
  const canDelete = $position.node(depth).canReplace($position.index(depth), $position.index(depth) + 1)
  if (canDelete) transaction.delete(from, to)
  else transaction.replaceWith(from, to, transaction.doc.type.schema.node('paragraph'))
}

function findBlockPosition(document: Node, id: string): number | null {
  let found: number | null = null
  document.descendants((node, position) => {
    if (node.attrs.blockId === id) found = position
    return found === null && !node.isTextblock
  })
  return found
}
