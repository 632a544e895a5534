import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { canSplit } from '@tiptap/pm/transform'

/*
 * Handles remote changes that split the paragraph with the caret or join it with the one above. The caret keeps its
 * position in the text, and typing there can still be undone.
 */

interface Line {
  id: unknown
  text: string
  start: number
}

/** The caret after a remote change that split or joined its paragraph; null for other changes. */
export function findCaretAfterSplitOrJoin({ $head, empty }: Selection, transaction: Transaction): Selection | null {
  const id: unknown = $head.parent.attrs.blockId
  const [left, right] = [textOf($head.parent, 0, $head.parentOffset), textOf($head.parent, $head.parentOffset)]
  const { parent, parentOffset } = transaction.selection.$head
  if (!empty || !id || (parent.attrs.blockId === id && textOf(parent, 0, parentOffset) === left)) return null
  const [before, after] = [transaction.before, transaction.doc].map(readLines) as [Line[], Line[]]
  const at = before.findIndex((line) => line.id === id)
  const places = new Map(after.map((line, index) => [line.id, index]))
  const place = (line: Line | undefined) => (line ? places.get(line.id) : undefined)
  const own = after[place(before[at]) ?? -1]
  const found = own ? findDivided(own) : findJoined()
  return found === null ? null : Selection.near(transaction.doc.resolve(found))

  function findJoined(): number | null {
    const host = after[place(before.slice(0, at).findLast((line) => place(line) !== undefined)) ?? -1]
    const from = left || right ? host?.text.lastIndexOf(left + right) : undefined
    return !host || from === undefined || from === -1 ? null : host.start + from + left.length
  }

  function findDivided(own: Line): number | null {
    const known = new Set(before.map((line) => line.id))
    const behind = after.slice((places.get(id) as number) + 1)
    const end = behind.findIndex((line) => known.has(line.id))
    const added = end === -1 ? behind : behind.slice(0, end)
    if (own.text.startsWith(left)) {
      const next = before[at + 1]
      const hasGrown = next && place(next) === undefined && own.text.endsWith(next.text)
      return hasGrown || added.some(({ text }) => text && right.endsWith(text)) ? own.start + left.length : null
    }
    for (const { text, start } of added) {
      const offset = text.length - right.length
      if (offset > 0 && text.endsWith(right) && left.endsWith(text.slice(0, offset))) return start + offset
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
  const at = after.findIndex((line) => line.id === id)
  const own = after[at]
  if (own?.text.includes(text)) return
  const before = readLines(transaction.doc)
  if (!own) {
    const places = new Map(after.map((line) => [line.id, line]))
    const above = before
      .slice(
        0,
        before.findIndex((line) => line.id === id),
      )
      .findLast((line) => places.has(line.id))
    const joined = places.get(above?.id)?.text
    if (!above || !joined?.includes(text) || joined.length < above.text.length + text.length) return
    transaction.delete(above.start + above.text.length, start)
    return
  }
  const rest = text.slice(own.text.length)
  const below = after[at + 1]
  if (!below?.text.includes(rest) || !text.startsWith(own.text) || before.some((line) => line.id === below.id)) return
  const [$own, $below] = [next.resolve(own.start), next.resolve(below.start)]
  const shared = $own.sharedDepth(below.start)
  const around = Array.from({ length: $below.depth - shared }, (_, index) => $below.node(shared + 1 + index))
  const end = start + own.text.length
  if ($own.depth !== depth || $below.depth !== depth || !canSplit(transaction.doc, end, around.length, around)) return
  transaction.split(end, around.length, around)
}

const textOf = (block: Node, from: number, to = block.content.size) => block.textBetween(from, to, null, '\uFFFC')

function readLines(document: Node): Line[] {
  const lines: Line[] = []
  document.descendants((node, position) => {
    if (node.isTextblock) lines.push({ id: node.attrs.blockId, text: textOf(node, 0), start: position + 1 })
    return !node.isTextblock
  })
  return lines
}
