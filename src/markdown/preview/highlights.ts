import type { PhrasingContent, Root, Text } from 'mdast'
import { visit } from 'unist-util-visit'
import { maxMarks } from '@/content/readingLimits'

const marksPattern = /(?<![=\\])==(?!=)/g
const punctuation = /[\p{P}\p{S}]/u

/** Supports highlighted text (`==text==`), whose delimiters follow the rules of emphasis. */
export function remarkHighlights({ source }: { source: string }): (tree: Root) => void {
  return (tree: Root) => {
    if (!source.includes('==')) return
    visit(tree, (node) => {
      if (!('children' in node)) return
      const children = node.children as PhrasingContent[]
      const marks = children.flatMap((child, index) => (child.type === 'text' ? marksOf(child, index, source) : []))
      if (marks.length > 1)
        node.children = drawMarked(children, pairsOf(marks.slice(0, maxMarks))) as typeof node.children
    })
  }
}

interface Mark {
  child: number
  at: number
  opens: boolean
  closes: boolean
}

/** Finds unescaped delimiters. `value` is without escapes, but its nth "=" is also the nth "=" of the source. */
function marksOf({ value, position }: Text, child: number, source: string): Mark[] {
  const start = position?.start.offset
  if (start === undefined || !value.includes('==')) return []
  const written = source.slice(start, position?.end.offset)
  const places = [...value.matchAll(/=/g)].map(({ index }) => index)
  const signs = new Map([...written.matchAll(/=/g)].map(({ index }, count) => [index, count]))
  return [...written.matchAll(marksPattern)].slice(0, maxMarks).flatMap(({ index }) => {
    const at = places[signs.get(index) ?? -1]
    if (at === undefined || !value.startsWith('==', at)) return []
    const [before, after] = [source.charAt(start + index - 1), source.charAt(start + index + 2)]
    const [hasBlankBefore, hasBlankAfter] = [/^\s?$/.test(before), /^\s?$/.test(after)]
    const [hasMarkBefore, hasMarkAfter] = [punctuation.test(before), punctuation.test(after)]
    const opens = !hasBlankAfter && (!hasMarkAfter || hasBlankBefore || hasMarkBefore)
    const closes = !hasBlankBefore && (!hasMarkBefore || hasBlankAfter || hasMarkAfter)
    return [{ child, at, opens, closes }]
  })
}

function pairsOf(marks: readonly Mark[]): [Mark, Mark][] {
  const pairs: [Mark, Mark][] = []
  let open: Mark | null = null
  for (const mark of marks) {
    if (open && mark.closes) {
      pairs.push([open, mark])
      open = null
    } else if (mark.opens) open = mark
  }
  return pairs
}

function drawMarked(children: readonly PhrasingContent[], pairs: readonly [Mark, Mark][]): PhrasingContent[] {
  const drawn: PhrasingContent[] = []
  let [child, at] = [0, 0]
  /** Takes the content between the last position and this one. */
  function takeUntil(end: { child: number; at: number }): PhrasingContent[] {
    const taken: PhrasingContent[] = []
    for (; child <= end.child; child += 1, at = 0) {
      const node = children[child]
      if (!node) break
      const isLast = child === end.child
      if (node.type !== 'text') taken.push(node)
      else {
        const value = node.value.slice(at, isLast ? end.at : undefined)
        if (value) taken.push(value === node.value ? node : { type: 'text', value })
      }
      if (isLast) break
    }
    at = end.at + 2
    return taken
  }
  for (const [start, end] of pairs) {
    drawn.push(...takeUntil(start))
    drawn.push({ type: 'emphasis', children: takeUntil(end), data: { hName: 'mark' } })
  }
  return [...drawn, ...takeUntil({ child: children.length, at: 0 })]
}
