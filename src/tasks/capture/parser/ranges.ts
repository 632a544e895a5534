/*
 * Merges ranges of recognized text and cuts a text along them into recognized and plain segments,
 * which join back into the text if the ranges are sorted and do not overlap.
 */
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
    // Touching ranges merge too: 0–3 and 3–5 become 0–5. `Math.max` keeps 0–9 whole when 2–4 lies
    // inside it.
    if (last && start <= last.end) last.end = Math.max(last.end, end)
    else merged.push({ start, end })
  }
  return merged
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
    // Clamping keeps ranges that reach past the text, for instance after it became shorter, from
    // producing wrong slices.
    const start = clamp(range.start, 0, text.length)
    const end = clamp(range.end, start, text.length)
    if (start > cursor) segments.push({ text: text.slice(cursor, start), recognized: false, key: `plain-${index}` })
    if (end > start) segments.push({ text: text.slice(start, end), recognized: true, key: `recognized-${index}` })
    cursor = Math.max(cursor, end)
  })
  if (cursor < text.length) segments.push({ text: text.slice(cursor), recognized: false, key: 'plain-tail' })
  return segments
}
