import { getChangedRanges } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { RichTextNode } from '@/content/formats'
import { mergeBlock } from '@/content/mergeBlock'
import { generateBlockId } from '@/content/schema/blockId'

/*
 * Remembers the lines that were cut last. If another user edits one of them meanwhile, merging restores it at its old
 * position; pasting then moves it, with the other user's changes, to the new one. The line keeps its block id.
 */

interface CutLine {
  id: string
  line: Node
  /** The line in the last version shared with other users. */
  shared: Node | null
}

/** The empty line that remains after a cut. */
interface LeftLine {
  id: string
  position: number
  cut: CutLine
}

let cut: { noteId: string; lines: readonly CutLine[]; left: LeftLine | null; isPasted: boolean } | null = null

/** Call when something else was copied to the clipboard. */
export function forgetCut(): void {
  cut = null
}

/** Returns the empty line that remains after the cut, if any. It needs a new id. */
export function rememberCut(noteId: string, { before, doc, mapping }: Transaction, shared: Node): LeftLine | null {
  const lines: CutLine[] = []
  let left: LeftLine | null = null
  mapping.maps[0]?.forEach((from, to) => {
    before.nodesBetween(from, to, (node, position) => {
      const [start, end] = [position + 1, position + node.nodeSize - 1]
      const id = node.attrs.blockId
      if (!node.isTextblock || !id || start < from || end > to || start === end) return
      const place = findPlace(shared, id)
      const line = { id, line: node, shared: place === null ? null : shared.nodeAt(place) }
      lines.push(line)
      const rest = doc.resolve(mapping.map(start))
      if (rest.parent.attrs.blockId === id && rest.parent.childCount === 0) {
        left = { id: generateBlockId(), position: rest.before(), cut: line }
      }
    })
  })
  cut = lines.length > 0 ? { noteId, lines, left, isPasted: false } : null
  return left
}

export function pasteCut(noteId: string, transaction: Transaction, replaced: { from: number; to: number }): void {
  const { mapping } = transaction
  putBack(noteId, transaction, { from: mapping.map(replaced.from, -1), to: mapping.map(replaced.to) })
}

/** Restores the former ids of cut lines that undo or redo has inserted again. */
export function undoCut(noteId: string, undone: Transaction, state: EditorState): Transaction | null {
  if (cut?.noteId !== noteId || !isHistoryTransaction(undone)) return null
  const { tr } = state
  const moved = cut.lines.filter(({ id }) => takeAlong(id, undone, tr))
  const range = getChangedRanges(undone)[0]?.newRange
  if (moved.length > 0) cut.isPasted = undone.getMeta('history$').redo
  else if (range) putBack(noteId, tr, range)
  return tr.docChanged ? tr.setMeta('appendedTransaction', undone) : null
}

/** Undoing a cut restores the first line into the remaining empty one. Returns the id that the line had. */
export function findFormerId(line: Node): string | null {
  const left = cut?.left
  return left && line.attrs.blockId === left.id && isSameText(left.cut.line, line) ? left.cut.id : null
}

/** A line pasted in front of other text gets its former id when Enter separates the two. */
export function takeCutId(line: Node, document: Node): string | null {
  const known = cut?.lines.find((each) => each.line.type.schema === line.type.schema && isSameText(each.line, line))
  if (!cut || !known || findPlace(document, known.id) !== null) return null
  cut.isPasted = true
  return known.id
}

/** The cut lines were restored in their old place: a later paste creates a copy with new ids. */
export function keepCut(ids: readonly unknown[]): void {
  if (cut?.lines.some(({ id }) => ids.includes(id))) cut.isPasted = true
}

/** Undo restores the line as it was when it was moved; this adds what other users have written in it since. */
function takeAlong(id: string, { before, mapping }: Transaction, transaction: Transaction): boolean {
  const start = transaction.steps.length
  const [from, to] = [findPlace(before, id), findPlace(transaction.doc, id)]
  if (from === null || to === null) return false
  const [latest, known] = [before.nodeAt(from), transaction.doc.nodeAt(to)] as [Node, Node]
  if (latest.childCount === 0) return false
  const now = (position: number, side: -1 | 1) => transaction.mapping.map(mapping.map(position, side), side)
  const $rest = transaction.doc.resolve(now(from + 1, 1))
  if ($rest.depth > 0 && $rest.before() === to) return false
  const end = now(from + 1 + latest.content.size, -1)
  if (end > $rest.pos && latest.textContent.includes(transaction.doc.textBetween($rest.pos, end))) {
    transaction.delete($rest.pos, end)
  }
  const place = transaction.mapping.slice(start).map(to)
  if (!latest.content.eq(known.content)) {
    transaction.replaceWith(place + 1, place + 1 + known.content.size, latest.content)
  }
  return true
}

/** Finds the cut lines in a range where text was inserted, and gives them their former ids. */
function putBack(noteId: string, transaction: Transaction, { from, to }: { from: number; to: number }): void {
  const pasted = new Map<number, Node>()
  const places = new Map<string, number>()
  transaction.doc.descendants((node, position) => {
    if (position + node.nodeSize > from && position < to) pasted.set(position, node)
    else if (node.attrs.blockId) places.set(node.attrs.blockId, position)
    return !node.isTextblock
  })
  // If the original block still exists, the pasted one is a copy and gets a new id.
  for (const [position, node] of pasted) {
    if (places.has(node.attrs.blockId)) transaction.setNodeAttribute(position, 'blockId', null)
  }
  if (cut?.noteId !== noteId) return
  const { lines, isPasted } = cut
  const start = transaction.steps.length
  const now = (position: number) => transaction.mapping.slice(start).map(position)
  const found = new Set<CutLine>()
  for (const [position, node] of pasted) {
    const known = lines.find((each) => !found.has(each) && isSameText(each.line, node))
    if (!known) continue
    found.add(known)
    const place = places.get(known.id)
    if (place !== undefined) {
      if (!isPasted) moveLine(transaction, known, now(place), now(position))
    } else if (node.attrs.blockId !== known.id) transaction.setNodeAttribute(now(position), 'blockId', known.id)
  }
  if (found.size > 0) cut.isPasted = true
}

function isSameText(one: Node, other: Node): boolean {
  return other.isTextblock && one.content.size === other.content.size && one.textContent === other.textContent
}

/** Merges both versions of the line. If the same text was changed in both, both texts are kept. */
function moveLine(transaction: Transaction, { id, line, shared }: CutLine, from: number, to: number): void {
  const { doc } = transaction
  const [pasted, present] = [doc.nodeAt(to), doc.nodeAt(from)] as [Node, Node]
  const joined = mergeBlock(shared ? recordOf(shared) : undefined, recordOf(line), recordOf(present))
  if (!joined) return
  const { content } = doc.type.schema.nodeFromJSON(joined)
  const start = transaction.steps.length
  if (!content.eq(pasted.content)) transaction.replaceWith(to + 1, to + 1 + pasted.content.size, content)
  transaction.setNodeAttribute(to, 'blockId', id)
  removeBlock(transaction, transaction.mapping.slice(start).map(from))
}

const recordOf = (node: Node) => node.toJSON() as RichTextNode

/** Also removes parents that contain nothing else. */
function removeBlock(transaction: Transaction, position: number): void {
  const $place = transaction.doc.resolve(position)
  let { depth } = $place
  while (depth > 0 && $place.node(depth).childCount === 1 && !$place.node(depth).type.spec.isolating) depth -= 1
  const from = $place.posAtIndex($place.index(depth), depth)
  const to = $place.posAtIndex($place.index(depth) + 1, depth)
  const mayGo = $place.node(depth).canReplace($place.index(depth), $place.index(depth) + 1)
  if (mayGo) transaction.delete(from, to)
  else transaction.replaceWith(from, to, transaction.doc.type.schema.node('paragraph'))
}

function findPlace(document: Node, id: string): number | null {
  let found: number | null = null
  document.descendants((node, position) => {
    if (node.attrs.blockId === id) found = position
    return found === null && !node.isTextblock
  })
  return found
}
