/*
 * Recognizes splits and joins by comparing two documents as flat lists of textblocks, matched by
 * their `blockId`. findCaretAfterSplitOrJoin examines a transaction that already holds the change
 * and looks for the place where the text around the caret went. splitOrJoinParagraph works the
 * other way round: it gets the coming document and repeats its split or join as a step in a
 * transaction. Where ids and texts don't fit the pattern, the first returns null and the second
 * adds no step.
 */
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { canSplit } from '@tiptap/pm/transform'

/* When a remote change splits or joins the caret's paragraph, the caret stays in its text, and typing can be undone. */

interface Line {
  id: unknown
  text: string
  /**
   * Position of the first character, so `start` plus an offset in `text` is a document position.
   */
  start: number
}

/** The caret after a remote change that split or joined its paragraph; null for other changes. */
export function findCaretAfterSplitOrJoin({ $head, empty }: Selection, transaction: Transaction): Selection | null {
  const id: unknown = $head.parent.attrs.blockId
  const [prefix, suffix] = [textOf($head.parent, 0, $head.parentOffset), textOf($head.parent, $head.parentOffset)]
  const { parent, parentOffset } = transaction.selection.$head
  // There is nothing to find for a range, for a block without an id, or if the caret still stands
  // in its block behind the same text.
  if (!empty || !id || (parent.attrs.blockId === id && textOf(parent, 0, parentOffset) === prefix)) return null
  const [before, after] = [transaction.before, transaction.doc].map(readLines) as [Line[], Line[]]
  const lineIndex = before.findIndex((line) => line.id === id)
  const indexById = new Map(after.map((line, index) => [line.id, index]))
  const findNewIndex = (line: Line | undefined) => (line ? indexById.get(line.id) : undefined)
  // A surviving id points to a split, a missing one to a join with a line above. Index -1 gives
  // undefined, which stands for "no such line".
  const sameLine = after[findNewIndex(before[lineIndex]) ?? -1]
  const found = sameLine ? findSplitPosition(sameLine) : findJoinedPosition()
  return found === null ? null : Selection.near(transaction.doc.resolve(found))

  // Searches the nearest line above that still exists. With "Hello " above and the caret after
  // "wor" in "world", the joined line is "Hello world": the text is found at 6, and the caret goes
  // to 6 + 3.
  function findJoinedPosition(): number | null {
    const lineAbove =
      after[findNewIndex(before.slice(0, lineIndex).findLast((line) => findNewIndex(line) !== undefined)) ?? -1]
    // An empty paragraph leaves no text to search for. The last occurrence counts, because joined
    // text stands behind the text of the line above.
    const from = prefix || suffix ? lineAbove?.text.lastIndexOf(prefix + suffix) : undefined
    return !lineAbove || from === undefined || from === -1 ? null : lineAbove.start + from + prefix.length
  }

  function findSplitPosition(sameLine: Line): number | null {
    const previousIds = new Set(before.map((line) => line.id))
    // Lines directly below count as added up to the first one that existed before the change.
    const followingLines = after.slice((indexById.get(id) as number) + 1)
    const end = followingLines.findIndex((line) => previousIds.has(line.id))
    const addedLines = end === -1 ? followingLines : followingLines.slice(0, end)
    if (sameLine.text.startsWith(prefix)) {
      // The text before the caret is still in its line, so its offset holds. The rest checks that
      // the line was really joined with the next one or split behind the caret, not just edited.
      const next = before[lineIndex + 1]
      const wasJoinedWithNext = next && findNewIndex(next) === undefined && sameLine.text.endsWith(next.text)
      return wasJoinedWithNext || addedLines.some(({ text }) => text && suffix.endsWith(text))
        ? sameLine.start + prefix.length
        : null
    }
    // Here the caret's text moved to a new line. If "one two" is split before "two" with the caret
    // after "one t", the suffix is "wo", the offset 3 - 2 = 1, and the caret lands after the "t".
    for (const { text, start } of addedLines) {
      const offset = text.length - suffix.length
      if (offset > 0 && text.endsWith(suffix) && prefix.endsWith(text.slice(0, offset))) return start + offset
    }
    return null
  }
}

/** Splits or joins the paragraph like the remote change. Replacing its text would break the undo history. */
export function splitOrJoinParagraph(
  transaction: Transaction,
  { parent, depth, pos, parentOffset }: ResolvedPos,
  next: Node,
): void {
  const id: unknown = parent.attrs.blockId
  const text = textOf(parent, 0)
  const start = pos - parentOffset
  if (!id || !text) return
  const after = readLines(next)
  const lineIndex = after.findIndex((line) => line.id === id)
  const sameLine = after[lineIndex]
  // The whole text is still in its own line, so it was neither split nor joined to another.
  if (sameLine?.text.includes(text)) return
  const before = readLines(transaction.doc)
  if (!sameLine) {
    const linesById = new Map(after.map((line) => [line.id, line]))
    const above = before
      .slice(
        0,
        before.findIndex((line) => line.id === id),
      )
      .findLast((line) => linesById.has(line.id))
    const joined = linesById.get(above?.id)?.text
    // The length test keeps a line above that merely contains the same words from passing as a
    // join.
    if (!above || !joined?.includes(text) || joined.length < above.text.length + text.length) return
    // Removes the boundary between the two texts but none of their characters. Lines in between go
    // too; their ids don't exist in `next` either.
    transaction.delete(above.start + above.text.length, start)
    return
  }
  // If "one two" has become "one ", the rest is "two", which a new line directly below must
  // contain.
  const rest = text.slice(sameLine.text.length)
  const below = after[lineIndex + 1]
  if (!below?.text.includes(rest) || !text.startsWith(sameLine.text) || before.some((line) => line.id === below.id))
    return
  const [$line, $below] = [next.resolve(sameLine.start), next.resolve(below.start)]
  const shared = $line.sharedDepth(below.start)
  // The blocks to open again behind the split, from the outside in: just a paragraph between plain
  // paragraphs, a list item and its paragraph between list items. Being nodes of `next`, they also
  // pass on their attributes, including `blockId`.
  const types = Array.from({ length: $below.depth - shared }, (_, index) => $below.node(shared + 1 + index))
  const end = start + sameLine.text.length
  // A split keeps the depth, so both halves must lie as deep in `next` as the paragraph does now.
  if ($line.depth !== depth || $below.depth !== depth || !canSplit(transaction.doc, end, types.length, types)) return
  transaction.split(end, types.length, types)
}

/**
 * A leaf node takes one position and here one character, which keeps text offsets and positions
 * equal.
 */
const textOf = (block: Node, from: number, to = block.content.size) => block.textBetween(from, to, null, '\uFFFC')

function readLines(document: Node): Line[] {
  const lines: Line[] = []
  // Returning false at a textblock skips its inline content, which can't hold another line.
  document.descendants((node, position) => {
    if (node.isTextblock) lines.push({ id: node.attrs.blockId, text: textOf(node, 0), start: position + 1 })
    return !node.isTextblock
  })
  return lines
}
