import { Fragment, type Mark, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { type EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { AddMarkStep, RemoveMarkStep, ReplaceAroundStep, ReplaceStep, StepMap } from '@tiptap/pm/transform'
import { longestIncreasingSubsequence } from '@/lib/longestIncreasingSubsequence'
import { wordChanges } from '@/lib/textChanges'
import { getBlockOffset, preserveSelection } from './removedBlockCaret'
import { renumberFootnotes } from './renumberFootnotes'
import { splitOrJoinParagraph } from './splitOrJoinParagraph'

/**
 * Applies a remote version of the document as a minimal diff, by blocks and by words within a block. Unchanged text
 * isn't touched, so that caret, scroll position and undo history stay valid. The change itself can't be undone.
 */
export function applyRemoteDocument(state: EditorState, next: Node): Transaction {
  const transaction = createDiffTransaction(state, next)
  preserveSelection(state.selection, transaction)
  return transaction.setMeta('preventUpdate', true).setMeta('addToHistory', false)
}

/** Changes the document to `next` by a minimal diff that can be undone. */
export function createDiffTransaction(state: EditorState, next: Node): Transaction {
  const transaction = state.tr
  try {
    splitOrJoinParagraph(transaction, state.selection.$head, next)
    renumberFootnotes(transaction, next)
    changeChildren(transaction, transaction.doc, next, 0, transaction.selection.head)
    if (transaction.doc.eq(next)) return restoreSelection(state, transaction)
  } catch {
    // An intermediate step would violate the schema: replaces the whole document.
  }
  return restoreSelection(state, state.tr.replaceWith(0, state.doc.content.size, next.content))
}

/** Moves caret and selection into the new copy of their line if the line was replaced or restored. */
function restoreSelection({ selection }: EditorState, transaction: Transaction): Transaction {
  const { doc, mapping } = transaction
  const removedCaret = selection instanceof TextSelection ? null : getBlockOffset(selection)
  const restoredLine = removedCaret && findLine(doc, removedCaret.id)
  if (restoredLine) {
    const offset = Math.min(removedCaret.offset, restoredLine.line.content.size)
    return transaction.setSelection(Selection.near(doc.resolve(restoredLine.start + offset)))
  }
  if (!(selection instanceof TextSelection)) return transaction
  const ends = [selection.$anchor, selection.$head].map(($end) => mapWithinLine($end, transaction))
  if (ends.every((end) => end === null)) return transaction
  const [$anchor, $head] = ends.map((end, index) =>
    doc.resolve(end ?? mapping.map(index ? selection.head : selection.anchor)),
  ) as [ResolvedPos, ResolvedPos]
  return transaction.setSelection(TextSelection.between($anchor, $head))
}

/** The same position within the text of a line that was replaced; null if the line wasn't replaced. */
function mapWithinLine($end: ResolvedPos, { doc, mapping }: Transaction): number | null {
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
  const keptPairs = moved
    ? pairs.filter(([index, newIndex]) => Math.sign(index - moved.oldIndex) === Math.sign(newIndex - moved.newIndex))
    : pairs
  let end: Pair = [before.childCount, after.childCount]
  for (const pair of [...keptPairs.reverse(), [-1, -1] satisfies Pair]) {
    const [oldIndex, newIndex] = pair
    if (end[0] > oldIndex + 1 || end[1] > newIndex + 1) {
      const old = before.copy(Fragment.from(before.children.slice(oldIndex + 1, end[0])))
      const next = after.copy(Fragment.from(after.children.slice(newIndex + 1, end[1])))
      const containsMovedLine = moved && oldIndex < moved.oldIndex && moved.oldIndex < end[0]
      if (!containsMovedLine || !rewrapLine(transaction, old, next, endOf(oldIndex + 1), moved.id)) {
        transaction.step(new ReplaceStep(endOf(oldIndex + 1), endOf(end[0]), new Slice(next.content, 0, 0)))
      }
    }
    if (oldIndex >= 0) changeBlock(transaction, before.child(oldIndex), after.child(newIndex), endOf(oldIndex), caret)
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

/** The line with the caret, if it moves into another list, quote or cell. */
interface MovedLine {
  id: string
  /** Index of the block that contains the line, before and after. */
  oldIndex: number
  newIndex: number
}

function findMovedLine(before: Node, after: Node, caret: number, pairs: readonly Pair[]): MovedLine | null {
  if (caret < 0 || caret > before.content.size) return null
  const $caret = before.resolve(caret)
  const id = $caret.parent.isTextblock ? idOf($caret.parent) : null
  const found = id && findLine(after, id)
  if (!found) return null
  const [oldIndex, newIndex] = [$caret.index(0), after.resolve(found.start).index(0)]
  return pairs.some((pair) => pair[0] === oldIndex && pair[1] === newIndex) ? null : { id, oldIndex, newIndex }
}

/** Replaces the blocks around the line but not its text, so that typing in it can still be undone. */
function rewrapLine(transaction: Transaction, old: Node, next: Node, start: number, id: string): boolean {
  const [oldLine, newLine] = [findLine(old, id), findLine(next, id)]
  const from = old.content.findDiffStart(next.content)
  const to = old.content.findDiffEnd(next.content)
  if (!oldLine || !newLine || from === null || !to || !oldLine.line.type.validContent(newLine.line.content))
    return false
  const { size } = newLine.line.content
  const growth = size - oldLine.line.content.size
  const isAround =
    from < Math.min(oldLine.start, newLine.start) && to.a + growth > oldLine.start + size && to.b > newLine.start + size
  if (!isAround) return false
  changeText(transaction, oldLine.line, newLine.line, start + oldLine.start)
  const [textStart, end] = [start + oldLine.start, start + to.a + growth]
  const wrapper = next.replace(newLine.start, newLine.start + size, Slice.empty).slice(from, to.b - size)
  const insertOffset = newLine.start - from
  const step = new ReplaceAroundStep(start + from, end, textStart, textStart + size, wrapper, insertOffset)
  if (transaction.maybeStep(step).failed) {
    const oldEnd = start + old.content.size + growth
    transaction.step(new ReplaceStep(start, oldEnd, new Slice(next.content, 0, 0)))
  }
  return true
}

// ---- matching blocks ----

/** Matches blocks by id, those without one by their neighbours. The block with the caret never moves: others do. */
function pairBlocks(before: readonly Node[], after: readonly Node[], hasCaret: (index: number) => boolean): Pair[] {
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

  const byId = new Map(after.slice(start, after.length - end).map((node, index) => [idOf(node), start + index]))
  const idPairs = before.slice(start, before.length - end).flatMap((node, index): Pair[] => {
    const newIndex = idOf(node) === null ? undefined : byId.get(idOf(node))
    return newIndex === undefined ? [] : [[start + index, newIndex]]
  })
  const caretPair = idPairs.find(([index]) => hasCaret(index))
  const movablePairs = caretPair
    ? idPairs.filter(([index, newIndex]) => index === caretPair[0] || index < caretPair[0] === newIndex < caretPair[1])
    : idPairs
  const pairs: Pair[] = Array.from({ length: start }, (_, index) => [index, index])
  for (const pair of [
    ...longestIncreasingSubsequence(movablePairs),
    [before.length - end, after.length - end] satisfies Pair,
  ]) {
    pairs.push(...pairBlocksWithoutId(before, after, pairs.at(-1) ?? [-1, -1], pair), pair)
  }
  pairs.pop()
  for (let rest = end; rest > 0; rest -= 1) pairs.push([before.length - rest, after.length - rest])
  return pairs
}

const idOf = ({ type, attrs }: Node): string | null =>
  attrs.blockId ?? (type.name === 'footnoteDefinition' ? `^${attrs.identifier}` : null)

/** Matches blocks without ids, such as lists and dividers, in order between two matched blocks. */
function pairBlocksWithoutId(
  before: readonly Node[],
  after: readonly Node[],
  [oldFrom, newFrom]: Pair,
  [oldTo, newTo]: Pair,
): Pair[] {
  const pairs: Pair[] = []
  const hasNoId = (node: Node | undefined) => node !== undefined && !idOf(node)
  let index = oldFrom + 1
  for (let newIndex = newFrom + 1; newIndex < newTo; newIndex += 1) {
    if (!hasNoId(after[newIndex])) continue
    while (index < oldTo && !hasNoId(before[index])) index += 1
    if (index === oldTo) break
    if (before[index]?.type !== after[newIndex]?.type) continue
    pairs.push([index, newIndex])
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

interface TextRange {
  from: number
  to: number
  /** Where the block's text begins in the document. */
  start: number
  /** Offset of the same range in the new text, relative to the old one. */
  shift: number
}

/** Updates marks and inline nodes in a range whose characters are unchanged. */
function changeMarks(transaction: Transaction, before: Node, after: Node, { from, to, start, shift }: TextRange): void {
  const old = before.content.cut(from, to)
  const next = after.content.cut(from + shift, to + shift)
  if (old.eq(next)) return
  for (const [offset, node, size] of splitIntoRuns(old, next)) {
    const other = next.cut(offset, offset + size).firstChild as Node
    const [first, last] = [start + from + offset, start + from + offset + size]
    if (!node.isText && !node.sameMarkup(other.mark(node.marks))) {
      transaction.step(new ReplaceStep(first, last, new Slice(Fragment.from(other), 0, 0)))
      continue
    }
    const notIn = (marks: readonly Mark[]) => (mark: Mark) => !mark.isInSet(marks)
    for (const mark of node.marks.filter(notIn(other.marks))) transaction.step(new RemoveMarkStep(first, last, mark))
    for (const mark of other.marks.filter(notIn(node.marks))) transaction.step(new AddMarkStep(first, last, mark))
  }
}

/** Splits the range into pieces that lie within one node on both sides; the last one first. */
function splitIntoRuns(old: Fragment, next: Fragment): [at: number, node: Node, size: number][] {
  const cuts = new Set<number>([old.size])
  for (const side of [old, next]) {
    side.forEach((_node, offset) => {
      cuts.add(offset)
    })
  }
  const edges = [...cuts].sort((a, b) => a - b)
  return edges
    .slice(0, -1)
    .map((offset, index): [number, Node, number] => {
      const size = (edges[index + 1] as number) - offset
      return [offset, old.cut(offset, offset + size).firstChild as Node, size]
    })
    .reverse()
}
