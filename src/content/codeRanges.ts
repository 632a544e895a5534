/* Finds code in Markdown: fenced blocks and code spans, which contain no markup. */

export interface Fence {
  character: string
  length: number
}

export interface CodeRange {
  from: number
  /** Exclusive. */
  to: number
  kind: 'block' | 'span'
}

const containerMarkers = /^(?:[ \t]*(?:>|[-*+](?=[ \t])|\d{1,9}[.)](?=[ \t])))*/
/** A blank line, also inside a quote, or the start of a list item, heading or table row. */
const paragraphEnd = /\n(?=[ \t>]*(?:\r?\n|(?:[-*+]|\d{1,9}[.)]|#{1,6})[ \t]|\|))/g

/** A fence that the text can't close. */
export const createFence = (text: string) =>
  '`'.repeat(Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length)) + 1)

/** Returns the fence that a line opens: three or more backticks or tildes, indented by up to three blanks. */
export function openingFence(line: string): Fence | null {
  const run = /^[ \t]{0,3}(`{3,}|~{3,})/.exec(line)?.[1]
  return run ? { character: run.charAt(0), length: run.length } : null
}

export function closesFence(line: string, fence: Fence): boolean {
  const run = /^[ \t]{0,3}(`{3,}|~{3,})[ \t]*$/.exec(line)?.[1]
  return run !== undefined && run.charAt(0) === fence.character && run.length >= fence.length
}

/** In text order, also in lists and quotes. Runs on each save, for texts of any length: skips lines without a fence. */
export function findCodeRanges(text: string): CodeRange[] {
  if (!text.includes('`') && !text.includes('~~~')) return []
  const ranges: CodeRange[] = []
  const fencePattern = /```|~~~/g
  let fence: { opened: Fence; from: number; isQuoted: boolean } | null = null
  let proseStart = 0
  for (let lineStart = 0; lineStart < text.length; ) {
    // A fence inside a quote ends with the quote.
    if (!fence?.isQuoted) {
      fencePattern.lastIndex = lineStart
      const next = fencePattern.exec(text)
      if (!next) break
      lineStart = text.lastIndexOf('\n', next.index) + 1
    }
    const lineFeed = text.indexOf('\n', lineStart)
    const lineEnd = lineFeed === -1 ? text.length : lineFeed
    const line = text.slice(lineStart, text[lineEnd - 1] === '\r' && lineEnd > lineStart ? lineEnd - 1 : lineEnd)
    if (fence?.isQuoted && !/^[ \t]*>/.test(line)) {
      ranges.push({ from: fence.from, to: lineStart, kind: 'block' })
      proseStart = lineStart
      fence = null
    }
    if (fence) {
      if (closesFence(line.replace(/^[ \t>]+/, ''), fence.opened)) {
        ranges.push({ from: fence.from, to: lineEnd, kind: 'block' })
        proseStart = lineEnd
        fence = null
      }
    } else {
      const markers = containerMarkers.exec(line)?.[0] ?? ''
      const rest = line.slice(markers.length).trimStart()
      const opened = openingFence(rest)
      if (opened && !(opened.character === '`' && rest.slice(opened.length).includes('`'))) {
        addCodeSpans(ranges, text, proseStart, lineStart)
        fence = { opened, from: lineStart, isQuoted: markers.includes('>') }
      }
    }
    lineStart = lineEnd + 1
  }
  if (fence) ranges.push({ from: fence.from, to: text.length, kind: 'block' })
  else addCodeSpans(ranges, text, proseStart, text.length)
  return ranges
}

/** Returns the entries of `candidates` that overlap no code. Both lists must be in text order. */
export function outsideCode<T extends { from: number; to: number }>(
  candidates: readonly T[],
  code: readonly CodeRange[],
): T[] {
  let next = 0
  return candidates.filter(({ from, to }) => {
    while ((code[next]?.to ?? Number.POSITIVE_INFINITY) <= from) next += 1
    return (code[next]?.from ?? Number.POSITIVE_INFINITY) >= to
  })
}

/** A code span starts with a run of backticks, and ends at the next run of the same length in the paragraph. */
function addCodeSpans(ranges: CodeRange[], text: string, from: number, to: number): void {
  const prose = text.slice(from, to)
  let start = prose.indexOf('`')
  if (start === -1) return
  while (start !== -1) {
    paragraphEnd.lastIndex = start
    const end = paragraphEnd.exec(prose)?.index ?? prose.length
    const lastOfLength = lastBackticks(prose, start, end)
    for (let position = start; position !== -1 && position < end; position = prose.indexOf('`', position)) {
      // Outside of code spans, a backslash escapes the first backtick.
      const opening = position + (backslashesBefore(prose, position) % 2)
      position = endOfBackticks(prose, position)
      const length = position - opening
      if (length === 0 || (lastOfLength.get(length) ?? 0) < position) continue
      for (let runLength = 0; runLength !== length; ) {
        const next = prose.indexOf('`', position)
        position = endOfBackticks(prose, next)
        runLength = position - next
      }
      ranges.push({ from: from + opening, to: from + position, kind: 'span' })
    }
    start = prose.indexOf('`', end)
  }
}

/** Maps each length to the last run of so many backticks. Without it, unclosed runs would take quadratic time. */
function lastBackticks(text: string, from: number, to: number): Map<number, number> {
  const last = new Map<number, number>()
  for (let position = from; position !== -1 && position < to; ) {
    const end = endOfBackticks(text, position)
    last.set(end - position, position)
    position = text.indexOf('`', end)
  }
  return last
}

function endOfBackticks(text: string, from: number): number {
  let end = from
  while (text[end] === '`') end += 1
  return end
}

function backslashesBefore(text: string, position: number): number {
  let count = 0
  while (text[position - count - 1] === '\\') count += 1
  return count
}
