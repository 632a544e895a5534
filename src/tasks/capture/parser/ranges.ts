import { clamp } from '@/lib/clamp'

/** Offsets in UTF-16 code units; `end` is exclusive. */
export interface TextRange {
  start: number
  end: number
}

/** Two ranges that only touch don't overlap. */
export const overlaps = (a: TextRange, b: TextRange) => a.start < b.end && b.start < a.end

/** Sorts the ranges by start and merges those that overlap or touch. */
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
  const nextOf = { ']': -1, ')': -1 }
  function next(sign: ']' | ')', from: number): number {
    if (nextOf[sign] < from) {
      const found = text.indexOf(sign, from)
      nextOf[sign] = found === -1 ? text.length : found
    }
    return nextOf[sign]
  }
  const address = /https?:\/\/[^\s)]+/iy
  for (let at = 0; at < text.length; at += 1) {
    const isPicture = text.startsWith('![', at)
    if (isPicture || text[at] === '[') {
      const labelStart = at + (isPicture ? 2 : 1)
      const labelEnd = next(']', labelStart)
      const isLabelled = isPicture || labelEnd > labelStart
      const end = text[labelEnd + 1] === '(' && isLabelled ? next(')', labelEnd + 2) : text.length
      if (end < text.length && end > labelEnd + 2) {
        ranges.push({ start: at, end: end + 1 })
        at = end
        continue
      }
    }
    address.lastIndex = at
    const found = address.exec(text)
    if (!found) continue
    ranges.push({ start: at, end: address.lastIndex })
    at = address.lastIndex - 1
  }
  return mergeRanges(ranges)
}

interface RecognizedSegment {
  text: string
  recognized: boolean
  key: string
}

/** Splits the text into segments for highlighting the recognized parts. */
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
