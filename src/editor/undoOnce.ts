import { getChangedRanges } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import type { RichTextNode } from '@/content/formats'
import { joinLeaf } from '@/content/joinBlock'
import { keepCut } from './cutLines'

/*
 * Somebody deletes a paragraph or a table in which somebody else is writing: it comes back, with all that stands in it by
 * now. Undoing would bring back the older one, too. What is there already, by its id, isn't brought back a second time.
 */

interface Place {
  node: Node
  position: number
}

/** Lines that were deleted here before others had all of their words, as others had them. */
export type UnsentLines = Map<string, Node | undefined>

/** For every change of the writer's. `shared` is the text as others have it. */
export function rememberUnsent(unsent: UnsentLines, { docs, mapping }: Transaction, shared: Node): void {
  let known: Map<string, Place> | null = null
  for (const [index, before] of docs.entries()) {
    mapping.maps[index]?.forEach((from, to) => {
      if (to - from < 2) return
      before.nodesBetween(from, to, (node, position) => {
        const id = idOf(node)
        if (!node.isTextblock || !id || !isWithin({ node, position }, from, to)) return
        known ??= readPlaces(shared)
        const line = known.get(id)?.node
        if (line?.eq(node)) unsent.delete(id)
        else unsent.set(id, line)
      })
    })
  }
}

/** Where lines are deleted from the start of one to the end of another, the end of the last one stays. */
const isWithin = ({ node, position }: Place, from: number, to: number) =>
  position >= from && position + node.nodeSize - 1 <= to

/** A block that was brought back while it was there. */
interface Twins {
  undone: Place
  present: Place
  /** As it has to be now. */
  joined: Node
}

/** For every change: answers what takes away again the blocks that undoing or redoing has brought back a second time. */
export function undoOnce(undone: Transaction, state: EditorState, unsent: UnsentLines): Transaction | null {
  const { doc } = undone
  if (!isHistoryTransaction(undone) || doc.content.size !== state.doc.content.size) return null
  const ranges = getChangedRanges(undone).map(({ newRange }) => newRange)
  const isBack = (place: Place) => ranges.some(({ from, to }) => isWithin(place, from, to))
  const twins = findTwins(undone, isBack, unsent)
  if (twins.length === 0) return null
  keepCut(twins.map(({ joined }) => idOf(joined)))
  const [old, latest] = (['undone', 'present'] as const).map(
    (side) => new Set(twins.map((each) => each[side].position)),
  )
  const again = findWhole(doc, ({ position }) => old?.has(position))
  const there = findWhole(doc, ({ position }) => latest?.has(position))
  const back = findWhole(doc, isBack)
  // What else was deleted goes around what had come back.
  const isAround = back.length > again.length || back.some(({ position }, index) => position !== again[index]?.position)
  return isAround && areNeighbours([...back, ...there])
    ? keepOne(state, twins, ['undone', 'present'], there)
    : keepOne(state, twins, ['present', 'undone'], again)
}

function findTwins(
  { before, doc, mapping }: Transaction,
  isBack: (place: Place) => boolean,
  unsent: UnsentLines,
): Twins[] {
  const known = readPlaces(before)
  const twins: Twins[] = []
  for (const undone of readBlocks(doc)) {
    const id = idOf(undone.node)
    const was = id && known.get(id)
    if (!was || !isBack(undone)) continue
    const position = mapping.map(was.position, 1)
    const node = doc.nodeAt(position)
    const joined = node && position !== undone.position && idOf(node) === id && join(undone.node, node, unsent)
    if (joined) twins.push({ undone, present: { node, position }, joined })
  }
  return twins
}

/** null: both have written the same of it, so both texts stay. */
function join(undone: Node, present: Node, unsent: UnsentLines): Node | null {
  const id = idOf(undone)
  if (!present.isTextblock || !id || !unsent.has(id)) return present
  const [base, own, other] = [unsent.get(id), undone, present].map((node) => node?.toJSON() as RichTextNode)
  const joined = joinLeaf(base, own as RichTextNode, other as RichTextNode)
  return joined && present.type.schema.nodeFromJSON(joined)
}

type Side = 'undone' | 'present'

function keepOne(
  { tr, doc, selection }: EditorState,
  twins: readonly Twins[],
  [kept, dropped]: [Side, Side],
  surplus: readonly Place[],
): Transaction {
  const now = (position: number, side = 1) => tr.mapping.map(position, side)
  let caret: { position: number; offset: number } | null = null
  for (const { joined, ...sides } of twins) {
    const { position } = sides[kept]
    const node = doc.nodeAt(position) as Node
    if (!node.hasMarkup(joined.type, joined.attrs)) tr.setNodeMarkup(now(position), joined.type, joined.attrs)
    if (!joined.isTextblock) continue
    const start = now(position) + 1
    if (!node.content.eq(joined.content)) tr.replaceWith(start, start + node.content.size, joined.content)
    const offset = selection.head - sides[dropped].position - 1
    if (offset >= 0 && offset <= sides[dropped].node.content.size) caret = { position, offset }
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

/** The largest blocks in which every line is one of those asked for. */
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
