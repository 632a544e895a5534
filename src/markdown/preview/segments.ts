import { closesFence, type Fence, openingFence } from '@/content/codeRanges'

/* Splits long texts into segments, which are only rendered near the viewport. */

export interface MarkdownSegment {
  id: string
  start: number
  /** Exclusive. */
  end: number
  markdown: string
  /** The block has too much syntax to be rendered and is shown as plain text. */
  isPlainText?: boolean
}

export const minSegmentedLength = 120_000
/** Minimum length of a piece that ends before a heading or another block. */
const minLengths = { heading: 50_000, block: 75_000 }
/** The same for text with dense syntax, about two screens. */
const minWeights = { heading: 6000, block: 8000 }
/** Syntax that may create an element, which takes as long to render as `syntaxWeight` characters. */
const syntax = /[|$[*_`~=>#\uFDD0]|<(?=[a-z])|(?:^|[ \t])(?:[-+]|\d{1,9}[.)])(?=[ \t])/gim
const syntaxWeight = 20
/** Links and footnotes, which take longer to render than other elements. */
const linkPattern = /\[(?=[\^[])|\]\(/g
const maxBlockSyntax = 8000

/** Elements that continue to their end tag. */
const blockTags =
  'address article aside blockquote body caption center colgroup dd details dialog dir div dl dt fieldset figcaption ' +
  'figure footer form frameset h1 h2 h3 h4 h5 h6 head header html iframe legend li main menu menuitem nav noframes ol ' +
  'optgroup option p search section summary table tbody td tfoot th thead title tr ul pre script style'

export const openingTag = new RegExp(`^ {0,3}<(${blockTags.split(' ').join('|')})(?=[\\s>/]|$)`, 'i')
const definitionLine = /^ {0,3}\[[^\]\n]+\]:\s*\S/
/** Longer paragraphs, such as pasted logs, are split between lines, because parsing them would block the page. */
const maxParagraph = 150_000
const proseLine = /^(?!\d+[.)]\s)[\p{L}\p{N}][^|]*$/u
const continuationLine = /^ {0,3}(?:>|[-+*]\s|\d+[.)]\s)|^(?:\t| {4})/

const countSyntax = (line: string) => (line.match(syntax)?.length ?? 0) + 2 * (line.match(linkPattern)?.length ?? 0)

/** Whether a text has so much syntax that rendering it at once would block the page. */
export function isDense(text: string): boolean {
  const weight = text.length + (text.match(syntax)?.length ?? 0) * syntaxWeight
  return weight > 60_000 && weight > text.length * 3
}

/**
 * Splits a text into pieces that render quickly, even with dense syntax. Long lists, quotes and footnotes are split as
 * well. The caller adds the definitions that each piece refers to.
 */
export function splitIntoShortPieces(text: string): MarkdownSegment[] {
  const pieces: MarkdownSegment[] = []
  let start = 0
  let weight = 0
  let blockSyntaxCount = 0
  let isPlainText = false
  let isAfterBlank = true
  let listMarker = ''
  let openBlock: OpenBlock | null = null
  function endPiece(end: number): void {
    if (end > start) {
      const markdown = text.slice(start, end)
      pieces.push({ id: `md-segment-${start}`, start, end, markdown, ...(isPlainText && { isPlainText }) })
    }
    start = end
    weight = 0
    blockSyntaxCount = 0
    isPlainText = false
  }
  for (let position = 0; position < text.length; ) {
    const lineFeed = text.indexOf('\n', position)
    const end = lineFeed === -1 ? text.length : lineFeed
    const line = text.slice(position, end).replace(/\r$/, '')
    const isBlockStart = isAfterBlank && line.trim() !== '' && (!continuationLine.test(line) || line.startsWith('>'))
    const isHeading = /^ {0,3}#{1,6}(?:\s|$)/.test(line)
    const nextListMarker = /^(?:[-+*]|\d{1,9}[.)])(?=[ \t])/.exec(line)?.[0] ?? ''
    const count = openBlock?.fence ? 0 : countSyntax(line)
    if (isPlainText ? isBlockStart : !openBlock && (isBlockStart || isHeading)) {
      blockSyntaxCount = 0
      if (isPlainText || weight >= minWeights.block || (isHeading && weight >= minWeights.heading)) endPiece(position)
      if (isBlockStart && !nextListMarker) listMarker = ''
    } else if (!openBlock && !isPlainText && weight >= minWeights.block) {
      if ((listMarker && canSplitList(listMarker, nextListMarker)) || /^\[\^[^\]]+\]:/.test(line)) endPiece(position)
    }
    if (!isPlainText && blockSyntaxCount + count > maxBlockSyntax) {
      endPiece(position)
      isPlainText = true
    }
    if (nextListMarker) listMarker = nextListMarker
    blockSyntaxCount += count
    weight += line.length + 1 + count * syntaxWeight
    openBlock = isPlainText ? null : readOpenBlock(line, openBlock)
    isAfterBlank = !line.trim()
    position = end + 1
  }
  endPiece(text.length)
  return pieces
}

/** A code block, element or comment that continues on the next line. */
interface OpenBlock {
  fence?: Fence
  tag: string
  isComment: boolean
}

function readOpenBlock(line: string, before: OpenBlock | null): OpenBlock | null {
  const { fence: openFence, tag: openTag = '', isComment: isInComment = false } = before ?? {}
  const fence = openFence ? !closesFence(line, openFence) && openFence : openingFence(line)
  if (fence) return { fence, tag: openTag, isComment: isInComment }
  const isComment = (isInComment || line.includes('<!--')) && !line.includes('-->')
  const opened = openTag || openingTag.exec(line)?.[1] || ''
  const tag = line.toLowerCase().includes(`</${opened.toLowerCase()}>`) ? '' : opened
  return tag || isComment ? { tag, isComment } : null
}

/** Whether a list can be split before this item without changing its bullets or numbers. */
function canSplitList(listMarker: string, next: string): boolean {
  if (listMarker.at(-1) !== next.at(-1)) return false
  return !/\d/.test(listMarker) || Number.parseInt(next, 10) === Number.parseInt(listMarker, 10) + 1
}

/** Splits a text only at the start of independent blocks. Texts with definitions aren't split. */
export function splitMarkdownSegments(text: string): MarkdownSegment[] {
  if (!text) return []
  function segment(start: number, end: number): MarkdownSegment {
    return {
      id: `md-segment-${start}`,
      start,
      end,
      markdown: text.slice(start, end),
    }
  }
  if (new RegExp(definitionLine.source, 'm').test(text)) return [segment(0, text.length)]
  const segments: MarkdownSegment[] = []
  let start = 0
  let isAfterBlank = true
  let isAfterProse = false
  let openBlock: OpenBlock | null = null
  for (let position = 0; position < text.length; ) {
    const lineFeed = text.indexOf('\n', position)
    const end = lineFeed === -1 ? text.length : lineFeed
    const line = text.slice(position, end).replace(/\r$/, '')
    const length = position - start
    const isProse = !openBlock && length >= maxParagraph && proseLine.test(line)
    if (!openBlock && isAfterBlank && length > 0 && line.trim() && !continuationLine.test(line)) {
      if (length >= minLengths.block || (length >= minLengths.heading && /^ {0,3}#{1,6}(?:\s|$)/.test(line))) {
        segments.push(segment(start, position))
        start = position
      }
    } else if (isProse && isAfterProse) {
      segments.push(segment(start, position))
      start = position
    }
    isAfterProse = isProse
    openBlock = readOpenBlock(line, openBlock)
    isAfterBlank = !line.trim()
    position = end + 1
  }
  return [...segments, segment(start, text.length)]
}
