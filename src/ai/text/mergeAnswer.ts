/*
 * Merges three trees of the same note: the original, the version sent, and the version answered.
 * At each level a first diff lines up the original with the sent version and a second one the sent
 * version with the answer, so a sent block or word links an answered one to its original. Matched
 * blocks are entered recursively, and paragraphs and headings end in mergeInlineNodes, which
 * repeats the two diffs with words. If the first diff finds text that doesn't line up, that level
 * falls back to the plain answer. Inputs aren't modified, but the result may share nodes with
 * them.
 */
import { diffArrays } from 'diff/lib/diff/array.js'
import type { RichTextDocument, RichTextMark, RichTextNode } from '@/content/formats'
import { leafText, nodeKindOf } from '@/content/nodeKinds'
import { isSameJson } from '@/content/richTextPatch/isSameJson'

/*
 * Applies the answer of a model to rich text. Models read and write Markdown, which supports less formatting. Therefore, only
 * the differences between the Markdown sent and the answer are applied; everything else is kept from the original.
 */

const markdownMarks = new Set(['bold', 'italic', 'strike', 'code', 'link'])
/**
 * Decides two things: what stripNonMarkdown keeps, and which values mergeBlock takes from the
 * answer even if the original has others.
 */
const markdownAttributes: Record<string, readonly string[]> = {
  heading: ['level'],
  codeBlock: ['language'],
  orderedList: ['start'],
  taskItem: ['checked'],
  mathInline: ['latex'],
  mathBlock: ['latex'],
}

export const placeholderPattern = /⟦\d+⟧/g
/**
 * The last alternative takes whatever the others leave, so no character is lost and splitWords
 * stays in step with its nodes. The placeholder comes first, as `⟦` would otherwise be a word of
 * its own. "和平 peace" gives 和, 平, a space and peace.
 */
const wordPattern = /⟦\d+⟧|\s+|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{M}\p{N}_]+|./gsu

/** Removes formatting that Markdown doesn't support, so that the model receives no HTML. */
export function stripNonMarkdown<T extends RichTextNode>(node: T): T {
  const { attrs, marks, content, ...rest } = node
  const names = markdownAttributes[node.type] ?? []
  return {
    ...rest,
    attrs: Object.fromEntries(names.map((name) => [name, attrs?.[name]])),
    ...(marks && { marks: marks.filter(isMarkdownMark) }),
    ...(content && { content: content.map(stripNonMarkdown) }),
  } as T
}

const isMarkdownMark = ({ type }: RichTextMark) => markdownMarks.has(type)

/** `sent` is the Markdown sent to the model, parsed like the answer. */
export function mergeAnswer(
  original: RichTextDocument,
  sent: RichTextDocument,
  answer: RichTextDocument,
): RichTextDocument {
  // Compares whole documents, so a placeholder that the answer moved to another block doesn't
  // count as omitted and isn't added twice.
  const answeredPlaceholders = findPlaceholders(answer)
  const omitted = new Set([...findPlaceholders(sent)].filter((mark) => !answeredPlaceholders.has(mark)))
  return {
    ...original,
    content: mergeNodes(original.content ?? [], sent.content ?? [], answer.content ?? [], omitted),
  }
}

/**
 * `match` returns null without a hit, which makes an empty set.
 */
const findPlaceholders = (node: RichTextNode) => new Set(JSON.stringify(node).match(placeholderPattern))

type Nodes = readonly RichTextNode[]

/** `omitted`: placeholders that the model left out. They are kept in their lines. */
type MergeNodes = (original: Nodes, sent: Nodes, answer: Nodes, omitted: ReadonlySet<string>) => RichTextNode[]

const mergeNodes: MergeNodes = (original, sent, answer, omitted) => {
  if (isSameJson(sent, answer)) return [...original]
  const originals = new Map<RichTextNode | undefined, RichTextNode>()
  /** Empty paragraphs, which Markdown doesn't support, by the preceding block. */
  const lostInMarkdown = new Map<RichTextNode | undefined, RichTextNode[]>()
  let before: RichTextNode | undefined
  // An empty original block without a counterpart is remembered by its position. One with text
  // means that the versions don't line up, and the answer is used as it is.
  for (const [block, counterpart] of pairBlocks(original, sent)) {
    if (counterpart) before = counterpart
    if (block && counterpart) originals.set(counterpart, block)
    else if (block && getNormalizedText(block)) return [...answer]
    else if (block) lostInMarkdown.set(before, [...(lostInMarkdown.get(before) ?? []), block])
  }
  const merged = [...(lostInMarkdown.get(undefined) ?? [])]
  for (const [old, next] of pairBlocks(sent, answer)) {
    const block = originals.get(old)
    if (next) merged.push(old && block ? mergeBlock(block, old, next, omitted) : next)
    else if (old && isProse(old)) {
      // Placeholders of a dropped paragraph get a paragraph of their own in its place, unless the
      // answer uses them elsewhere.
      const missing = [...findPlaceholders(old)].filter((mark) => omitted.has(mark))
      if (missing.length > 0) merged.push({ type: 'paragraph', content: [{ type: 'text', text: missing.join('') }] })
    }
    if (old) merged.push(...(lostInMarkdown.get(old) ?? []))
  }
  return merged
}

function mergeBlock(
  original: RichTextNode,
  sent: RichTextNode,
  answer: RichTextNode,
  omitted: ReadonlySet<string>,
): RichTextNode {
  if (isSameJson(sent, answer)) return original
  const { type, attrs } = answer
  const areBothProse = isProse(original) && isProse(answer)
  // A paragraph that becomes a heading can keep its formatting. Other changes of type, such as a
  // paragraph to a list, alter the structure of the content, so there is nothing to match.
  if (original.type !== type && !areBothProse) return answer
  const answeredAttributes = (markdownAttributes[type] ?? []).map((name) => [name, attrs?.[name]])
  // Later entries win. If a centered heading of level 2 is answered with level 3, the level comes
  // from the answer and the alignment from the original.
  const node = {
    ...answer,
    attrs: { ...attrs, ...getSupportedAttributes(original, type), ...Object.fromEntries(answeredAttributes) },
  }
  if (!answer.content || type === 'codeBlock') return node
  const mergeContent = areBothProse ? mergeInlineNodes : mergeNodes
  return { ...node, content: mergeContent(original.content ?? [], sent.content ?? [], answer.content, omitted) }
}

const isProse = ({ type }: RichTextNode) => type === 'paragraph' || type === 'heading'

function getSupportedAttributes({ attrs = {} }: RichTextNode, type: string): { [k: string]: unknown } {
  const supported = nodeKindOf(type)?.attributes ?? {}
  return Object.fromEntries(Object.entries(attrs).filter(([name]) => name in supported))
}

type Pair<T> = readonly [before: T | undefined, after: T | undefined]

/** Pairs equal blocks, and between them the most similar ones. */
function pairBlocks(before: Nodes, after: Nodes): Pair<RichTextNode>[] {
  // Keys contain neither marks nor attributes: a heading whose level alone changed counts as equal
  // here, and mergeBlock finds the change.
  const textKeys = new Map([...before, ...after].map((node) => [node, `${node.type} ${getNormalizedText(node)}`]))
  const isSame = (one: RichTextNode, other: RichTextNode) => textKeys.get(one) === textKeys.get(other)
  return diffRanges(before, after, isSame).flatMap(({ same, removed, added }): Pair<RichTextNode>[] => {
    if (same) return same
    const pairs: Pair<RichTextNode>[] = []
    const remaining = [...removed]
    for (const [index, node] of added.entries()) {
      // Once equal numbers of old and new blocks are left, they are paired in order even without a
      // common word, so a fully rewritten paragraph keeps its alignment.
      const isOneToOne = remaining.length === added.length - index
      const similarities = remaining.map((old) => getSimilarity(old, node))
      const closest = isOneToOne ? 0 : similarities.indexOf(Math.max(...similarities))
      const isPair = closest >= 0 && (isOneToOne || (similarities[closest] ?? 0) > 0.3)
      // Old blocks before the chosen one count as removed, so pairs never cross. With A, B, C and
      // a new block similar to B, A is removed and C is left for the next block.
      const taken = isPair ? remaining.splice(0, closest + 1) : []
      const counterpart = taken.pop()
      pairs.push(...taken.map((old) => [old, undefined] as const), [counterpart, node])
    }
    return [...pairs, ...remaining.map((old) => [old, undefined] as const)]
  })
}

/** The share of common words of two blocks, from 0 to 1. */
function getSimilarity(one: RichTextNode, other: RichTextNode): number {
  const [words, others] = [one, other].map(
    (node) =>
      new Set(
        getNormalizedText(node)
          .match(wordPattern)
          ?.filter((word) => word.trim()),
      ),
  ) as [Set<string>, Set<string>]
  const shared = [...words].filter((word) => others.has(word)).length
  // Dividing by the smaller block gives 1 for a short block contained in a longer one. One common
  // word in blocks of 3 and 5 words gives 0.33, just enough for pairBlocks.
  return shared / Math.max(1, Math.min(words.size, others.size))
}

/** The text of a node with normalized whitespace, which Markdown may change. */
function getNormalizedText({ type, text, attrs, content }: RichTextNode): string {
  const own = text ?? (type === 'hardBreak' ? '' : leafText(type, attrs))
  return own.replace(/\s+/g, ' ').trim() + (content ?? []).map(getNormalizedText).join('')
}

interface DiffRange<T> {
  /** Equal elements. Without it, `removed` was replaced by `added`. */
  same?: (readonly [T, T])[]
  removed: T[]
  added: T[]
}

function diffRanges<T>(
  before: readonly T[],
  after: readonly T[],
  comparator: (one: T, other: T) => boolean,
): DiffRange<T>[] {
  const ranges: DiffRange<T>[] = []
  let [beforeIndex, afterIndex] = [0, 0]
  for (const { added, removed, value } of diffArrays([...before], [...after], { comparator })) {
    const { length } = value
    if (!added && !removed) {
      // Elements that the comparator calls equal may be different objects, so both are read by
      // index; `value` has only one of them.
      const same = value.map((_, index) => [before[beforeIndex + index], after[afterIndex + index]] as [T, T])
      ranges.push({ same, removed: [], added: [] })
    } else {
      // Adjacent removed and added parts share a range. Equal and changed ranges therefore
      // alternate, which mergeInlineNodes needs to find the word after a change.
      if (ranges.length === 0 || ranges.at(-1)?.same) ranges.push({ removed: [], added: [] })
      const current = ranges.at(-1) as DiffRange<T>
      if (added) current.added.push(...after.slice(afterIndex, afterIndex + length))
      else current.removed.push(...before.slice(beforeIndex, beforeIndex + length))
    }
    if (!added) beforeIndex += length
    if (!removed) afterIndex += length
  }
  return ranges
}

/** A word, whitespace or an inline object. Parts of a word may have different formatting. */
interface Word {
  key: string
  parts: RichTextNode[]
}

const mergeInlineNodes: MergeNodes = (original, sent, answer, omitted) => {
  const [words, old, next] = [original, sent, answer].map(splitWords) as [Word[], Word[], Word[]]
  const isSame = (one: Word, other: Word) => one.key === other.key
  const originals = new Map<Word | undefined, Word>()
  /** Whitespace lost in Markdown, by the preceding word. */
  const lostInMarkdown = new Map<Word | undefined, Word[]>()
  let before: Word | undefined
  for (const { same, removed, added } of diffRanges(words, old, isSame)) {
    for (const [word, counterpart] of same ?? []) {
      originals.set(counterpart, word)
      before = counterpart
    }
    // Only whitespace may differ between original and sent. Otherwise, words can't be traced back,
    // and the answer keeps its own formatting.
    if (added.some(({ key }) => key !== ' ') || removed.some(({ key }) => key !== ' ')) return [...answer]
    if (removed.length > 0) lostInMarkdown.set(before, removed)
  }

  // Brings back attributes such as `rel` by the address of the link. If several links share an
  // address, the last one wins.
  const links = new Map(
    original.flatMap(({ marks = [] }) =>
      marks.flatMap((mark) => (mark.type === 'link' ? [[mark.attrs?.href, mark]] : [])),
    ),
  )

  function restoreLinkAttributes(marks: readonly RichTextMark[] = []): RichTextMark[] {
    return marks.map((mark) => (mark.type === 'link' ? (links.get(mark.attrs?.href) ?? mark) : mark))
  }

  // Has one list per part, because the color may change within a word.
  function getExtraMarks(word: Word | undefined): RichTextMark[][] | undefined {
    return word?.parts.map(({ marks = [] }) => marks.filter((mark) => !isMarkdownMark(mark)))
  }

  function addMarks(word: Word, marks: readonly RichTextMark[]) {
    return word.parts.map((part) => {
      const own = restoreLinkAttributes(part.marks)
      return { ...part, marks: [...own, ...marks.filter(({ type }) => own.every((mark) => mark.type !== type))] }
    })
  }

  const parts = (lostInMarkdown.get(undefined) ?? []).flatMap(({ parts }) => parts)
  let last: Word | undefined
  const ranges = diffRanges(old, next, isSame)
  for (const [index, { same, removed, added }] of ranges.entries()) {
    for (const [word, counterpart] of same ?? []) {
      last = originals.get(word)
      // An untouched word gets its original parts back, including the exact number of spaces.
      // Otherwise, the answered parts get the extra marks common to all original parts: a red word
      // made bold stays red, but one that is half red and half blue loses both colors.
      const isUntouched = isSameJson(word.parts.map(getMarkdownFormat), counterpart.parts.map(getMarkdownFormat))
      parts.push(...(last && isUntouched ? last.parts : addMarks(counterpart, sharedMarks(getExtraMarks(last) ?? []))))
      parts.push(...(lostInMarkdown.get(word) ?? []).flatMap(({ parts }) => parts))
    }
    parts.push(...removed.filter(({ key }) => omitted.has(key)).flatMap(({ parts }) => parts))
    // Deleted words without a replacement also lose the whitespace remembered behind them, which
    // is only added below.
    if (added.length === 0) continue
    // New words get the formatting of the replaced words, or otherwise that common to both neighbors.
    const replaced = removed.filter(({ key }) => key !== ' ').map((word) => originals.get(word))
    // A missing neighbor counts as unformatted. A word added between two yellow words becomes
    // yellow, but not one added at the start or end of the text.
    const formatSources = replaced.length > 0 ? replaced : [last, originals.get(ranges[index + 1]?.same?.[0]?.[0])]
    const marks = sharedMarks(formatSources.flatMap((word) => getExtraMarks(word) ?? [[]]))
    parts.push(...added.flatMap((word) => addMarks(word, marks)))
    parts.push(...removed.flatMap((word) => lostInMarkdown.get(word) ?? []).flatMap(({ parts }) => parts))
  }
  return joinTextNodes(parts)
}

function getMarkdownFormat({ text, marks = [] }: RichTextNode): (string | unknown[][] | undefined)[] {
  return [text?.replace(/\s+/g, ' '), marks.map(({ type, attrs }) => [type, attrs?.href])]
}

function sharedMarks([first = [], ...others]: readonly (readonly RichTextMark[])[]): RichTextMark[] {
  return first.filter((mark) => others.every((marks) => marks.some((other) => isSameJson(mark, other))))
}

function splitWords(nodes: Nodes): Word[] {
  const isText = ({ type }: RichTextNode) => type === 'text'
  // An object is represented by one character, matching the length of 1 that is counted for it
  // below.
  const text = nodes.map((node) => (isText(node) ? node.text : '\ufffc')).join('')
  const words: Word[] = []
  let [index, offset] = [0, 0]
  for (const [word] of text.matchAll(wordPattern)) {
    const parts: RichTextNode[] = []
    // Collects a word from as many nodes as it spans: "season" with "sea" in red and "son" in
    // yellow takes 3 characters from each and has two parts, but one key.
    for (let remainingLength = word.length; remainingLength > 0; ) {
      const node = nodes[index] as RichTextNode
      const length = isText(node) ? (node.text ?? '').length : 1
      const taken = Math.min(remainingLength, length - offset)
      parts.push(isText(node) ? { ...node, text: (node.text ?? '').slice(offset, offset + taken) } : node)
      remainingLength -= taken
      offset += taken
      if (offset < length) continue
      index += 1
      offset = 0
    }
    const [first] = parts
    const isObject = first !== undefined && !isText(first)
    words.push({
      key: isObject ? `${first.type} ${leafText(first.type, first.attrs)}` : word.trim() || ' ',
      parts,
    })
  }
  return words
}

function joinTextNodes(parts: Nodes): RichTextNode[] {
  const joined: RichTextNode[] = []
  for (const part of parts) {
    const last = joined.at(-1)
    const isSame = last?.type === 'text' && part.type === 'text' && haveSameMarks(last.marks, part.marks)
    // Creates a new node, because `last` may belong to the original.
    if (isSame) joined[joined.length - 1] = { ...last, text: `${last.text}${part.text}` }
    else joined.push(part)
  }
  return joined
}

/**
 * Ignores the order, since addMarks places extra marks behind those of the answer.
 */
function haveSameMarks(one: readonly RichTextMark[] = [], other: readonly RichTextMark[] = []): boolean {
  return one.length === other.length && one.every((mark) => other.some((counterpart) => isSameJson(mark, counterpart)))
}
