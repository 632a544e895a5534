import { getChangedRanges } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import type { RichTextNode } from '@/content/formats'
import { mergeBlock } from '@/content/mergeBlock'
import { findFormerId, keepCut } from './cutLines'

/*
 * If a user deletes a block that another user is editing, merging restores it with the other user's changes. Undoing
 * the deletion would then insert the old block a second time. This removes such duplicates, which have the same block
 * id.
 */

interface Place {
  node: Node
  position: number
}

/** Information about earlier changes that is needed to find duplicates. */
export interface UndoMemory {
  /** Lines deleted with unsent changes, by id: their last version known to others. */
  unsent: Map<unknown, Node | undefined>
  /** Ids of lines inserted or restored by remote changes. */
  arrived: Set<unknown>
}

/** Call after every remote change. */
export function rememberArrived({ arrived }: UndoMemory, { doc, mapping }: Transaction): void {
  for (const [index, map] of mapping.maps.entries()) {
    const rest = mapping.slice(index + 1)
    map.forEach((_from, _to, start, end) => {
      for (const { node } of linesWithin(doc, rest.map(start, -1), rest.map(end))) arrived.add(idOf(node))
    })
  }
}

/** Call after every local change. `shared`: the last document shared with others. */
export function rememberDeleted({ unsent, arrived }: UndoMemory, transaction: Transaction, shared: Node): void {
  let known: Map<string, Place> | null = null
  for (const [index, before] of transaction.docs.entries()) {
    transaction.mapping.maps[index]?.forEach((from, to) => {
      for (const { node } of linesWithin(before, from, to)) {
        const id = idOf(node) as string
        known ??= readPlaces(shared)
        const line = known.get(id)?.node
        if (line?.eq(node)) unsent.delete(id)
        else unsent.set(id, line)
        if (!isHistoryTransaction(transaction)) arrived.delete(id)
      }
    })
  }
}

export function linesWithin(document: Node, from: number, to: number): Place[] {
  const lines: Place[] = []
  if (to - from < 2) return lines
  document.nodesBetween(from, to, (node, position) => {
    if (node.isTextblock && idOf(node) && isWithin({ node, position }, from, to)) lines.push({ node, position })
    return !node.isTextblock
  })
  return lines
}

/** The range may end before the closing token of the last line: deleting several lines keeps it. */
const isWithin = ({ node, position }: Place, from: number, to: number) =>
  position >= from && position + node.nodeSize - 1 <= to

/** A block that was restored by undo although it still existed. */
interface Twins {
  undone: Place
  /** The existing block; null if the undo has removed it. */
  present: Place | null
  /** Both versions merged. */
  joined: Node
}

/** Call after every change. Returns a transaction that removes blocks duplicated by undo or redo; null if none. */
export function removeUndoDuplicates(undone: Transaction, state: EditorState, memory: UndoMemory): Transaction | null {
  const { doc } = undone
  if (!isHistoryTransaction(undone) || doc.content.size !== state.doc.content.size) return null
  const ranges = getChangedRanges(undone).map(({ newRange }) => newRange)
  const isBack = (place: Place) =>
    ranges.some(({ from, to }) => isWithin(place, from, to)) || findFormerId(place.node) !== null
  const counterparts = findTwins(undone, isBack, memory)
  if (counterparts.length === 0) return null
  keepCut(counterparts.map(({ joined }) => idOf(joined)))
  const both = counterparts.filter(({ present }) => present)
  const again = findWhole(doc, ({ position }) => both.some((each) => each.undone.position === position))
  const there = findWhole(doc, ({ position }) => both.some((each) => each.present?.position === position))
  const back = findWhole(doc, isBack)
  // Other restored blocks are placed around the existing ones.
  const isAround = back.length > again.length || back.some(({ position }, index) => position !== again[index]?.position)
  return isAround && areNeighbours([...back, ...there])
    ? keepOne(state, counterparts, 'undone', there)
    : keepOne(state, counterparts, 'present', again)
}

function findTwins(
  { before, doc, mapping }: Transaction,
  isBack: (place: Place) => boolean,
  { unsent, arrived }: UndoMemory,
): Twins[] {
  const known = readPlaces(before)
  return readBlocks(doc).flatMap((undone): Twins | [] => {
    const id = findFormerId(undone.node) ?? idOf(undone.node)
    const was = id && known.get(id)
    if (!was || !isBack(undone)) return []
    const { pos: position, deletedAfter } = mapping.mapResult(was.position, 1)
    const node = doc.nodeAt(position)
    const present =
      !deletedAfter && position !== undone.position && node && idOf(node) === id ? { node, position } : null
    const isDeleted = deletedAfter && was.node.isTextblock && was.node.childCount > 0
    if (!present && !(isDeleted && arrived.has(id))) return []
    const joined = join(undone.node, present?.node ?? was.node, unsent)
    return joined ? { undone, present, joined } : []
  })
}

/** Merges both versions; null on a conflict: then both blocks are kept. */
function join(undone: Node, present: Node, unsent: UndoMemory['unsent']): Node | null {
  const id = idOf(present)
  if (!present.isTextblock || !unsent.has(id)) return present
  const own = undone.type.create({ ...undone.attrs, blockId: id }, undone.content)
  const [base, mine, theirs] = [unsent.get(id), own, present].map((node) => node?.toJSON() as RichTextNode)
  const joined = mergeBlock(base, mine as RichTextNode, theirs as RichTextNode)
  return joined && present.type.schema.nodeFromJSON(joined)
}

function keepOne(
  { tr, doc, selection }: EditorState,
  counterparts: readonly Twins[],
  kept: 'undone' | 'present',
  surplus: readonly Place[],
): Transaction {
  const now = (position: number, side = 1) => tr.mapping.map(position, side)
  let caret: { position: number; offset: number } | null = null
  for (const { joined, undone, present } of counterparts) {
    const [{ position }, dropped] = present && kept === 'present' ? [present, undone] : [undone, present]
    const node = doc.nodeAt(position) as Node
    if (!node.hasMarkup(joined.type, joined.attrs)) tr.setNodeMarkup(now(position), joined.type, joined.attrs)
    if (!joined.isTextblock) continue
    const start = now(position) + 1
    if (!node.content.eq(joined.content)) tr.replaceWith(start, start + node.content.size, joined.content)
    const offset = dropped ? selection.head - dropped.position - 1 : -1
    if (offset >= 0 && offset <= (dropped?.node.content.size ?? 0)) caret = { position, offset }
  }
  for (const { node, position } of surplus) tr.delete(now(position), now(position + node.nodeSize, -1))
  if (caret) {
    const start = now(caret.position)
    const offset = Math.min(caret.offset, tr.doc.nodeAt(start)?.content.size ?? 0)
    tr.setSelection(Selection.near(tr.doc.resolve(start + 1 + offset)))
  }
  return tr.setMeta('addToHistory', false)
}

// ---- blocks of a document ----

const idOf = (node: Node): string | null => node.attrs.blockId ?? null

function readBlocks(document: Node): Place[] {
  const places: Place[] = []
  document.descendants((node, position) => {
    places.push({ node, position })
    return !node.isTextblock
  })
  return places
}

const readPlaces = (document: Node) =>
  new Map(readBlocks(document).flatMap((place) => (idOf(place.node) ? [[idOf(place.node) as string, place]] : [])))

/** The largest blocks in which all lines match. */
function findWhole(document: Node, isWanted: (place: Place) => boolean | undefined): Place[] {
  function visit(parent: Node, start: number): Place[] {
    const places: Place[] = []
    parent.forEach((node, offset) => {
      const place = { node, position: start + offset }
      if (node.isTextblock || node.isLeaf) {
        if (isWanted(place)) places.push(place)
        return
      }
      const inside = visit(node, place.position + 1)
      const isWhole =
        inside.length === node.childCount && inside.every((each, index) => each.node === node.child(index))
      places.push(...(isWhole ? [place] : inside))
    })
    return places
  }
  return visit(document, 0)
}

function areNeighbours(places: readonly Place[]): boolean {
  const sorted = [...places].sort((a, b) => a.position - b.position)
  return sorted.every((place, index) => {
    const next = sorted[index + 1]
    return !next || next.position === place.position + place.node.nodeSize
  })
}
