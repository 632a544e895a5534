import type { Note } from '@/api/records'
import { decodeTokenPayload, getAuthToken } from '@/api/session'
import { appendNodes } from '@/content/appendNodes'
import { findCodeRanges } from '@/content/codeRanges'
import { deriveBlockId, withDerivedIds } from '@/content/derivedIds'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { formattedTokensOf, isBlank, isTextLine, sliceLine, wordsOf } from '@/content/mergeBlock'
import { nodeKindOf } from '@/content/nodeKinds'
import { richTextToPlainText } from '@/content/noteBlocks'
import { toCanonicalForm } from '@/content/richTextPatch/canonicalForm'
import { t } from '@/i18n'
import { groupBy } from '@/lib/groupBy'
import { isWordSubsequence } from '@/lib/textWords'
import type { MergeBaseTexts } from '../mergeBase/ancestryRecords'

type Text = Pick<Note, 'content' | 'contentFormat'>

/** Node types that are only valid inside a list or table. */
const nestedTypes = new Set(['listItem', 'taskItem', 'tableRow', 'tableCell', 'tableHeader'])
/** Splits text into words. Each Chinese or Japanese character is one, and letters after a number begin a new one. */
const wordPattern = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|\p{L}*\p{N}+|\p{L}+|\S/gu
/** Matches the line with the user name above the text of each further author. */
const nameLine = /^(\*\*)?[\w.-]+:\1$/

export function countBlocks({ content, contentFormat }: Text): number {
  return contentFormat === 'markdown' ? splitMarkdown(content).length : (readBlocks(content)?.length ?? 0)
}

/** Whether the copy is `text`, unchanged except for blocks appended to it. */
export function beginsWith({ content, contentFormat }: Text, text: string): boolean {
  const readTexts = (from: string) =>
    contentFormat === 'markdown'
      ? splitMarkdown(from).map((piece) => piece.text.trimEnd())
      : (readBlocks(from) ?? []).map((block) => JSON.stringify(block))
  const [stored, expected] = [readTexts(content), readTexts(text)] as const
  return expected.length > 0 && expected.every((block, index) => block === stored[index])
}

/** Whether a text has a line that none of the others contains as often. The order of lines doesn't matter. */
export function hasAdditionalText({ content, contentFormat }: Text, others: readonly string[]): boolean {
  function countLines(text: string): Map<string, number> | undefined {
    const lines =
      contentFormat === 'markdown'
        ? splitMarkdown(text).map((piece) => piece.text.trim())
        : readBlocks(text)?.flatMap(withNestedBlocks).flatMap(comparableLinesOf)
    const groups = lines && groupBy(lines, (line) => line || undefined)
    return groups && new Map([...groups].map(([line, all]) => [line, all.length]))
  }
  const known = others.map(countLines)
  const own = countLines(content)
  return !own || [...own].some(([line, count]) => known.every((counts) => (counts?.get(line) ?? 0) < count))
}

/** The block's content for comparison: changes of block type or bold text are ignored, added links are not. */
function comparableLinesOf(block: RichTextNode): string[] {
  if (contentKindOf(block) === 'blocks' || isBlank(block)) return []
  if (!isTextLine(block)) return [withoutIds(block)]
  const texts = block.content?.flatMap(({ marks = [], ...node }) => [
    node.text ?? JSON.stringify(toCanonicalForm(node)),
    ...marks.flatMap(({ attrs }) => attrs?.href ?? []),
  ])
  return [texts?.join('').trim() ?? '']
}

/** A text that can't be merged into its note. `own` is the author's text, `note` the server's. */
interface UnmergedText {
  noteId: string
  page: string
  own: string
  note: string
  mergeBase: MergeBaseTexts
}

type ExtendedCopy = Pick<Note, 'content' | 'contentText'>

type Copy = Text & Pick<Note, 'id' | 'userId'>

/** Returns the copy's first `kept` blocks, then text that the note lacks. null if a text is invalid. */
export function extendConflictCopy(copy: Copy, kept: number, unmerged: UnmergedText): ExtendedCopy | null {
  return copy.contentFormat === 'markdown' ? extendMarkdown(copy, kept, unmerged) : extendRichText(copy, kept, unmerged)
}

interface MarkdownPart {
  text: string
  end: number
}

function extendMarkdown(copy: Copy, kept: number, { own, note, mergeBase }: UnmergedText): ExtendedCopy {
  const stored = splitMarkdown(copy.content)
  const earlier = kept < stored.length ? copy.content.slice(0, stored[kept - 1]?.end ?? 0) : copy.content
  const trimmed = ({ text }: MarkdownPart) => text.trimEnd()
  const known = new Set(
    [...stored.slice(0, kept), ...splitMarkdown(note), ...splitMarkdown(mergeBase.base ?? '')].map(trimmed),
  )
  const later = splitMarkdown(own).filter((piece) => !known.has(trimmed(piece)))
  const name = authorNameFor(copy, stored.slice(0, kept).map(trimmed))
  const texts = [earlier.replace(/\n+$/, ''), name && `**${name}**`, ...later.map(({ text }) => text)].filter(Boolean)
  const content = later.length > 0 ? texts.join('\n\n') : earlier
  return { content, contentText: markdownToPlainText(content, t('links.defaultLabel')) }
}

/** The user name to put above the appended text; '' if the text before it has the same author. */
function authorNameFor({ userId }: Copy, lines: readonly string[]): string {
  const author = decodeTokenPayload(getAuthToken() ?? '')
  if (!author?.username) return ''
  const name = `${author.username}:`
  const last = lines.findLast((line) => nameLine.test(line))?.replaceAll('*', '')
  return (last ? last === name : userId === author.userId) ? '' : name
}

/** Splits Markdown at blank lines, except inside code. */
export function splitMarkdown(text: string): MarkdownPart[] {
  const code = findCodeRanges(text)
  const markdownParts: MarkdownPart[] = []
  let start = 0
  for (const { 0: gap, index } of [...text.matchAll(/\n(?:[ \t]*\n)+/g), { 0: '', index: text.length }]) {
    if (code.some(({ from, to }) => from <= index && index < to)) continue
    markdownParts.push({ text: text.slice(start, index), end: index })
    start = index + gap.length
  }
  return markdownParts.filter(({ text }) => text.trim())
}

function extendRichText(copy: Copy, kept: number, unmerged: UnmergedText): ExtendedCopy | null {
  const { noteId, page, mergeBase } = unmerged
  const stored = readBlocks(copy.content)
  const [own, note] = [unmerged.own, unmerged.note].map((text) => readBlocks(text, noteId))
  if (!stored || !own || !note) return null
  const [base = [], ...sent] = [mergeBase.base, ...mergeBase.sent].map(
    (text) => readBlocks(text ?? unmerged.note, noteId) ?? [],
  )
  const earlier = stored.slice(0, kept)
  const later = findNewBlocks(own, { copy: earlier, note, base, sent })
  const name = authorNameFor(copy, earlier.map(readLine))
  if (name && later.length > 0) {
    const text: RichTextNode = { type: 'text', marks: [{ type: 'bold' }], text: name }
    later.unshift({ type: 'paragraph', attrs: { blockId: 'name' }, content: [text] })
  }
  const content = appendNodes(
    JSON.stringify({ type: 'doc', content: earlier }),
    // Derived ids stay the same when the text is sent again after a lost response.
    later.map((block) => withIds(block, (id) => deriveBlockId(copy.id, `${page} ${id}`, kept))),
  )
  if (content === null) return null
  return { content, contentText: richTextToPlainText(JSON.parse(content) as RichTextDocument) }
}

/** Parses the blocks. With a `noteId`, they get the ids that they have in the open note. */
function readBlocks(text: string, noteId?: string): RichTextNode[] | null {
  try {
    const document = JSON.parse(text || '{"type":"doc"}') as RichTextDocument | null
    if (document?.type !== 'doc') return null
    return (noteId ? withDerivedIds(noteId, document) : document).content ?? []
  } catch {
    return null
  }
}

function withIds(block: RichTextNode, idFor: (id: string) => string): RichTextNode {
  const id = idOf(block)
  return {
    ...block,
    ...(id && { attrs: { ...block.attrs, blockId: idFor(id) } }),
    ...(contentKindOf(block) === 'blocks' && { content: block.content?.map((child) => withIds(child, idFor)) }),
  }
}

const idOf = ({ attrs }: RichTextNode) => (typeof attrs?.blockId === 'string' ? attrs.blockId : undefined)

const contentKindOf = ({ type }: RichTextNode) => nodeKindOf(type)?.holds ?? 'nothing'

type Blocks = readonly RichTextNode[]

interface KnownTexts {
  copy: Blocks
  note: Blocks
  /** The note's text when the author began to edit. */
  base: Blocks
  /** Texts that the author has sent since. The server may have received some of them. */
  sent: Blocks[]
}

/** Returns the new blocks, and the new text of lines that the note contains in another version. */
function findNewBlocks(own: Blocks, { copy, note, base, sent }: KnownTexts): RichTextNode[] {
  const known = new Set([...copy, ...note, ...base].flatMap(withNestedBlocks).map(withoutIds))
  const linesOf = (blocks: Blocks) => new Map(blocks.flatMap(withNestedBlocks).map((block) => [idOf(block), block]))
  const [inNote, inCopy, inBase] = [linesOf(note), linesOf(copy), linesOf(base)] as const
  const sentLines = sent.map(linesOf)

  function isNew(block: RichTextNode): boolean {
    return withNestedBlocks(block).every((each) => !idOf(each) || !(inNote.has(idOf(each)) || inBase.has(idOf(each))))
  }

  function newPartsOf(block: RichTextNode): RichTextNode[] {
    if (isBlank(block) || known.has(withoutIds(block))) return []
    if (contentKindOf(block) === 'text') {
      const rest = newPartOfLine(block, earlierVersionsOf(block), inNote.get(idOf(block)))
      return rest.length > 0 || isAlreadyStored(block) ? rest : [block]
    }
    if (contentKindOf(block) === 'blocks' && (nestedTypes.has(block.type) || !isNew(block))) {
      return (block.content ?? []).flatMap(newPartsOf)
    }
    return [block]
  }

  /** Whether the note, the copy or the base already has all words of the line, with the same formatting and images. */
  function isAlreadyStored(line: RichTextNode): boolean {
    const existing = new Set(
      [inNote, inCopy, inBase].flatMap((lines) => formattedTokensOf(lines.get(idOf(line)) ?? { type: '' })),
    )
    return formattedTokensOf(line).every((token) => existing.has(token))
  }

  /** Earlier versions of a line whose words are all in the note or the copy, or were there before. */
  function earlierVersionsOf(line: RichTextNode): RichTextNode[] {
    const [noteLine, copyLine, baseLine, ...sentVersions] = [inNote, inCopy, inBase, ...sentLines].map((lines) =>
      lines.get(idOf(line)),
    )
    const hasArrived = (counterpart: RichTextNode) =>
      [noteLine, copyLine].some(
        (other) => other && isWordSubsequence(wordsOf(counterpart), wordsOf(other), () => false),
      )
    return [
      ...(baseLine ? [baseLine] : []),
      ...sentVersions.filter((counterpart) => counterpart !== undefined).filter(hasArrived),
    ]
  }

  return own.flatMap(newPartsOf)
}

function withoutIds(block: RichTextNode): string {
  return JSON.stringify(toCanonicalForm(block), (name, value) => (name === 'blockId' ? null : value))
}

function withNestedBlocks(block: RichTextNode): RichTextNode[] {
  return contentKindOf(block) === 'blocks' ? [block, ...(block.content ?? []).flatMap(withNestedBlocks)] : [block]
}

/** Returns the part of the line that is new. `noteLine`: the line's current version in the note. */
function newPartOfLine(
  line: RichTextNode,
  counterparts: readonly RichTextNode[],
  noteLine: RichTextNode | undefined,
): RichTextNode[] {
  const own = [...readLine(line).matchAll(wordPattern)]
  const noteWords = noteLine ? (readLine(noteLine).match(wordPattern) ?? []) : []
  const newRanges = counterparts.map((counterpart) => {
    const other = readLine(counterpart).match(wordPattern) ?? []
    const shorter = Math.min(own.length, other.length)
    let start = 0
    while (start < shorter && own[start]?.[0] === other[start]) start += 1
    let end = 0
    while (end < shorter - start && own.at(-1 - end)?.[0] === other.at(-1 - end)) end += 1
    const [partialWord = '', ...others] = other.slice(start, other.length - end)
    const isPartialWord = !!own[start]?.[0].startsWith(partialWord)
    // Another author was in the middle of this word, and has completed it since.
    const isCompleted = isPartialWord && noteWords[start] !== partialWord && noteWords[start]?.startsWith(partialWord)
    const hasAllWords = isPartialWord && others.length === 0
    // One of two sentences with the same ending may have replaced the other.
    const to = hasAllWords ? own.length - end : own.length
    return { from: start, to, wordOffset: isCompleted ? partialWord.length : 0, hasAllWords }
  })
  const { from, to, wordOffset } = newRanges.reduce(
    (best, rest) => {
      if (rest.hasAllWords !== best.hasAllWords) return rest.hasAllWords ? rest : best
      return rest.to - rest.from < best.to - best.from ? rest : best
    },
    { from: 0, to: own.length, wordOffset: 0, hasAllWords: false },
  )
  const [first, last] = [own[from], own[to - 1]]
  if (!first || !last || from >= to) return []
  return [{ ...line, content: sliceLine(line, first.index + wordOffset, last.index + last[0].length) }]
}

/** The line's text. Images, formulas and line breaks count as one character each. */
const readLine = ({ content = [] }: RichTextNode) => content.map(({ text }) => text ?? '\uFFFC').join('')
