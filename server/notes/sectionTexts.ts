/*
 * Divides a note at its headings into a remaining source text and one text for each chosen
 * section. `splitText` scans the sections, assigns ids to the new notes, and passes the work to
 * the Markdown or the rich-text functions, which leave lists of links where sections were and give
 * each text the footnotes that it uses. Both formats return the same `Cut`, so the last step,
 * redirecting the note's links to its own moved blocks, is shared. Section bounds are character
 * offsets in Markdown, but node indexes in rich text.
 */
import type { RichTextNode } from '@/content/formats'
import {
  type NoteSection,
  type NoteSectionScan,
  parseRichTextTopLevel,
  type SectionLevel,
  scanSections,
} from '@/content/headingSections'
import { parseNoteMarkdown } from '@/content/markdownParser'
import { formatNoteLink, noteLinkHref, noteLinkRel } from '@/content/noteLink'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { collectHeadingAnchors } from '@/markdown/preview/headingAnchors'
import type { StoredNote } from './notes'
import { textOfNode } from './passages'

/* Computes the texts of a note and the new notes after a split at its headings. Stores nothing. */

interface SplitChoice {
  level: SectionLevel
  /** The sections that become notes. */
  sectionIndexes: number[]
  preservePreamble: boolean
  /** The title of a section with an empty heading. */
  untitled(number: number): string
}

/** Character offsets of a section in its note, as in comment anchors. */
export interface SectionRange {
  heading: number
  /** After the heading. */
  start: number
  end: number
}

/**
 * `source` replaces the old note's text, `chapters` are the new notes in the order of the scan,
 * and each `place` refers to the text before the split.
 */
export interface SplitTexts {
  source: string
  chapters: { id: string; title: string; content: string; place: SectionRange }[]
  retainedSectionCount: number
  /** Ids of the blocks that leave the note, including headings. */
  movedBlocks: ReadonlySet<string>
}

type SplitNote = Pick<StoredNote, 'id' | 'content' | 'contentFormat'>

/** null: the choice doesn't fit the note. */
export function splitText(note: SplitNote, choice: SplitChoice, newId: () => string): SplitTexts | null {
  const scan = scanSections(note.content, note.contentFormat, choice.level, choice.untitled)
  const chosen = new Set(choice.sectionIndexes)
  const chapters = scan.sections
    .filter(({ index }) => chosen.has(index))
    .map((section) => ({ ...section, id: newId() }))
  // Indexes that are unknown or repeated make the counts differ: in a note with two sections, [0,
  // 5] or [0, 0] finds one chapter for two indexes. A note with one section has nothing to split.
  if (scan.sections.length < 2 || chapters.length === 0 || chapters.length !== choice.sectionIndexes.length) return null
  const isMarkdown = note.contentFormat === 'markdown'
  const cut = isMarkdown ? cutMarkdown : cutRichText
  const { texts, blocks } = cut(note, scan, chapters, choice.preservePreamble)
  // The note's links to its own blocks must lead to the new notes.
  const newLinks = new Map<string, string>()
  // `blocks` has the order of `chapters`. A heading becomes the title of its note and isn't in the
  // text, so links to it lead to the whole note; other blocks keep their ids as targets.
  for (const [index, { heading, inside }] of blocks.entries()) {
    const id = chapters[index]?.id ?? ''
    if (heading) newLinks.set(heading, noteLinkHref(id))
    for (const block of inside) newLinks.set(block, noteLinkHref(id, block))
  }
  // Works on the serialized JSON of rich text too, as the link has the same form there. Blocks
  // that stay aren't in `newLinks`, so links to them remain as they are.
  const ownLink = new RegExp(`note:${note.id}#blk:([\\w-]+)`, 'gi')
  const [source = '', ...chapterTexts] = texts.map((text) =>
    text.replace(ownLink, (link, block: string) => newLinks.get(block) ?? link),
  )
  const ranges = isMarkdown ? rangesInMarkdown(note.content, chapters) : rangesInRichText(note.content, chapters)
  return {
    source,
    chapters: chapters.map(({ id, title }, index) => ({
      id,
      title,
      content: chapterTexts[index] ?? '',
      place: ranges[index] ?? { heading: 0, start: 0, end: 0 },
    })),
    retainedSectionCount: scan.sections.length - chapters.length,
    movedBlocks: new Set(newLinks.keys()),
  }
}

interface Cut {
  /** The new text of the source, followed by those of the chapters. */
  texts: string[]
  /** Block ids of each chapter. */
  blocks: { heading: string | undefined; inside: string[] }[]
}

// ---- Markdown ----

interface Chapter extends NoteSection {
  id: string
}

function cutMarkdown(
  { id, content }: SplitNote,
  scan: NoteSectionScan,
  chapters: readonly Chapter[],
  hasPreamble: boolean,
): Cut {
  const pieces = hasPreamble && scan.preamble ? [scan.preamble] : []
  let isInList = false
  for (const { index, sourceStart, sourceEnd } of scan.sections) {
    const chapter = chapters.find((one) => one.index === index)
    const link = chapter && `- ${formatNoteLink(chapter.id, null, chapter.title)}`
    // Pieces are joined by blank lines, so a link that follows another is added to the previous
    // piece, which keeps both in one list.
    if (link && isInList) pieces.push(`${pieces.pop()}\n${link}`)
    else pieces.push(link ?? content.slice(sourceStart, sourceEnd).trimEnd())
    isInList = link !== undefined
  }
  const texts = [pieces.join('\n\n'), ...chapters.map(({ content }) => content)]
  // The end is exclusive, as the next section can start there. A position outside the chapters
  // belongs to the source note.
  function noteIdAt(position: number): string {
    return chapters.find(({ sourceStart, sourceEnd }) => sourceStart <= position && position < sourceEnd)?.id ?? id
  }
  const relinked = replaceHeadingLinks(content, texts, [id, ...chapters.map(({ id }) => id)], noteIdAt)
  return {
    texts: distributeDefinitions(content, relinked),
    blocks: chapters.map(({ sourceStart, sourceEnd }) => {
      const [heading = '', ...lines] = content.slice(sourceStart, sourceEnd).split('\n')
      return { heading: blockIdsIn(heading)[0], inside: blockIdsIn(lines.join('\n')) }
    }),
  }
}

/**
 * Computes `start` from the end, since `content` is what remains after the heading. For "# A", a
 * line break and "1", with the content "1", the range is heading 0, start 4, end 5.
 */
function rangesInMarkdown(text: string, chapters: readonly Chapter[]): SectionRange[] {
  // Offsets count normalized line ends, so a text with returns is normalized up to each position;
  // others skip this work.
  const hasReturns = text.includes('\r')
  const lengthOf = (part: string) => (hasReturns ? normalizeLineEndings(part).length : part.length)
  return chapters.map(({ sourceStart, sourceEnd, content }) => {
    const heading = hasReturns ? lengthOf(text.slice(0, sourceStart)) : sourceStart
    const end = heading + lengthOf(text.slice(sourceStart, sourceEnd).trimEnd())
    return { heading, start: end - lengthOf(content), end }
  })
}

/**
 * Ids count only at the end of a line and need at least six characters after `blk_`. The `\r` in
 * the pattern allows for Windows line ends.
 */
const blockIdsIn = (text: string) => Array.from(text.matchAll(/\^(blk_[\w-]{6,})[ \t\r]*$/gm), ([, id = '']) => id)

/** Replaces heading links (`#heading`), such as those of a table of contents, if the heading is in another note now. */
function replaceHeadingLinks(
  content: string,
  texts: readonly string[],
  noteIds: readonly string[],
  noteIdAt: (position: number) => string,
): string[] {
  if (!content.includes('](#')) return [...texts]
  const noteIdOfHeading = new Map(collectHeadingAnchors(content).map(({ id, pos }) => [id, noteIdAt(pos)]))
  return texts.map((text, index) =>
    text.replace(/\]\(#([^\s()]+)\)/g, (link, anchor: string) => {
      const noteId = noteIdOfHeading.get(decoded(anchor))
      // Links to unknown headings, and to those in the same text's note, stay. A chapter's link to
      // a heading that remains in the source gets the source note's id.
      return noteId && noteId !== noteIds[index] ? `](${noteLinkHref(noteId)})` : link
    }),
  )
}

/**
 * `decodeURIComponent` throws for a stray percent sign, as in "50%"; the anchor is then compared
 * as written.
 */
function decoded(anchor: string): string {
  try {
    return decodeURIComponent(anchor)
  } catch {
    return anchor
  }
}

/**
 * `label` is normalized for comparison, but `text` must keep its exact wording, since
 * `removeDefinition` searches for it.
 */
interface Definition {
  label: string
  text: string
}

/** Footnotes and link definitions usually are at the end of a note: each text gets those that it uses. */
function distributeDefinitions(content: string, texts: readonly string[]): string[] {
  const definitions = listDefinitions(content)
  if (definitions.length === 0) return [...texts]
  const used = texts.map((text) => usedLabels(text, definitions))
  return texts.map((text, index) => {
    const isUsedHere = ({ label }: Definition) => used[index]?.has(label) === true
    const isUsed = ({ label }: Definition) => used.some((labels) => labels.has(label))
    const missing = definitions.filter((one) => isUsedHere(one) && !text.includes(one.text))
    // A definition that no text uses stays where it is. The source keeps even those that only
    // chapters use.
    const foreign = index === 0 ? [] : definitions.filter((one) => !isUsedHere(one) && isUsed(one))
    return [foreign.reduce(removeDefinition, text), ...missing.map(({ text }) => text)].join('\n\n').trim()
  })
}

function listDefinitions(content: string): Definition[] {
  if (!/^[ \t>]*\[[^\]]+\]:/m.test(content)) return []
  const { tree, source } = parseNoteMarkdown(content)
  const definitions: Definition[] = []
  tree.iterate({
    enter({ name, from, to }) {
      if (name !== 'FootnoteDefinition' && name !== 'LinkReference') return
      const text = source.slice(from, to).trimEnd()
      // The label of a footnote keeps its `^`, so `[^a]` and `[a]` are different keys.
      const label = /^\[((?:[^\]\\]|\\.)+)\]:/.exec(text)?.[1]
      if (label) definitions.push({ label: labelKey(label), text })
    },
  })
  return definitions
}

const labelKey = (label: string) => label.trim().toLowerCase().replace(/\s+/g, ' ')

/** Includes labels within the definitions that are used. */
function usedLabels(text: string, definitions: readonly Definition[]): Set<string> {
  const used = new Set<string>()
  // Definitions are taken out first, as their own labels would count as uses.
  const pending = labelsIn(definitions.reduce(removeDefinition, text))
  // Follows labels from definition to definition: `[^a]`, whose text refers to `[home]`, adds
  // both. `used` ends circular references, and brackets without a definition are ignored.
  for (let label = pending.pop(); label !== undefined; label = pending.pop()) {
    const definition = definitions.find((one) => one.label === label)
    if (!definition || used.has(label)) continue
    used.add(label)
    pending.push(...labelsIn(definition.text))
  }
  return used
}

/**
 * Finds innermost brackets of any kind, so `[site][home]` yields both "site" and "home";
 * `usedLabels` decides which of them are labels.
 */
function labelsIn(text: string): string[] {
  return Array.from(text.matchAll(/\[((?:[^[\]\\]|\\.)+)\]/g), ([, label = '']) => labelKey(label))
}

function removeDefinition(text: string, definition: Definition): string {
  const from = text.indexOf(definition.text)
  if (from === -1) return text
  const before = text.slice(0, from).replace(/\n+$/, '')
  const after = text.slice(from + definition.text.length).replace(/^[ \t\r]*\n+/, '')
  return before && after ? `${before}\n\n${after}` : before + after
}

// ---- rich text ----

function cutRichText(
  { content }: SplitNote,
  scan: NoteSectionScan,
  chapters: readonly Chapter[],
  hasPreamble: boolean,
): Cut {
  const nodes = parseRichTextTopLevel(content) ?? []
  const source = hasPreamble ? nodes.slice(0, scan.sections[0]?.sourceStart) : []
  let list: RichTextNode | undefined
  for (const { index, sourceStart, sourceEnd } of scan.sections) {
    const chapter = chapters.find((one) => one.index === index)
    if (!chapter) {
      source.push(...nodes.slice(sourceStart, sourceEnd))
      list = undefined
      continue
    }
    // `list` is already in `source`, so items added later appear there. A section that stays
    // resets it, and the next link starts a new list at its own place.
    if (!list) {
      list = { type: 'bulletList', content: [] }
      source.push(list)
    }
    list.content?.push(linkItem(chapter))
  }
  // Skips the heading node, whose text becomes the note's title.
  const chapterNodes = chapters.map(({ sourceStart, sourceEnd }) => nodes.slice(sourceStart + 1, sourceEnd))
  const parts = distributeFootnotes(nodes, [source, ...chapterNodes])
  return {
    texts: parts.map((part) =>
      JSON.stringify({ type: 'doc', content: part.length > 0 ? part : [{ type: 'paragraph' }] }),
    ),
    blocks: chapters.map(({ sourceStart }, index) => ({
      heading: idsOf(nodes[sourceStart])[0],
      inside: (chapterNodes[index] ?? []).flatMap(idsOf),
    })),
  }
}

/**
 * `starts[i]` is the offset of node i, with one more entry for the end of the text: nodes with 1
 * and 3 characters give [0, 1, 4].
 */
function rangesInRichText(text: string, chapters: readonly Chapter[]): SectionRange[] {
  const starts = [0]
  for (const node of parseRichTextTopLevel(text) ?? []) starts.push((starts.at(-1) ?? 0) + textOfNode(node).length)
  return chapters.map(({ sourceStart, sourceEnd }) => ({
    heading: starts[sourceStart] ?? 0,
    start: starts[sourceStart + 1] ?? 0,
    end: starts[sourceEnd] ?? 0,
  }))
}

function linkItem({ id, title }: Chapter): RichTextNode {
  const attrs = { href: noteLinkHref(id), target: '_blank', rel: noteLinkRel('auto') }
  const text = { type: 'text', text: title, marks: [{ type: 'link', attrs }] }
  return { type: 'listItem', content: [{ type: 'paragraph', content: [text] }] }
}

/**
 * A node's own id comes before those nested in it, so the first result for a heading is the
 * heading's id if it has one.
 */
function idsOf(node: RichTextNode | undefined): string[] {
  const id = node?.attrs?.blockId
  const inside = Array.isArray(node?.content) ? node.content.flatMap(idsOf) : []
  return typeof id === 'string' && id ? [id, ...inside] : inside
}

/**
 * The counterpart of `distributeDefinitions` for nodes. `parts` must contain the same objects as
 * `nodes`, since `includes` compares by identity and would otherwise add a definition twice.
 */
function distributeFootnotes(nodes: readonly RichTextNode[], parts: readonly RichTextNode[][]): RichTextNode[][] {
  const definitions = nodes.filter(({ type }) => type === 'footnoteDefinition')
  if (definitions.length === 0) return [...parts]
  const used = parts.map((part) => new Set(part.flatMap(referencesIn)))
  return parts.map((part, index) => {
    const isUsedHere = (node: RichTextNode) => used[index]?.has(node.attrs?.identifier) === true
    function isForeign(node: RichTextNode): boolean {
      return (
        index > 0 &&
        node.type === 'footnoteDefinition' &&
        !isUsedHere(node) &&
        used.some((references) => references.has(node.attrs?.identifier))
      )
    }
    return [
      ...part.filter((node) => !isForeign(node)),
      ...definitions.filter((node) => isUsedHere(node) && !part.includes(node)),
    ]
  })
}

function referencesIn({ type, attrs, content }: RichTextNode): unknown[] {
  if (type === 'footnoteReference') return [attrs?.identifier]
  return Array.isArray(content) ? content.flatMap(referencesIn) : []
}
