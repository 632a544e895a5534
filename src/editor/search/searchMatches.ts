import type { Node } from '@tiptap/pm/model'

/* Finding a text in a document. A match lies inside one text node: half of a bold word isn't part of it. */

export interface SearchMatch {
  from: number
  to: number
}

export interface SearchOptions {
  /** Empty: nothing is searched. */
  query: string
  caseSensitive: boolean
  wholeWord: boolean
  useRegex: boolean
}

export const escapeForExpression = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** null without a query, and for a pattern that is none. */
export function buildSearchExpression({ query, caseSensitive, wholeWord, useRegex }: SearchOptions): RegExp | null {
  if (!query) return null
  const pattern = useRegex ? query : escapeForExpression(query)
  try {
    return new RegExp(wholeWord ? `\\b(?:${pattern})\\b` : pattern, caseSensitive ? 'g' : 'gi')
  } catch {
    return null // the search bar says so
  }
}

export function findSearchMatches(
  document: Node,
  expression: RegExp,
  range: SearchMatch = { from: 0, to: document.content.size },
): SearchMatch[] {
  const matches: SearchMatch[] = []
  document.nodesBetween(range.from, range.to, (node, position) => {
    if (!node.text) return
    expression.lastIndex = 0
    for (let found = expression.exec(node.text); found; found = expression.exec(node.text)) {
      const [{ length }] = found
      if (length === 0) expression.lastIndex += 1
      else matches.push({ from: position + found.index, to: position + found.index + length })
    }
  })
  return matches
}

/** The text blocks in which two versions of a document differ, in the positions of each; null when they don't. */
export function changedBlocks(before: Node, after: Node): { old: SearchMatch; now: SearchMatch } | null {
  const start = before.content.findDiffStart(after.content)
  const end = before.content.findDiffEnd(after.content)
  if (start === null || !end) return null
  // In "aa" made of "a", both ends claim the same letter.
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  const from = edgeOfBlock(after, start, 'start')
  const to = edgeOfBlock(after, end.b + overlap, 'end')
  return { old: { from, to: to + end.a - end.b }, now: { from, to } }
}

function edgeOfBlock(document: Node, position: number, edge: 'start' | 'end'): number {
  const place = document.resolve(position)
  return place.parent.isTextblock ? place[edge]() : position
}

export function wrapMatchIndex(index: number, count: number, direction: 1 | -1): number {
  if (count <= 0) return -1
  if (index < 0) return direction > 0 ? 0 : count - 1
  return (index + direction + count) % count
}
