import { closesFence, type Fence, openingFence } from '@/content/codeRanges'

/* Long texts are drawn piece by piece, each only near the viewport. */

export interface MarkdownSegment {
  id: string
  start: number
  /** Exclusive. */
  end: number
  markdown: string
}

export const minSegmented = 120_000
/** The least length of a piece, before a heading and before any other block. */
const longPieces = { heading: 50_000, block: 75_000 }

/** Those that reach to an end tag. */
const blockTags =
  'address article aside blockquote body caption center colgroup dd details dialog dir div dl dt fieldset figcaption ' +
  'figure footer form frameset h1 h2 h3 h4 h5 h6 head header html iframe legend li main menu menuitem nav noframes ol ' +
  'optgroup option p search section summary table tbody td tfoot th thead title tr ul pre script style'

export const openingTag = new RegExp(`^ {0,3}<(${blockTags.split(' ').join('|')})(?=[\\s>/]|$)`, 'i')
const definition = /^ {0,3}\[[^\]\n]+\]:\s*\S/
/** A paragraph this long, such as a pasted log, would stop the page while it is read: it may be cut between lines of prose. */
const maxParagraph = 150_000
const prose = /^(?!\d+[.)]\s)[\p{L}\p{N}][^|]*$/u
const continued = /^ {0,3}(?:>|[-+*]\s|\d+[.)]\s)|^(?:\t| {4})/

/**
 * Cuts only where a block begins that nothing before it reaches into. Definitions hold for the whole text, unless they are
 * lent to each piece that needs them.
 */
export function splitMarkdownSegments(
  text: string,
  { least = longPieces, lendsDefinitions = false } = {},
): MarkdownSegment[] {
  if (!text) return []
  function segment(start: number, end: number): MarkdownSegment {
    return {
      id: `md-segment-${start}`,
      start,
      end,
      markdown: text.slice(start, end),
    }
  }
  if (!lendsDefinitions && new RegExp(definition.source, 'm').test(text)) return [segment(0, text.length)]
  const segments: MarkdownSegment[] = []
  let start = 0
  let isAfterBlank = true
  let isAfterProse = false
  let fence: Fence | null = null
  let tag = ''
  let isComment = false
  for (let position = 0; position < text.length; ) {
    const lineFeed = text.indexOf('\n', position)
    const end = lineFeed === -1 ? text.length : lineFeed
    const line = text.slice(position, end).replace(/\r$/, '')
    const isOpen = fence || tag || isComment
    const length = position - start
    const isProse = !isOpen && length >= maxParagraph && prose.test(line)
    if (!isOpen && isAfterBlank && length > 0 && line.trim() && !continued.test(line)) {
      if (length >= least.block || (length >= least.heading && /^ {0,3}#{1,6}(?:\s|$)/.test(line))) {
        segments.push(segment(start, position))
        start = position
      }
    } else if (isProse && isAfterProse) {
      segments.push(segment(start, position))
      start = position
    }
    isAfterProse = isProse
    if (fence) {
      if (closesFence(line, fence)) fence = null
    } else fence = openingFence(line)
    if (!fence) {
      if (isComment) isComment = !line.includes('-->')
      else isComment = line.includes('<!--') && !line.includes('-->')
      const opened = tag || openingTag.exec(line)?.[1] || ''
      tag = opened && !line.toLowerCase().includes(`</${opened.toLowerCase()}>`) ? opened : ''
    }
    isAfterBlank = !line.trim()
    position = end + 1
  }
  return [...segments, segment(start, text.length)]
}
