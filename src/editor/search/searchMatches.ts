import type { Node } from '@tiptap/pm/model'

/* Text search in a document. Matches are found only within one text node: a partly bold word isn't found. */

export interface SearchMatch {
  from: number
  to: number
}

export interface SearchOptions {
  query: string
  caseSensitive: boolean
  wholeWord: boolean
  useRegex: boolean
}

export const escapeForExpression = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** Returns null without a query, and for an invalid pattern. */
export function buildSearchExpression({ query, caseSensitive, wholeWord, useRegex }: SearchOptions): RegExp | null {
  if (!query) return null
  const pattern = useRegex ? query : escapeForExpression(query)
  try {
    return new RegExp(wholeWord ? `\\b(?:${pattern})\\b` : pattern, caseSensitive ? 'g' : 'gi')
  } catch {
    return null // the search panel shows the error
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

/** The range of text blocks that differ between two documents, in positions of each; null if they are equal. */
export function findChangedBlocks(before: Node, after: Node): { oldRange: SearchMatch; newRange: SearchMatch } | null {
  const start = before.content.findDiffStart(after.content)
  const end = before.content.findDiffEnd(after.content)
  if (start === null || !end) return null
  // If "a" becomes "aa", both diffs include the same letter, so the ranges overlap.
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  const from = edgeOfBlock(after, start, 'start')
  const to = edgeOfBlock(after, end.b + overlap, 'end')
  return { oldRange: { from, to: to + end.a - end.b }, newRange: { from, to } }
}

function edgeOfBlock(document: Node, position: number, edge: 'start' | 'end'): number {
  const $position = document.resolve(position)
  return $position.parent.isTextblock ? $position[edge]() : position
}

export function wrapMatchIndex(index: number, count: number, direction: 1 | -1): number {
  if (count <= 0) return -1
  if (index < 0) return direction > 0 ? 0 : count - 1
  return (index + direction + count) % count
}
