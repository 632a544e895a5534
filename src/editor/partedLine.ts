/*
 * Compares the text on both sides of the caret with the textblocks before and after a transaction,
 * paired by blockId. If the caret's line still exists, its text is sought there and in the new
 * lines behind it, otherwise in the closest surviving line above. The result is a selection in the
 * new document, or null if the mapped caret already fits or no match is found.
 */
import type { Node } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'

/*
 * Somebody else makes the paragraph that one writes in a part of the one above, or divides it. The caret stays between the
 * words where it stood.
 */

interface Line {
  id: unknown
  text: string
  /** Where its text begins in the document. */
  start: number
}

/** The caret's place after a change of others, if they have done that. */
export function findPartedLine({ $head, empty }: Selection, transaction: Transaction): Selection | null {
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
    // The last match counts, as joined text lands at the end: "cd" with the caret after "c",
    // joined to "ab", gives 2 + 1 in "abcd". An empty line has nothing to search for.
    const from = left || right ? host?.text.lastIndexOf(left + right) : undefined
    return !host || from === undefined || from === -1 ? null : host.start + from + left.length
  }

  function findDivided(own: Line): number | null {
    const known = new Set(before.map((line) => line.id))
    const behind = after.slice((places.get(id) as number) + 1)
    const end = behind.findIndex((line) => known.has(line.id))
    // Only new lines directly behind the own one can be its parts, so the first known id ends the
    // search.
    const added = end === -1 ? behind : behind.slice(0, end)
    if (own.text.startsWith(left)) {
      const next = before[at + 1]
      const hasGrown = next && place(next) === undefined && own.text.endsWith(next.text)
      return hasGrown || added.some(({ text }) => text && right.endsWith(text)) ? own.start + left.length : null
    }
    for (const { text, start } of added) {
      // The caret's text was split before it: "abc|d" divided into "ab" and "cd" gives offset 2 -
      // 1 = 1, and "c" must also end the left side.
      const offset = text.length - right.length
      if (offset > 0 && text.endsWith(right) && left.endsWith(text.slice(0, offset))) return start + offset
    }
    return null
  }
}

/**
 * Each leaf, such as an image, counts as one character, which keeps text offsets equal to document
 * positions.
 */
const textOf = (block: Node, from: number, to = block.content.size) => block.textBetween(from, to, null, '\uFFFC')

function readLines(document: Node): Line[] {
  const lines: Line[] = []
  document.descendants((node, position) => {
    if (node.isTextblock) lines.push({ id: node.attrs.blockId, text: textOf(node, 0), start: position + 1 })
    return !node.isTextblock
  })
  return lines
}
