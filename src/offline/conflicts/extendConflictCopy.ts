import type { Note } from '@/api/records'
import { decodeTokenPayload, getAuthToken } from '@/api/session'
import { appendNodes } from '@/content/appendNodes'
import { findCodeRanges } from '@/content/codeRanges'
import { deriveBlockId, withDerivedIds } from '@/content/derivedIds'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { formattedTokensOf, isBlank, isTextLine, wordsOf } from '@/content/mergeBlock'
import { nodeKindOf } from '@/content/nodeKinds'
import { richTextToPlainText } from '@/content/noteBlocks'
import { toCanonicalForm } from '@/content/richTextPatch/canonicalForm'
import { t } from '@/i18n'
import { groupBy } from '@/lib/groupBy'
import { isWordSubsequence } from '@/lib/textWords'
import type { MergeBaseTexts } from '../mergeBase/ancestryRecords'

type Text = Pick<Note, 'content' | 'contentFormat'>

/** Node types that are only valid inside a list or table. */
const parts = new Set(['listItem', 'taskItem', 'tableRow', 'tableCell', 'tableHeader'])
/** Splits text into words. Each Chinese or Japanese character is one, and letters after a number begin a new one. */
const words = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|\p{L}*\p{N}+|\p{L}+|\S/gu
/** Matches the line with the user name above the text of each further author. */
const nameLine = /^(\*\*)?[\w.-]+:\1$/

export function countBlocks({ content, contentFormat }: Text): number {
  return contentFormat === 'markdown' ? piecesOf(content).length : (readBlocks(content)?.length ?? 0)
}

/** Whether the copy is `text`, unchanged except for blocks appended to it. */
export function beginsWith({ content, contentFormat }: Text, text: string): boolean {
  const read = (from: string) =>
    contentFormat === 'markdown'
      ? piecesOf(from).map((piece) => piece.text.trimEnd())
      : (readBlocks(from) ?? []).map((block) => JSON.stringify(block))
  const [stored, begin] = [read(content), read(text)] as const
  return begin.length > 0 && begin.every((block, index) => block === stored[index])
}

/** Whether a text has a line that none of the others contains as often. The order of lines doesn't matter. */
export function saysMore({ content, contentFormat }: Text, others: readonly string[]): boolean {
  function countSayings(text: string): Map<string, number> | undefined {
    const sayings =
      contentFormat === 'markdown'
        ? piecesOf(text).map((piece) => piece.text.trim())
        : readBlocks(text)?.flatMap(withInner).flatMap(sayingsOf)
    const groups = sayings && groupBy(sayings, (saying) => saying || undefined)
    return groups && new Map([...groups].map(([saying, all]) => [saying, all.length]))
  }
  const known = others.map(countSayings)
  const own = countSayings(content)
  return !own || [...own].some(([saying, count]) => known.every((counts) => (counts?.get(saying) ?? 0) < count))
}

/** The block's content for comparison: changes of block type or bold text are ignored, added links are not. */
function sayingsOf(block: RichTextNode): string[] {
  if (holdOf(block) === 'blocks' || isBlank(block)) return []
  if (!isTextLine(block)) return [withoutIds(block)]
  const parts = block.content?.flatMap(({ marks = [], ...node }) => [
    node.text ?? JSON.stringify(toCanonicalForm(node)),
    ...marks.flatMap(({ attrs }) => attrs?.href ?? []),
  ])
  return [parts?.join('').trim() ?? '']
}

/** A text that can't be merged into its note. `own` is the author's text, `note` the server's. */
interface Unfit {
  noteId: string
  page: string
  own: string
  note: string
  mergeBase: MergeBaseTexts
}

type GrownCopy = Pick<Note, 'content' | 'contentText'>

type Copy = Text & Pick<Note, 'id' | 'userId'>

/** Returns the copy's first `kept` blocks, then the author's text that the note lacks. null if a text is invalid. */
export function extendConflictCopy(copy: Copy, kept: number, unfit: Unfit): GrownCopy | null {
  return copy.contentFormat === 'markdown' ? growMarkdown(copy, kept, unfit) : growRichText(copy, kept, unfit)
}

interface Piece {
  text: string
  end: number
}

function growMarkdown(copy: Copy, kept: number, { own, note, mergeBase }: Unfit): GrownCopy {
  const stored = piecesOf(copy.content)
  const earlier = kept < stored.length ? copy.content.slice(0, stored[kept - 1]?.end ?? 0) : copy.content
  const trimmed = ({ text }: Piece) => text.trimEnd()
  const known = new Set([...stored.slice(0, kept), ...piecesOf(note), ...piecesOf(mergeBase.base ?? '')].map(trimmed))
  const later = piecesOf(own).filter((piece) => !known.has(trimmed(piece)))
  const name = findName(copy, stored.slice(0, kept).map(trimmed))
  const texts = [earlier.replace(/\n+$/, ''), name && `**${name}**`, ...later.map(({ text }) => text)].filter(Boolean)
  const content = later.length > 0 ? texts.join('\n\n') : earlier
  return { content, contentText: markdownToPlainText(content, t('links.defaultLabel')) }
}

/** The user name to put above the appended text; '' if the text before it has the same author. */
function findName({ userId }: Copy, lines: readonly string[]): string {
  const writer = decodeTokenPayload(getAuthToken() ?? '')
  if (!writer?.username) return ''
  const name = `${writer.username}:`
  const last = lines.findLast((line) => nameLine.test(line))?.replaceAll('*', '')
  return (last ? last === name : userId === writer.userId) ? '' : name
}

/** Splits Markdown at blank lines, except inside code. */
function piecesOf(text: string): Piece[] {
  const code = findCodeRanges(text)
  const pieces: Piece[] = []
  let start = 0
  for (const { 0: gap, index } of [...text.matchAll(/\n(?:[ \t]*\n)+/g), { 0: '', index: text.length }]) {
    if (code.some(({ from, to }) => from <= index && index < to)) continue
    pieces.push({ text: text.slice(start, index), end: index })
    start = index + gap.length
  }
  return pieces.filter(({ text }) => text.trim())
}

function growRichText(copy: Copy, kept: number, unfit: Unfit): GrownCopy | null {
  const { noteId, page, mergeBase } = unfit
  const stored = readBlocks(copy.content)
  const [own, note] = [unfit.own, unfit.note].map((text) => readBlocks(text, noteId))
  if (!stored || !own || !note) return null
  const [base = [], ...sent] = [mergeBase.base, ...mergeBase.sent].map(
    (text) => readBlocks(text ?? unfit.note, noteId) ?? [],
  )
  const earlier = stored.slice(0, kept)
  const later = findNew(own, { copy: earlier, note, base, sent })
  const name = findName(copy, earlier.map(readLine))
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
    ...(holdOf(block) === 'blocks' && { content: block.content?.map((child) => withIds(child, idFor)) }),
  }
}

const idOf = ({ attrs }: RichTextNode) => (typeof attrs?.blockId === 'string' ? attrs.blockId : undefined)

const holdOf = ({ type }: RichTextNode) => nodeKindOf(type)?.holds ?? 'nothing'

type Blocks = readonly RichTextNode[]

interface Others {
  copy: Blocks
  note: Blocks
  /** The note's text when the author began to edit. */
  base: Blocks
  /** Texts that the author has sent since. The server may have received some of them. */
  sent: Blocks[]
}

/** Returns the new blocks, and the new text of lines that the note contains in another version. */
function findNew(own: Blocks, { copy, note, base, sent }: Others): RichTextNode[] {
  const known = new Set([...copy, ...note, ...base].flatMap(withInner).map(withoutIds))
  const linesOf = (blocks: Blocks) => new Map(blocks.flatMap(withInner).map((block) => [idOf(block), block]))
  const [inNote, inCopy, atFirst] = [linesOf(note), linesOf(copy), linesOf(base)] as const
  const later = sent.map(linesOf)

  function isNew(block: RichTextNode): boolean {
    return withInner(block).every((each) => !idOf(each) || !(inNote.has(idOf(each)) || atFirst.has(idOf(each))))
  }

  function restOf(block: RichTextNode): RichTextNode[] {
    if (isBlank(block) || known.has(withoutIds(block))) return []
    if (holdOf(block) === 'text') {
      const rest = restOfLine(block, twinsOf(block), inNote.get(idOf(block)))
      return rest.length > 0 || isShown(block) ? rest : [block]
    }
    if (holdOf(block) === 'blocks' && (parts.has(block.type) || !isNew(block))) {
      return (block.content ?? []).flatMap(restOf)
    }
    return [block]
  }

  /** Whether the note, the copy or the base already has all words of the line, with the same formatting and images. */
  function isShown(line: RichTextNode): boolean {
    const shown = new Set(
      [inNote, inCopy, atFirst].flatMap((lines) => formattedTokensOf(lines.get(idOf(line)) ?? { type: '' })),
    )
    return formattedTokensOf(line).every((character) => shown.has(character))
  }

  /** Earlier versions of a line whose words are all in the note or the copy, or were there before. */
  function twinsOf(line: RichTextNode): RichTextNode[] {
    const [now, kept, before, ...since] = [inNote, inCopy, atFirst, ...later].map((lines) => lines.get(idOf(line)))
    const hasArrived = (counterpart: RichTextNode) =>
      [now, kept].some((other) => other && isWordSubsequence(wordsOf(counterpart), wordsOf(other), () => false))
    return [...(before ? [before] : []), ...since.filter((counterpart) => counterpart !== undefined).filter(hasArrived)]
  }

  return own.flatMap(restOf)
}

/** Serializes a block without ids, to compare blocks by content. */
function withoutIds(block: RichTextNode): string {
  return JSON.stringify(toCanonicalForm(block), (name, value) => (name === 'blockId' ? null : value))
}

function withInner(block: RichTextNode): RichTextNode[] {
  return holdOf(block) === 'blocks' ? [block, ...(block.content ?? []).flatMap(withInner)] : [block]
}

/** Returns the part of the line that is new. `now`: the line's current version in the note. */
function restOfLine(
  line: RichTextNode,
  counterparts: readonly RichTextNode[],
  now: RichTextNode | undefined,
): RichTextNode[] {
  const own = [...readLine(line).matchAll(words)]
  const theirs = now ? (readLine(now).match(words) ?? []) : []
  const rests = counterparts.map((counterpart) => {
    const other = readLine(counterpart).match(words) ?? []
    const shorter = Math.min(own.length, other.length)
    let start = 0
    while (start < shorter && own[start]?.[0] === other[start]) start += 1
    let end = 0
    while (end < shorter - start && own.at(-1 - end)?.[0] === other.at(-1 - end)) end += 1
    const [half = '', ...others] = other.slice(start, other.length - end)
    const isHalf = !!own[start]?.[0].startsWith(half)
    // Another author was in the middle of this word, and has completed it since.
    const isTheirs = isHalf && theirs[start] !== half && theirs[start]?.startsWith(half)
    const isAllThere = isHalf && others.length === 0
    // One of two sentences with the same ending may have replaced the other.
    const to = isAllThere ? own.length - end : own.length
    return { from: start, to, inWord: isTheirs ? half.length : 0, isAllThere }
  })
  const { from, to, inWord } = rests.reduce(
    (best, rest) => {
      if (rest.isAllThere !== best.isAllThere) return rest.isAllThere ? rest : best
      return rest.to - rest.from < best.to - best.from ? rest : best
    },
    { from: 0, to: own.length, inWord: 0, isAllThere: false },
  )
  const [first, last] = [own[from], own[to - 1]]
  if (!first || !last || from >= to) return []
  return [{ ...line, content: cutLine(line, first.index + inWord, last.index + last[0].length) }]
}

/** The line's text. Images, formulas and line breaks count as one character each. */
const readLine = ({ content = [] }: RichTextNode) => content.map(({ text }) => text ?? '\uFFFC').join('')

function cutLine({ content = [] }: RichTextNode, from: number, to: number): RichTextNode[] {
  let at = 0
  return content.flatMap((node) => {
    const start = at
    at += node.text?.length ?? 1
    if (at <= from || start >= to) return []
    return node.text === undefined ? node : { ...node, text: node.text.slice(Math.max(0, from - start), to - start) }
  })
}
