import { diffArrays } from 'diff/lib/diff/array.js'
import type { RichTextDocument, RichTextMark, RichTextNode } from '@/content/formats'
import { leafText, nodeKindOf } from '@/content/nodeKinds'
import { isSameJson } from '@/content/richTextPatch/isSameJson'

/*
 * Applies the answer of a model to rich text. Models read and write Markdown, which supports less formatting. Therefore, only
 * the differences between the Markdown sent and the answer are applied; everything else is kept from the original.
 */

const spokenMarks = new Set(['bold', 'italic', 'strike', 'code', 'link'])
const spokenAttributes: Record<string, readonly string[]> = {
  heading: ['level'],
  codeBlock: ['language'],
  orderedList: ['start'],
  taskItem: ['checked'],
  mathInline: ['latex'],
  mathBlock: ['latex'],
}

export const placeholderPattern = /⟦\d+⟧/g
const wordPattern = /⟦\d+⟧|\s+|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{M}\p{N}_]+|./gsu

/** Removes formatting that Markdown doesn't support, so that the model receives no HTML. */
export function stripNonMarkdown<T extends RichTextNode>(node: T): T {
  const { attrs, marks, content, ...rest } = node
  const names = spokenAttributes[node.type] ?? []
  return {
    ...rest,
    attrs: Object.fromEntries(names.map((name) => [name, attrs?.[name]])),
    ...(marks && { marks: marks.filter(isSpoken) }),
    ...(content && { content: content.map(stripNonMarkdown) }),
  } as T
}

const isSpoken = ({ type }: RichTextMark) => spokenMarks.has(type)

/** `shown` is the Markdown sent to the model, parsed like the answer. */
export function mergeAnswer(
  original: RichTextDocument,
  shown: RichTextDocument,
  answer: RichTextDocument,
): RichTextDocument {
  const answered = marksIn(answer)
  const left = new Set([...marksIn(shown)].filter((mark) => !answered.has(mark)))
  return { ...original, content: joinBlocks(original.content ?? [], shown.content ?? [], answer.content ?? [], left) }
}

const marksIn = (node: RichTextNode) => new Set(JSON.stringify(node).match(placeholderPattern))

type Nodes = readonly RichTextNode[]

/** `left` contains placeholders omitted by the model, which are kept in their lines. */
type Join = (original: Nodes, shown: Nodes, answer: Nodes, left: ReadonlySet<string>) => RichTextNode[]

const joinBlocks: Join = (original, shown, answer, left) => {
  if (isSameJson(shown, answer)) return [...original]
  const originals = new Map<RichTextNode | undefined, RichTextNode>()
  /** Empty paragraphs, which Markdown doesn't support, by the preceding block. */
  const unseen = new Map<RichTextNode | undefined, RichTextNode[]>()
  let before: RichTextNode | undefined
  for (const [block, counterpart] of pairBlocks(original, shown)) {
    if (counterpart) before = counterpart
    if (block && counterpart) originals.set(counterpart, block)
    else if (block && wordsOf(block)) return [...answer]
    else if (block) unseen.set(before, [...(unseen.get(before) ?? []), block])
  }
  const joined = [...(unseen.get(undefined) ?? [])]
  for (const [old, next] of pairBlocks(shown, answer)) {
    const block = originals.get(old)
    if (next) joined.push(old && block ? joinBlock(block, old, next, left) : next)
    else if (old && isProse(old)) {
      const marks = [...marksIn(old)].filter((mark) => left.has(mark))
      if (marks.length > 0) joined.push({ type: 'paragraph', content: [{ type: 'text', text: marks.join('') }] })
    }
    if (old) joined.push(...(unseen.get(old) ?? []))
  }
  return joined
}

function joinBlock(
  original: RichTextNode,
  shown: RichTextNode,
  answer: RichTextNode,
  left: ReadonlySet<string>,
): RichTextNode {
  if (isSameJson(shown, answer)) return original
  const { type, attrs } = answer
  const isLine = isProse(original) && isProse(answer)
  if (original.type !== type && !isLine) return answer
  const spoken = (spokenAttributes[type] ?? []).map((name) => [name, attrs?.[name]])
  const node = { ...answer, attrs: { ...attrs, ...sharedAttributes(original, type), ...Object.fromEntries(spoken) } }
  if (!answer.content || type === 'codeBlock') return node
  const join = isLine ? joinLine : joinBlocks
  return { ...node, content: join(original.content ?? [], shown.content ?? [], answer.content, left) }
}

const isProse = ({ type }: RichTextNode) => type === 'paragraph' || type === 'heading'

function sharedAttributes({ attrs = {} }: RichTextNode, type: string): { [k: string]: unknown } {
  const known = nodeKindOf(type)?.attributes ?? {}
  return Object.fromEntries(Object.entries(attrs).filter(([name]) => name in known))
}

type Pair<T> = readonly [before: T | undefined, after: T | undefined]

/** Pairs equal blocks, and between them the most similar ones. */
function pairBlocks(before: Nodes, after: Nodes): Pair<RichTextNode>[] {
  const sayings = new Map([...before, ...after].map((node) => [node, `${node.type} ${wordsOf(node)}`]))
  const isSame = (one: RichTextNode, other: RichTextNode) => sayings.get(one) === sayings.get(other)
  return stretches(before, after, isSame).flatMap(({ same, removed, added }): Pair<RichTextNode>[] => {
    if (same) return same
    const pairs: Pair<RichTextNode>[] = []
    const left = [...removed]
    for (const [at, node] of added.entries()) {
      const isEven = left.length === added.length - at
      const likeness = left.map((old) => alike(old, node))
      const closest = isEven ? 0 : likeness.indexOf(Math.max(...likeness))
      const isPair = closest >= 0 && (isEven || (likeness[closest] ?? 0) > 0.3)
      const taken = isPair ? left.splice(0, closest + 1) : []
      const counterpart = taken.pop()
      pairs.push(...taken.map((old) => [old, undefined] as const), [counterpart, node])
    }
    return [...pairs, ...left.map((old) => [old, undefined] as const)]
  })
}

/** The share of common words of two blocks, from 0 to 1. */
function alike(one: RichTextNode, other: RichTextNode): number {
  const [words, others] = [one, other].map(
    (node) =>
      new Set(
        wordsOf(node)
          .match(wordPattern)
          ?.filter((word) => word.trim()),
      ),
  ) as [Set<string>, Set<string>]
  const shared = [...words].filter((word) => others.has(word)).length
  return shared / Math.max(1, Math.min(words.size, others.size))
}

/** The text of a node with normalized whitespace, which Markdown may change. */
function wordsOf({ type, text, attrs, content }: RichTextNode): string {
  const own = text ?? (type === 'hardBreak' ? '' : leafText(type, attrs))
  return own.replace(/\s+/g, ' ').trim() + (content ?? []).map(wordsOf).join('')
}

interface Stretch<T> {
  /** Equal elements. Without it, `removed` was replaced by `added`. */
  same?: (readonly [T, T])[]
  removed: T[]
  added: T[]
}

function stretches<T>(
  before: readonly T[],
  after: readonly T[],
  comparator: (one: T, other: T) => boolean,
): Stretch<T>[] {
  const found: Stretch<T>[] = []
  let [at, next] = [0, 0]
  for (const { added, removed, value } of diffArrays([...before], [...after], { comparator })) {
    const { length } = value
    if (!added && !removed) {
      const same = value.map((_, index) => [before[at + index], after[next + index]] as [T, T])
      found.push({ same, removed: [], added: [] })
    } else {
      if (found.length === 0 || found.at(-1)?.same) found.push({ removed: [], added: [] })
      const open = found.at(-1) as Stretch<T>
      if (added) open.added.push(...after.slice(next, next + length))
      else open.removed.push(...before.slice(at, at + length))
    }
    if (!added) at += length
    if (!removed) next += length
  }
  return found
}

/** A word, whitespace or an inline object. Parts of a word may have different formatting. */
interface Word {
  key: string
  parts: RichTextNode[]
}

const joinLine: Join = (original, shown, answer, left) => {
  const [words, old, next] = [original, shown, answer].map(wordsIn) as [Word[], Word[], Word[]]
  const isSame = (one: Word, other: Word) => one.key === other.key
  const originals = new Map<Word | undefined, Word>()
  /** Whitespace lost in Markdown, by the preceding word. */
  const unseen = new Map<Word | undefined, Word[]>()
  let before: Word | undefined
  for (const { same, removed, added } of stretches(words, old, isSame)) {
    for (const [word, counterpart] of same ?? []) {
      originals.set(counterpart, word)
      before = counterpart
    }
    if (added.some(({ key }) => key !== ' ') || removed.some(({ key }) => key !== ' ')) return [...answer]
    if (removed.length > 0) unseen.set(before, removed)
  }

  const links = new Map(
    original.flatMap(({ marks = [] }) =>
      marks.flatMap((mark) => (mark.type === 'link' ? [[mark.attrs?.href, mark]] : [])),
    ),
  )

  function withKnownLinks(marks: readonly RichTextMark[] = []): RichTextMark[] {
    return marks.map((mark) => (mark.type === 'link' ? (links.get(mark.attrs?.href) ?? mark) : mark))
  }

  function unspoken(word: Word | undefined): RichTextMark[][] | undefined {
    return word?.parts.map(({ marks = [] }) => marks.filter((mark) => !isSpoken(mark)))
  }

  function dressed(word: Word, marks: readonly RichTextMark[]) {
    return word.parts.map((part) => {
      const own = withKnownLinks(part.marks)
      return { ...part, marks: [...own, ...marks.filter(({ type }) => own.every((mark) => mark.type !== type))] }
    })
  }

  const parts = (unseen.get(undefined) ?? []).flatMap(({ parts }) => parts)
  let last: Word | undefined
  const changed = stretches(old, next, isSame)
  for (const [at, { same, removed, added }] of changed.entries()) {
    for (const [word, counterpart] of same ?? []) {
      last = originals.get(word)
      const isUntouched = isSameJson(word.parts.map(lookOf), counterpart.parts.map(lookOf))
      parts.push(...(last && isUntouched ? last.parts : dressed(counterpart, sharedMarks(unspoken(last) ?? []))))
      parts.push(...(unseen.get(word) ?? []).flatMap(({ parts }) => parts))
    }
    parts.push(...removed.filter(({ key }) => left.has(key)).flatMap(({ parts }) => parts))
    if (added.length === 0) continue
    // New words get the formatting of the replaced words, or otherwise that common to both neighbors.
    const replaced = removed.filter(({ key }) => key !== ' ').map((word) => originals.get(word))
    const models = replaced.length > 0 ? replaced : [last, originals.get(changed[at + 1]?.same?.[0]?.[0])]
    const marks = sharedMarks(models.flatMap((word) => unspoken(word) ?? [[]]))
    parts.push(...added.flatMap((word) => dressed(word, marks)))
    parts.push(...removed.flatMap((word) => unseen.get(word) ?? []).flatMap(({ parts }) => parts))
  }
  return joinParts(parts)
}

function lookOf({ text, marks = [] }: RichTextNode): (string | unknown[][] | undefined)[] {
  return [text?.replace(/\s+/g, ' '), marks.map(({ type, attrs }) => [type, attrs?.href])]
}

function sharedMarks([first = [], ...others]: readonly (readonly RichTextMark[])[]): RichTextMark[] {
  return first.filter((mark) => others.every((marks) => marks.some((other) => isSameJson(mark, other))))
}

function wordsIn(nodes: Nodes): Word[] {
  const isText = ({ type }: RichTextNode) => type === 'text'
  const text = nodes.map((node) => (isText(node) ? node.text : '\ufffc')).join('')
  const words: Word[] = []
  let [index, offset] = [0, 0]
  for (const [word] of text.matchAll(wordPattern)) {
    const parts: RichTextNode[] = []
    for (let left = word.length; left > 0; ) {
      const node = nodes[index] as RichTextNode
      const length = isText(node) ? (node.text ?? '').length : 1
      const taken = Math.min(left, length - offset)
      parts.push(isText(node) ? { ...node, text: (node.text ?? '').slice(offset, offset + taken) } : node)
      left -= taken
      offset += taken
      if (offset < length) continue
      index += 1
      offset = 0
    }
    const [first] = parts
    const isThing = first !== undefined && !isText(first)
    words.push({ key: isThing ? `${first.type} ${leafText(first.type, first.attrs)}` : word.trim() || ' ', parts })
  }
  return words
}

function joinParts(parts: Nodes): RichTextNode[] {
  const joined: RichTextNode[] = []
  for (const part of parts) {
    const last = joined.at(-1)
    const isSame = last?.type === 'text' && part.type === 'text' && haveSameMarks(last.marks, part.marks)
    if (isSame) joined[joined.length - 1] = { ...last, text: `${last.text}${part.text}` }
    else joined.push(part)
  }
  return joined
}

function haveSameMarks(one: readonly RichTextMark[] = [], other: readonly RichTextMark[] = []): boolean {
  return one.length === other.length && one.every((mark) => other.some((counterpart) => isSameJson(mark, counterpart)))
}
