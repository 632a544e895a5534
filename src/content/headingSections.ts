/*
 * Finds the headings of a note and cuts the note at those of one level. Markdown is searched with
 * a regular expression, minus matches in code blocks, and positions are character offsets. Rich
 * text is parsed as JSON, and positions are indexes of top-level nodes. Any format other than
 * `markdown`, even an undefined one, takes the rich-text route. Text that can't be read as a
 * rich-text document counts as having no headings.
 */
import type { ContentFormat } from '@/api/records'
import type { NoteHeading } from '@/api/routes/notes'
import { sliceText } from '@/lib/sliceText'
import { findCodeRanges } from './codeRanges'
import type { RichTextDocument, RichTextNode } from './formats'
import { destinationPattern, linkTextPattern } from './markdownToPlainText'

/* Splits notes at their headings. Shared by the dialog and the server, so that both find the same sections. */

export type SectionLevel = 1 | 2

export interface NoteSection {
  index: number
  title: string
  /** Text without the heading: Markdown or rich-text JSON. */
  content: string
  /** Markdown: offset of the heading's line. Rich text: index of the heading among the top-level nodes. */
  sourceStart: number
  /** Exclusive. */
  sourceEnd: number
  /**
   * Includes the heading. For Markdown it equals `sourceEnd - sourceStart`; for rich text it is
   * the length of the nodes as JSON, not a number of nodes.
   */
  sourceCharacters: number
}

export interface NoteSectionScan {
  headingLevel: SectionLevel
  /**
   * What precedes the first heading of the level, in the same format as the sections' content.
   */
  preamble: string
  sourceCharacters: number
  sections: NoteSection[]
}

const maxTitleLength = 200
/** The lookbehind prevents a new search from each blank, which would take quadratic time. */
const blockMarker = /(?<!\s)\s+\^blk_[\w-]{6,}\s*$/
/**
 * Needs a blank before the number signs, so a title such as `C#` keeps its last character.
 */
const closingHashes = /(?<!\s)\s+#+\s*$/
const imagePattern = new RegExp(`!${linkTextPattern}${destinationPattern}`, 'g')
const linkPattern = new RegExp(linkTextPattern + destinationPattern, 'g')

/** `untitled` returns the title of sections whose heading is empty. */
export function scanSections(
  content: string,
  format: ContentFormat | undefined,
  level: SectionLevel,
  untitled = defaultTitle,
): NoteSectionScan {
  const scan = format === 'markdown' ? scanMarkdownSections : scanRichTextSections
  return scan(content, level, untitled)
}

const defaultTitle = (number: number) => `第 ${number} 节`

export function scanMarkdownSections(text: string, level: SectionLevel, untitled = defaultTitle): NoteSectionScan {
  // Headings of other levels are dropped here, so they neither start nor end a section. At level
  // 2, a `# Between` below `## One` is part of the content of `One`.
  const headings = listMarkdownHeadings(text).filter((heading) => heading.level === level)
  const sections = headings.map(({ text: heading, from, bodyFrom }, index) => {
    // A section ends where the next one starts, and the last one at the end of the text.
    const sourceEnd = headings[index + 1]?.from ?? text.length
    return {
      index,
      title: cleanSectionHeadingTitle(heading) || untitled(index + 1),
      content: text
        .slice(bodyFrom, sourceEnd)
        .replace(/^\s*\n/, '')
        .trimEnd(),
      sourceStart: from,
      sourceEnd,
      sourceCharacters: sourceEnd - from,
    }
  })
  // Without a heading of this level, the whole text is the preamble, and it isn't trimmed.
  const [first] = headings
  return {
    headingLevel: level,
    preamble: first ? text.slice(0, first.from).trimEnd() : text,
    sourceCharacters: text.length,
    sections,
  }
}

/** Headings inside quotes, lists and tables don't start a section. */
function scanRichTextSections(text: string, level: SectionLevel, untitled = defaultTitle): NoteSectionScan {
  const nodes = parseRichTextTopLevel(text)
  const starts = (nodes ?? []).flatMap((node, index) => (isHeadingOfLevel(node, level) ? [index] : []))
  const sections = starts.map((start, index) => {
    // With headings at nodes 1 and 4 of five nodes, the sections cover 1 to 4 and 4 to 5, ends
    // excluded.
    const sourceEnd = starts[index + 1] ?? nodes?.length ?? 0
    // The heading is the first of these nodes. It supplies the title and is left out of the
    // content.
    const sectionNodes = nodes?.slice(start, sourceEnd) ?? []
    return {
      index,
      title: richTextSectionTitle(sectionNodes[0]) || untitled(index + 1),
      content: documentText(sectionNodes.slice(1)),
      sourceStart: start,
      sourceEnd,
      sourceCharacters: JSON.stringify(sectionNodes).length,
    }
  })
  // If there is no heading, `starts[0]` is undefined and `slice` returns all nodes, so the
  // preamble is the whole document.
  return {
    headingLevel: level,
    preamble: nodes ? documentText(nodes.slice(0, starts[0])) : '',
    sourceCharacters: text.length,
    sections,
  }
}

/** Returns the first level with at least two headings, or null if the note can't be split. */
export function detectSectionLevel(content: string, format: ContentFormat | undefined): SectionLevel | null {
  const levels =
    format === 'markdown'
      ? listMarkdownHeadings(content).map(({ level }) => level)
      : (parseRichTextTopLevel(content) ?? []).map((node) => ([1, 2] as const).find((at) => isHeadingOfLevel(node, at)))
  // Counts in the order of the text and stops at the first level to reach two. Levels 1, 2, 2, 1
  // therefore give 2, although level 1 also occurs twice.
  const seen = { 1: 0, 2: 0 }
  for (const level of levels) {
    // Skips deeper Markdown headings, and rich-text nodes that aren't headings of level 1 or 2,
    // for which `find` returned undefined.
    if (level !== 1 && level !== 2) continue
    seen[level] += 1
    if (seen[level] === 2) return level
  }
  return null
}

/**
 * Lists headings of all levels. For rich text this includes those nested in quotes or lists, which
 * never start a section. The id is the heading's own block id if it has one, otherwise its
 * position among all headings. Headings with an id count towards that position, too.
 */
export function listHeadings(content: string, format: ContentFormat | undefined): NoteHeading[] {
  if (format === 'markdown') {
    return listMarkdownHeadings(content).map(({ level, text }, index) => {
      // The id is stored without the `^`: a heading that ends in `^blk_123456` gets `blk_123456`.
      // It is read from the raw text, because cleaning the title removes the marker.
      const id = /\^(blk_[\w-]{6,})$/.exec(text)?.[1] ?? String(index)
      return { id, level, text: cleanSectionHeadingTitle(text) }
    })
  }
  const headings: NoteHeading[] = []
  function walk(node: RichTextNode): void {
    if (node?.type === 'heading') {
      const { blockId, level } = node.attrs ?? {}
      const id = typeof blockId === 'string' && blockId ? blockId : String(headings.length)
      // A missing or unreadable level counts as 1.
      headings.push({ id, level: Number(level) || 1, text: richTextSectionTitle(node) })
    } else if (Array.isArray(node?.content)) node.content.forEach(walk)
  }
  parseRichTextTopLevel(content)?.forEach(walk)
  return headings
}

/**
 * A heading line in Markdown. `from` is the offset at which the line starts, `bodyFrom` the offset
 * after its line break, and `text` still has its formatting.
 */
interface SectionHeading {
  level: number
  text: string
  from: number
  bodyFrom: number
}

function listMarkdownHeadings(text: string): SectionHeading[] {
  // The lookbehind checks for a line break without consuming it. The match before has already
  // taken that break, so of two headings on adjacent lines the second would otherwise be missed.
  const lines = [...text.matchAll(/(?<=^|\n) {0,3}(#{1,6})[ \t]+([^\s][^\n]*)(?:\n|$)/g)]
  if (lines.length === 0) return []
  const code = findCodeRanges(text).filter(({ kind }) => kind === 'block')
  // Heading lines and code ranges are passed through together, with one index that only moves
  // forward. This needs the ranges in ascending order.
  let codeIndex = 0
  return lines.flatMap((line) => {
    // Skips blocks that end at or before the line. If the block that is then current starts at or
    // before the line, the line is code and not a heading.
    while ((code[codeIndex]?.to ?? Number.POSITIVE_INFINITY) <= line.index) codeIndex += 1
    if ((code[codeIndex]?.from ?? Number.POSITIVE_INFINITY) <= line.index) return []
    const [match, hashes = '', heading = ''] = line
    return {
      level: hashes.length,
      text: heading.trimEnd(),
      from: line.index,
      bodyFrom: line.index + match.length,
    }
  })
}

/** Plain text of a Markdown heading. Keeps underscores within words. */
export function cleanSectionHeadingTitle(heading: string): string {
  // The order matters. The block marker stands last, so closing number signs are at the end only
  // once it is gone. Images go before links, because the link pattern also fits the part after `!`
  // and would leave that sign behind. Underscores are removed only at the edges of words:
  // `_stress_` loses them, `snake_case` doesn't.
  const text = heading
    .replace(blockMarker, '')
    .replace(closingHashes, '')
    .replace(imagePattern, '$1')
    .replace(linkPattern, '$1')
    .replace(/[`*~]|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu, '')
  return toTitle(text)
}

function richTextSectionTitle(heading: RichTextNode | undefined): string {
  return toTitle((heading ? collectRichTextText(heading) : '').replace(blockMarker, ''))
}

const toTitle = (text: string) => sliceText(text.replace(/\s+/g, ' ').trim(), 0, maxTitleLength)

function collectRichTextText({ type, text, content }: RichTextNode): string {
  // The line break keeps the words on both sides apart; `toTitle` turns it into a blank.
  if (type === 'hardBreak') return '\n'
  return text ?? (Array.isArray(content) ? content.map(collectRichTextText).join('') : '')
}

/** Returns null if the text isn't a rich-text document. */
export function parseRichTextTopLevel(text: string): RichTextNode[] | null {
  try {
    const document: unknown = JSON.parse(text)
    // `JSON.parse` also accepts `null`, which can't be destructured, hence the empty object.
    const { type, content } = (document ?? {}) as Partial<RichTextDocument>
    return type === 'doc' && Array.isArray(content) ? content : null
  } catch {
    return null
  }
}

function isHeadingOfLevel(node: RichTextNode, level: SectionLevel): boolean {
  // `Number` also accepts a level stored as a string, such as `"2"`.
  return node?.type === 'heading' && Number(node.attrs?.level) === level
}

const documentText = (content: readonly RichTextNode[]) => JSON.stringify({ type: 'doc', content })
