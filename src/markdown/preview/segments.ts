import { closesFence, type Fence, openingFence } from '@/content/codeRanges'

/* Splits long texts into segments, which are only rendered near the viewport. */

export interface MarkdownSegment {
  id: string
  start: number
  /** Exclusive. */
  end: number
  markdown: string
  /** The block has too much syntax to be rendered and is shown as plain text. */
  isText?: boolean
}

export const minSegmented = 120_000
/** Minimum length of a piece that ends before a heading or another block. */
const longPieces = { heading: 50_000, block: 75_000 }
/** The same for text with dense syntax, about two screens. */
const shortPieces = { heading: 6000, block: 8000 }
/** Syntax that may create an element, which takes as long to render as `markWeight` characters. */
const marks = /[|$[*_`~=>#\uFDD0]|<(?=[a-z])|(?:^|[ \t])(?:[-+]|\d{1,9}[.)])(?=[ \t])/gim
const markWeight = 20
/** Links and footnotes, which take longer to render than other elements. */
const links = /\[(?=[\^[])|\]\(/g
const maxBlockMarks = 8000

/** Elements that continue to their end tag. */
const blockTags =
  'address article aside blockquote body caption center colgroup dd details dialog dir div dl dt fieldset figcaption ' +
  'figure footer form frameset h1 h2 h3 h4 h5 h6 head header html iframe legend li main menu menuitem nav noframes ol ' +
  'optgroup option p search section summary table tbody td tfoot th thead title tr ul pre script style'

export const openingTag = new RegExp(`^ {0,3}<(${blockTags.split(' ').join('|')})(?=[\\s>/]|$)`, 'i')
const definition = /^ {0,3}\[[^\]\n]+\]:\s*\S/
/** Longer paragraphs, such as pasted logs, are split between lines, because parsing them would block the page. */
const maxParagraph = 150_000
const prose = /^(?!\d+[.)]\s)[\p{L}\p{N}][^|]*$/u
const continued = /^ {0,3}(?:>|[-+*]\s|\d+[.)]\s)|^(?:\t| {4})/

const countMarks = (line: string) => (line.match(marks)?.length ?? 0) + 2 * (line.match(links)?.length ?? 0)

/** Whether a text has so much syntax that rendering it at once would block the page. */
export function isDense(text: string): boolean {
  const weight = text.length + (text.match(marks)?.length ?? 0) * markWeight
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
  let marksOfBlock = 0
  let isText = false
  let isAfterBlank = true
  let item = ''
  let fence: Fence | null = null
  let tag = ''
  let isComment = false
  function cut(end: number): void {
    if (end > start) {
      const markdown = text.slice(start, end)
      pieces.push({ id: `md-segment-${start}`, start, end, markdown, ...(isText && { isText }) })
    }
    start = end
    weight = 0
    marksOfBlock = 0
    isText = false
  }
  for (let position = 0; position < text.length; ) {
    const lineFeed = text.indexOf('\n', position)
    const end = lineFeed === -1 ? text.length : lineFeed
    const line = text.slice(position, end).replace(/\r$/, '')
    const isOpen = fence || tag || isComment
    const isBlockStart = isAfterBlank && line.trim() !== '' && (!continued.test(line) || line.startsWith('>'))
    const isHeading = /^ {0,3}#{1,6}(?:\s|$)/.test(line)
    const nextItem = /^(?:[-+*]|\d{1,9}[.)])(?=[ \t])/.exec(line)?.[0] ?? ''
    const count = fence ? 0 : countMarks(line)
    if (isText ? isBlockStart : !isOpen && (isBlockStart || isHeading)) {
      marksOfBlock = 0
      if (isText || weight >= shortPieces.block || (isHeading && weight >= shortPieces.heading)) cut(position)
      if (isBlockStart && !nextItem) item = ''
    } else if (!isOpen && !isText && weight >= shortPieces.block) {
      if ((item && follows(item, nextItem)) || /^\[\^[^\]]+\]:/.test(line)) cut(position)
    }
    if (!isText && marksOfBlock + count > maxBlockMarks) {
      cut(position)
      isText = true
      tag = ''
      isComment = false
    }
    if (nextItem) item = nextItem
    marksOfBlock += count
    weight += line.length + 1 + count * markWeight
    if (fence) {
      if (closesFence(line, fence)) fence = null
    } else if (!isText) fence = openingFence(line)
    if (!fence && !isText) {
      if (isComment) isComment = !line.includes('-->')
      else isComment = line.includes('<!--') && !line.includes('-->')
      const opened = tag || openingTag.exec(line)?.[1] || ''
      tag = opened && !line.toLowerCase().includes(`</${opened.toLowerCase()}>`) ? opened : ''
    }
    isAfterBlank = !line.trim()
    position = end + 1
  }
  cut(text.length)
  return pieces
}

/** Whether a list can be split before this item without changing its bullets or numbers. */
function follows(item: string, next: string): boolean {
  if (item.at(-1) !== next.at(-1)) return false
  return !/\d/.test(item) || Number.parseInt(next, 10) === Number.parseInt(item, 10) + 1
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
  if (new RegExp(definition.source, 'm').test(text)) return [segment(0, text.length)]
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
      if (length >= longPieces.block || (length >= longPieces.heading && /^ {0,3}#{1,6}(?:\s|$)/.test(line))) {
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
