import { Fragment, type Mark, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { type EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { AddMarkStep, RemoveMarkStep, ReplaceAroundStep, ReplaceStep, StepMap } from '@tiptap/pm/transform'
import { longestIncreasingSubsequence } from '@/lib/longestIncreasingSubsequence'
import { wordChanges } from '@/lib/textChanges'
import { findCaretHome, holdSelection } from './removedBlockCaret'
import { renumberFootnotes } from './renumberFootnotes'
import { splitOrJoinParagraph } from './splitOrJoinParagraph'

/**
 * Applies a remote version of the document as a minimal diff, by blocks and by words within a block. Unchanged text
 * isn't touched, so that caret, scroll position and undo history stay valid. The change itself can't be undone.
 */
export function changeDocument(state: EditorState, next: Node): Transaction {
  const transaction = createDiffTransaction(state, next)
  holdSelection(state.selection, transaction)
  return transaction.setMeta('preventUpdate', true).setMeta('addToHistory', false)
}

/** Changes the document to `next` by a minimal diff that can be undone. */
export function createDiffTransaction(state: EditorState, next: Node): Transaction {
  const transaction = state.tr
  try {
    splitOrJoinParagraph(transaction, state.selection.$head, next)
    renumberFootnotes(transaction, next)
    changeChildren(transaction, transaction.doc, next, 0, transaction.selection.head)
    if (transaction.doc.eq(next)) return followCaret(state, transaction)
  } catch {
    // An intermediate step would violate the schema: replaces the whole document.
  }
  return followCaret(state, state.tr.replaceWith(0, state.doc.content.size, next.content))
}

/** Moves caret and selection into the new copy of their line if the line was replaced or restored. */
function followCaret({ selection }: EditorState, transaction: Transaction): Transaction {
  const { doc, mapping } = transaction
  const home = selection instanceof TextSelection ? null : findCaretHome(selection)
  const back = home && findLine(doc, home.id)
  if (back) {
    const offset = Math.min(home.offset, back.line.content.size)
    return transaction.setSelection(Selection.near(doc.resolve(back.start + offset)))
  }
  if (!(selection instanceof TextSelection)) return transaction
  const ends = [selection.$anchor, selection.$head].map(($end) => followLine($end, transaction))
  if (ends.every((end) => end === null)) return transaction
  const [$anchor, $head] = ends.map((end, index) =>
    doc.resolve(end ?? mapping.map(index ? selection.head : selection.anchor)),
  ) as [ResolvedPos, ResolvedPos]
  return transaction.setSelection(TextSelection.between($anchor, $head))
}

/** The same position within the text of a line that was replaced; null if the line wasn't replaced. */
function followLine($end: ResolvedPos, { doc, mapping }: Transaction): number | null {
  const { parent, parentOffset } = $end
  if (!idOf(parent) || !mapping.mapResult($end.before()).deletedAfter) return null
  const found = findLine(doc, idOf(parent))
  if (!found) return null
  const changes = wordChanges(readText(parent), readText(found.line))
  const ranges = changes.flatMap(({ from, to, insert }) => [from, to - from, insert.length])
  return found.start + new StepMap(ranges).map(parentOffset)
}

function findLine(document: Node, id: string | null): { line: Node; start: number } | null {
  let found: { line: Node; start: number } | null = null
  document.descendants((node, position) => {
    if (!found && node.isTextblock && idOf(node) === id) found = { line: node, start: position + 1 }
    return !found && !node.isTextblock
  })
  return found
}

type Pair = [before: number, after: number]

/** Works from the end to the start, so that positions in the old document stay valid. */
function changeChildren(transaction: Transaction, before: Node, after: Node, start: number, caret: number): void {
  const offsets: number[] = []
  before.forEach((_child, offset) => {
    offsets.push(start + offset)
  })
  const endOf = (index: number) => offsets[index] ?? start + before.content.size
  const pairs = pairBlocks(
    before.children,
    after.children,
    (index) => caret >= endOf(index) && caret < endOf(index + 1),
  )
  const moved = findMovedLine(before, after, caret - start, pairs)
  const kept = moved
    ? pairs.filter(([index, place]) => Math.sign(index - moved.index) === Math.sign(place - moved.place))
    : pairs
  let end: Pair = [before.childCount, after.childCount]
  for (const pair of [...kept.reverse(), [-1, -1] satisfies Pair]) {
    const [last, taken] = pair
    if (end[0] > last + 1 || end[1] > taken + 1) {
      const old = before.copy(Fragment.from(before.children.slice(last + 1, end[0])))
      const next = after.copy(Fragment.from(after.children.slice(taken + 1, end[1])))
      const holdsMoved = moved && last < moved.index && moved.index < end[0]
      if (!holdsMoved || !wrapAnew(transaction, old, next, endOf(last + 1), moved.id)) {
        transaction.step(new ReplaceStep(endOf(last + 1), endOf(end[0]), new Slice(next.content, 0, 0)))
      }
    }
    if (last >= 0) changeBlock(transaction, before.child(last), after.child(taken), endOf(last), caret)
    end = pair
  }
}

function changeBlock(transaction: Transaction, before: Node, after: Node, position: number, caret: number): void {
  if (before.eq(after)) return
  const hasNewMarkup = !before.sameMarkup(after)
  // Code allows less content than a paragraph: the block has the more permissive type while its text changes.
  const isWidened = !before.type.validContent(after.content)
  if (before.isLeaf || after.isLeaf || (isWidened && !after.type.validContent(before.content))) {
    const slice = new Slice(Fragment.from(after), 0, 0)
    transaction.step(new ReplaceStep(position, position + before.nodeSize, slice))
    return
  }
  const changeMarkup = () => transaction.setNodeMarkup(position, after.type, after.attrs, after.marks)
  if (hasNewMarkup && isWidened) changeMarkup()
  if (before.inlineContent) changeText(transaction, before, after, position + 1)
  else changeChildren(transaction, before, after, position + 1, caret)
  if (hasNewMarkup && !isWidened) changeMarkup()
}

// ---- the line with the caret moves into another list, quote or cell ----

interface MovedLine {
  id: string
  /** Index of the block that contains the line, before and after. */
  index: number
  place: number
}

function findMovedLine(before: Node, after: Node, caret: number, pairs: readonly Pair[]): MovedLine | null {
  if (caret < 0 || caret > before.content.size) return null
  const $caret = before.resolve(caret)
  const id = $caret.parent.isTextblock ? idOf($caret.parent) : null
  const found = id && findLine(after, id)
  if (!found) return null
  const [index, place] = [$caret.index(0), after.resolve(found.start).index(0)]
  return pairs.some((pair) => pair[0] === index && pair[1] === place) ? null : { id, index, place }
}

/** Replaces the blocks around the line but not its text, so that typing in it can still be undone. */
function wrapAnew(transaction: Transaction, old: Node, next: Node, start: number, id: string): boolean {
  const [own, other] = [findLine(old, id), findLine(next, id)]
  const from = old.content.findDiffStart(next.content)
  const to = old.content.findDiffEnd(next.content)
  if (!own || !other || from === null || !to || !own.line.type.validContent(other.line.content)) return false
  const { size } = other.line.content
  const grown = size - own.line.content.size
  const isAround =
    from < Math.min(own.start, other.start) && to.a + grown > own.start + size && to.b > other.start + size
  if (!isAround) return false
  changeText(transaction, own.line, other.line, start + own.start)
  const [textStart, end] = [start + own.start, start + to.a + grown]
  const around = next.replace(other.start, other.start + size, Slice.empty).slice(from, to.b - size)
  const place = other.start - from
  const step = new ReplaceAroundStep(start + from, end, textStart, textStart + size, around, place)
  if (transaction.maybeStep(step).failed) {
    const oldEnd = start + old.content.size + grown
    transaction.step(new ReplaceStep(start, oldEnd, new Slice(next.content, 0, 0)))
  }
  return true
}

// ---- matching blocks ----

/** Matches blocks by id, those without one by their neighbours. The block with the caret never moves: others do. */
function pairBlocks(before: readonly Node[], after: readonly Node[], holdsCaret: (index: number) => boolean): Pair[] {
  const shorter = Math.min(before.length, after.length)

  function isSame(one: Node | undefined, other: Node | undefined): boolean {
    return (
      one !== undefined &&
      other !== undefined &&
      (one === other || (idOf(one) ? idOf(one) === idOf(other) : one.eq(other)))
    )
  }

  let start = 0
  while (start < shorter && isSame(before[start], after[start])) start += 1
  let end = 0
  while (end < shorter - start && isSame(before.at(-1 - end), after.at(-1 - end))) end += 1

  const places = new Map(after.slice(start, after.length - end).map((node, index) => [idOf(node), start + index]))
  const known = before.slice(start, before.length - end).flatMap((node, index): Pair[] => {
    const place = idOf(node) === null ? undefined : places.get(idOf(node))
    return place === undefined ? [] : [[start + index, place]]
  })
  const held = known.find(([index]) => holdsCaret(index))
  const fixed = held
    ? known.filter(([index, place]) => index === held[0] || index < held[0] === place < held[1])
    : known
  const pairs: Pair[] = Array.from({ length: start }, (_, index) => [index, index])
  for (const pair of [
    ...longestIncreasingSubsequence(fixed),
    [before.length - end, after.length - end] satisfies Pair,
  ]) {
    pairs.push(...pairNameless(before, after, pairs.at(-1) ?? [-1, -1], pair), pair)
  }
  pairs.pop()
  for (let left = end; left > 0; left -= 1) pairs.push([before.length - left, after.length - left])
  return pairs
}

const idOf = ({ type, attrs }: Node): string | null =>
  attrs.blockId ?? (type.name === 'footnoteDefinition' ? `^${attrs.identifier}` : null)

/** Matches blocks without ids, such as lists and dividers, in order between two matched blocks. */
function pairNameless(before: readonly Node[], after: readonly Node[], [from, at]: Pair, [to, until]: Pair): Pair[] {
  const pairs: Pair[] = []
  const isNameless = (node: Node | undefined) => node !== undefined && !idOf(node)
  let index = from + 1
  for (let place = at + 1; place < until; place += 1) {
    if (!isNameless(after[place])) continue
    while (index < to && !isNameless(before[index])) index += 1
    if (index === to) break
    if (before[index]?.type !== after[place]?.type) continue
    pairs.push([index, place])
    index += 1
  }
  return pairs
}

// ---- inside a block ----

function changeText(transaction: Transaction, before: Node, after: Node, start: number): void {
  const changes = wordChanges(readText(before), readText(after))
  let end = before.content.size
  let shift = after.content.size - end
  for (const { from, to, insert } of changes.reverse()) {
    changeMarks(transaction, before, after, { from: to, to: end, start, shift })
    shift -= insert.length - (to - from)
    const slice = new Slice(after.content.cut(from + shift, from + shift + insert.length), 0, 0)
    transaction.step(new ReplaceStep(start + from, start + to, slice))
    end = from
  }
  changeMarks(transaction, before, after, { from: 0, to: end, start, shift })
}

/** Images, formulas and breaks become one placeholder character each, so that offsets match the document. */
function readText(block: Node): string {
  let text = ''
  block.forEach((child) => {
    text += child.isText ? child.text : '\uFFFC'.repeat(child.nodeSize)
  })
  return text
}

interface Stretch {
  from: number
  to: number
  /** Where the block's text begins in the document. */
  start: number
  /** Offset of the same range in the new text, relative to the old one. */
  shift: number
}

/** Updates marks and inline nodes in a range whose characters are unchanged. */
function changeMarks(transaction: Transaction, before: Node, after: Node, { from, to, start, shift }: Stretch): void {
  const old = before.content.cut(from, to)
  const next = after.content.cut(from + shift, to + shift)
  if (old.eq(next)) return
  for (const [at, node, size] of runs(old, next)) {
    const other = next.cut(at, at + size).firstChild as Node
    const [first, last] = [start + from + at, start + from + at + size]
    if (!node.isText && !node.sameMarkup(other.mark(node.marks))) {
      transaction.step(new ReplaceStep(first, last, new Slice(Fragment.from(other), 0, 0)))
      continue
    }
    const lacks = (marks: readonly Mark[]) => (mark: Mark) => !mark.isInSet(marks)
    for (const mark of node.marks.filter(lacks(other.marks))) transaction.step(new RemoveMarkStep(first, last, mark))
    for (const mark of other.marks.filter(lacks(node.marks))) transaction.step(new AddMarkStep(first, last, mark))
  }
}

/** Splits the range into pieces that lie within one node on both sides; the last one first. */
function runs(old: Fragment, next: Fragment): [at: number, node: Node, size: number][] {
  const cuts = new Set<number>([old.size])
  for (const side of [old, next]) {
    side.forEach((_node, offset) => {
      cuts.add(offset)
    })
  }
  const edges = [...cuts].sort((a, b) => a - b)
  return edges
    .slice(0, -1)
    .map((at, index): [number, Node, number] => {
      const size = (edges[index + 1] as number) - at
      return [at, old.cut(at, at + size).firstChild as Node, size]
    })
    .reverse()
}
