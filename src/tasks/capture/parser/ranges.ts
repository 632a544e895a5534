import { clamp } from '@/lib/clamp'

/** Offsets in UTF-16 code units; `end` is exclusive. */
export interface TextRange {
  start: number
  end: number
}

export const overlaps = (a: TextRange, b: TextRange) => a.start < b.end && b.start < a.end

export function mergeRanges(ranges: readonly TextRange[]): TextRange[] {
  const merged: TextRange[] = []
  for (const { start, end } of [...ranges].sort((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && start <= last.end) last.end = Math.max(last.end, end)
    else merged.push({ start, end })
  }
  return merged
}

/** Ranges of images, links and URLs, in which no dates are recognized. Runs in linear time. */
export function findProtectedRanges(text: string): TextRange[] {
  const ranges: TextRange[] = []
  const nextIndexes = { ']': -1, ')': -1 }
  function findNext(bracket: ']' | ')', from: number): number {
    if (nextIndexes[bracket] < from) {
      const found = text.indexOf(bracket, from)
      nextIndexes[bracket] = found === -1 ? text.length : found
    }
    return nextIndexes[bracket]
  }
  const urlPattern = /https?:\/\/[^\s)]+/iy
  for (let position = 0; position < text.length; position += 1) {
    const isPicture = text.startsWith('![', position)
    if (isPicture || text[position] === '[') {
      const labelStart = position + (isPicture ? 2 : 1)
      const labelEnd = findNext(']', labelStart)
      const isLabelled = isPicture || labelEnd > labelStart
      const end = text[labelEnd + 1] === '(' && isLabelled ? findNext(')', labelEnd + 2) : text.length
      if (end < text.length && end > labelEnd + 2) {
        ranges.push({ start: position, end: end + 1 })
        position = end
        continue
      }
    }
    urlPattern.lastIndex = position
    const found = urlPattern.exec(text)
    if (!found) continue
    ranges.push({ start: position, end: urlPattern.lastIndex })
    position = urlPattern.lastIndex - 1
  }
  return mergeRanges(ranges)
}

interface RecognizedSegment {
  text: string
  recognized: boolean
  key: string
}

export function splitRecognizedSegments(text: string, ranges: readonly TextRange[]): RecognizedSegment[] {
  const segments: RecognizedSegment[] = []
  let cursor = 0
  ranges.forEach((range, index) => {
    const start = clamp(range.start, 0, text.length)
    const end = clamp(range.end, start, text.length)
    if (start > cursor) segments.push({ text: text.slice(cursor, start), recognized: false, key: `plain-${index}` })
    if (end > start) segments.push({ text: text.slice(start, end), recognized: true, key: `recognized-${index}` })
    cursor = Math.max(cursor, end)
  })
  if (cursor < text.length) segments.push({ text: text.slice(cursor), recognized: false, key: 'plain-tail' })
  return segments
}
