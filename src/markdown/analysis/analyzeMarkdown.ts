import { stripBlockMarkers } from '@/content/blockMarkers'
import { closesFence, type Fence, openingFence } from '@/content/codeRanges'
import { stripInvisibles } from '@/content/invisibles'
import type { DocumentHeading } from '@/editor/saveContract'
import { countText, type TextCounts } from '@/lib/countText'

/** Outline, search text and counts of a Markdown text. It is read line by line, which is fast enough for any size. */
export interface MarkdownAnalysis {
  sourceCharacters: number
  /** Limited to the length used by the search. */
  plainText: string
  headings: DocumentHeading[]
  stats: TextCounts
}

const maxSearchText = 1_000_000
const maxOutlineHeadings = 400
/** The text of a link, in brackets. No pattern continues past its next delimiter, so that long lines are read once. */
const linkText = String.raw`\[([^[\]]*(?:\[[^[\]]*\][^[\]]*)*)\]`

/** Remove the syntax from a line, applied in this order. */
const replacements: readonly [RegExp, string][] = [
  [/^\s{0,3}#{1,6}\s+/, ''],
  [/^\s{0,3}>\s?/, ''],
  [/^\s*[-+*]\s+\[[ xX]\]\s+/, ''],
  [/^\s*(?:[-+*]|\d+[.)])\s+/, ''],
  [new RegExp(`!?${linkText}\\([^()]*(?:\\([^()]*\\)[^()]*)*\\)`, 'g'), '$1'],
  [new RegExp(`${linkText}\\[[^[\\]]*\\]`, 'g'), '$1'],
  [/<((?:https?:\/\/|mailto:)[^<>]*)>/gi, '$1'],
  // Only possible tags: "a < b, b > c" is text.
  [/<[/!?a-z][^<>]*>/gi, ''],
  [/^[=-]{3,}\s*$/, ''],
  [/[*_~`]/g, ''],
  [/\\([\\`*{}[\]()#+\-.!_>])/g, '$1'],
]

export function analyzeMarkdown(
  text: string,
  { searchTextLimit = maxSearchText, outlineLimit = maxOutlineHeadings } = {},
): MarkdownAnalysis {
  const headings: DocumentHeading[] = []
  const lines: string[] = []
  function addHeading(level: number, heading: string, pos: number): void {
    if (heading) headings.push({ id: `large-md-h-${pos}`, level, text: heading, pos })
  }
  let fence: Fence | null = null
  /** The previous line, which is a heading if this one underlines it. */
  let candidate: { text: string; pos: number } | null = null
  for (let pos = 0; pos < text.length; ) {
    const lineFeed = text.indexOf('\n', pos)
    const end = lineFeed === -1 ? text.length : lineFeed
    const line = text.slice(pos, text[end - 1] === '\r' && end > pos ? end - 1 : end)
    const opened: Fence | null = fence ? null : openingFence(line)
    if (opened || (fence && closesFence(line, fence))) {
      fence = opened
      candidate = null
      lines.push('')
    } else if (fence) lines.push(line)
    else {
      const plain = plainLine(line)
      lines.push(plain)
      const level = /^\s{0,3}(#{1,6})\s/.exec(line)?.[1]?.length
      if (headings.length < outlineLimit) {
        const underline = /^\s*(?:(=+)|-+)\s*$/.exec(line)
        if (level) addHeading(level, headingText(plain), pos)
        else if (underline && candidate) addHeading(underline[1] ? 1 : 2, candidate.text, candidate.pos)
      }
      candidate =
        level || !plain.trim() || /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/.test(line) ? null : { text: plain.trim(), pos }
    }
    pos = end + 1
  }
  const plainText = lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return {
    sourceCharacters: text.length,
    plainText: cutSearchText(plainText, searchTextLimit),
    headings,
    stats: countText(plainText),
  }
}

/** Removes closing `#` characters, but not that of "C#". */
const headingText = (plain: string) => plain.replace(/(?:^|(?<!\s)\s+)#+\s*$/, '').trim()

/** Shortens long texts to their beginning and end. */
function cutSearchText(text: string, limit: number): string {
  if (text.length <= limit) return text
  const head = Math.floor(limit * 0.8)
  return `${text.slice(0, head)}\n\n…\n\n${text.slice(head - limit)}`
}

export const fallbackPlainText = (text: string) => stripInvisibles(cutSearchText(text, maxSearchText))

function plainLine(line: string): string {
  let plain = stripInvisibles(stripBlockMarkers(line))
  for (const [pattern, replacement] of replacements) plain = plain.replace(pattern, replacement)
  return plain.trimEnd()
}
