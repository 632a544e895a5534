/*
 * Turns pairs of `==` into emphasis nodes that are drawn as `mark` elements. For each parent node,
 * delimiters are collected from its direct text children, paired in order, and the children are
 * then cut at these places. A highlight can therefore contain bold text or links, but can't start
 * inside such a node and end outside it. The source is consulted because the parsed text no longer
 * shows escapes.
 */
import type { PhrasingContent, Root, Text } from 'mdast'
import { visit } from 'unist-util-visit'
import { maxFormattingCharacters } from '@/content/readingLimits'

/**
 * Matches exactly two signs: `===` contains no delimiter, and neither does `\==`.
 */
const delimiterPattern = /(?<![=\\])==(?!=)/g
const punctuation = /[\p{P}\p{S}]/u

/** Supports highlighted text (`==text==`), whose delimiters follow the rules of emphasis. */
export function remarkHighlights({ source }: { source: string }): (tree: Root) => void {
  return (tree: Root) => {
    if (!source.includes('==')) return
    visit(tree, (node) => {
      if (!('children' in node)) return
      const children = node.children as PhrasingContent[]
      const delimiters = children.flatMap((child, index) =>
        child.type === 'text' ? findDelimiters(child, index, source) : [],
      )
      if (delimiters.length > 1)
        node.children = highlight(
          children,
          pairDelimiters(delimiters.slice(0, maxFormattingCharacters)),
        ) as typeof node.children
    })
  }
}

interface Delimiter {
  childIndex: number
  offset: number
  canOpen: boolean
  canClose: boolean
}

/** Finds unescaped delimiters. `value` is without escapes, but its nth "=" is also the nth "=" of the source. */
function findDelimiters({ value, position }: Text, childIndex: number, source: string): Delimiter[] {
  const start = position?.start.offset
  // Text nodes cut by `highlight` have no position, so they are skipped here when the walk reaches
  // the new children.
  if (start === undefined || !value.includes('==')) return []
  const sourceText = source.slice(start, position?.end.offset)
  const offsetsInValue = [...value.matchAll(/=/g)].map(({ index }) => index)
  const ordinalsInSource = new Map([...sourceText.matchAll(/=/g)].map(({ index }, count) => [index, count]))
  return [...sourceText.matchAll(delimiterPattern)].slice(0, maxFormattingCharacters).flatMap(({ index }) => {
    // In `a\*b==c` the first "=" is at 4 in the source but at 3 in the value, `a*b==c`. A
    // character reference such as `&#61;` can shift the count, so the place is checked before it
    // is used.
    const offset = offsetsInValue[ordinalsInSource.get(index) ?? -1]
    if (offset === undefined || !value.startsWith('==', offset)) return []
    // Reads the neighbours from the whole source, since they may belong to an adjacent node. The
    // edges of the text count as blank.
    const [before, after] = [source.charAt(start + index - 1), source.charAt(start + index + 2)]
    const [hasBlankBefore, hasBlankAfter] = [/^\s?$/.test(before), /^\s?$/.test(after)]
    const [hasPunctuationBefore, hasPunctuationAfter] = [punctuation.test(before), punctuation.test(after)]
    // In `==hot==` the first delimiter can open and the second can close, while in `a == b` the
    // blanks on both sides prevent either.
    const canOpen = !hasBlankAfter && (!hasPunctuationAfter || hasBlankBefore || hasPunctuationBefore)
    const canClose = !hasBlankBefore && (!hasPunctuationBefore || hasBlankAfter || hasPunctuationAfter)
    return [{ childIndex, offset, canOpen, canClose }]
  })
}

/**
 * A later opening delimiter replaces one that is still open, so `==a ==b==` highlights only `b`.
 * Pairs come out in order and never overlap, which `highlight` relies on.
 */
function pairDelimiters(delimiters: readonly Delimiter[]): [Delimiter, Delimiter][] {
  const pairs: [Delimiter, Delimiter][] = []
  let open: Delimiter | null = null
  for (const delimiter of delimiters) {
    if (open && delimiter.canClose) {
      pairs.push([open, delimiter])
      open = null
    } else if (delimiter.canOpen) open = delimiter
  }
  return pairs
}

function highlight(children: readonly PhrasingContent[], pairs: readonly [Delimiter, Delimiter][]): PhrasingContent[] {
  const wrapped: PhrasingContent[] = []
  // The position up to which the children have been taken, advanced by each call of `takeUntil`.
  // For `a ==b== c`, with delimiters at 2 and 5, the calls take `a `, `b` and ` c`.
  let [childIndex, offset] = [0, 0]
  /** Takes the content between the last position and this one. */
  function takeUntil(end: { childIndex: number; offset: number }): PhrasingContent[] {
    const nodes: PhrasingContent[] = []
    for (; childIndex <= end.childIndex; childIndex += 1, offset = 0) {
      const node = children[childIndex]
      if (!node) break
      const isLast = childIndex === end.childIndex
      if (node.type !== 'text') nodes.push(node)
      else {
        const value = node.value.slice(offset, isLast ? end.offset : undefined)
        // An uncut node is reused, which keeps its source position.
        if (value) nodes.push(value === node.value ? node : { type: 'text', value })
      }
      if (isLast) break
    }
    // Continues behind the two signs of the delimiter, so they disappear from the text.
    offset = end.offset + 2
    return nodes
  }
  for (const [start, end] of pairs) {
    wrapped.push(...takeUntil(start))
    wrapped.push({ type: 'emphasis', children: takeUntil(end), data: { hName: 'mark' } })
  }
  return [...wrapped, ...takeUntil({ childIndex: children.length, offset: 0 })]
}
