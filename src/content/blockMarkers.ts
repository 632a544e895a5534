import { closesFence, type Fence, openingFence } from './codeRanges'

/*
 * In Markdown, `^blk_…` marks the id of a block: at the end of the block's last line, or on a line of its own. These
 * functions find such markers, and remove them from text that is displayed, copied or pasted.
 */

export interface BlockMarker {
  from: number
  /** Exclusive. */
  to: number
  /** `line`: alone on its line; the range includes the line break. `inline`: after the line's text. */
  kind: 'line' | 'inline'
  blockId: string
}

const hex = '[0-9a-fA-F]'
const anyId = `blk_${hex}{8}-${hex}{4}-${hex}{4}-${hex}{4}-${hex}{8,12}`
const trailingMarker = new RegExp(`(?<![ \\t])[ \\t]*\\^(${anyId})[ \\t]*$`)
const markerTokens = new RegExp(`(?:^|(?<![ \\t])[ \\t]+)\\^${anyId}(?:[ \\t]+\\^${anyId})*(?=$|[ \\t])[ \\t]*`, 'g')

export function findBlockMarkers(text: string): BlockMarker[] {
  const markers: BlockMarker[] = []
  if (!text.includes('^blk_')) return markers
  walkProseLines(text, (line, from, nextLine) => {
    const match = line.includes('^') ? trailingMarker.exec(line) : null
    if (!match?.[1]) return
    if (line.slice(0, match.index).trim() === '') markers.push({ from, to: nextLine, kind: 'line', blockId: match[1] })
    else markers.push({ from: from + match.index, to: from + line.length, kind: 'inline', blockId: match[1] })
  })
  return markers
}

/** Removes all markers, together with lines that contain nothing else. */
export function stripBlockMarkers(text: string): string {
  let result = ''
  let position = 0
  for (const marker of findBlockMarkers(text)) {
    result += text.slice(position, marker.from)
    position = marker.to
  }
  return position === 0 ? text : result + text.slice(position)
}

/** Removes marker tokens anywhere in a line. Keeps all line breaks, so that line numbers still match. */
export function stripBlockMarkerTokens(text: string): string {
  if (!text.includes('^blk_')) return text
  let result = ''
  let position = 0
  walkProseLines(text, (line, from) => {
    const stripped = line.replace(markerTokens, (tokens: string, index: number) =>
      index > 0 && index + tokens.length < line.length ? ' ' : '',
    )
    if (stripped === line) return
    result += text.slice(position, from) + stripped
    position = from + line.length
  })
  return result + text.slice(position)
}

function walkProseLines(text: string, visit: (line: string, from: number, nextLine: number) => void): void {
  let fence: Fence | null = null
  for (let from = 0; from < text.length; ) {
    const lineFeed = text.indexOf('\n', from)
    const nextLine = lineFeed === -1 ? text.length : lineFeed + 1
    const end = lineFeed === -1 ? text.length : lineFeed
    const line = text.slice(from, text[end - 1] === '\r' && end > from ? end - 1 : end)
    if (fence) {
      if (closesFence(line, fence)) fence = null
    } else {
      fence = openingFence(line)
      if (!fence) visit(line, from, nextLine)
    }
    from = nextLine
  }
}
