import { replacedRange } from '@/lib/replacedRange'
import { wordChanges } from '@/lib/textChanges'
import type { RichTextMark, RichTextNode } from './formats'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isSameJson } from './richTextPatch/isSameJson'

/* What two writers made of one block. */

const exchangeable = new Set(['paragraph', 'heading'])
const signs = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+|\S/gu
const thingSign = '\ufffc'
/** From here on signs have no meaning of their own, so that texts have none of them. */
const firstOwnSign = 0xe000
const words = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+/gu

/** As the editor writes them one behind the other. */
export const markOrder = ['link', 'textStyle', 'bold', 'italic', 'strike', 'underline', 'code', 'highlight']

export const isTextLine = ({ type }: RichTextNode) => exchangeable.has(type)

type Node = RichTextNode | undefined

/** A block that holds no other blocks. null: both changed the same of it. */
export function mergeBlock(begun: Node, own: RichTextNode, other: RichTextNode): RichTextNode | null {
  const base = begun ?? begunFootnote(own)
  if (isSameJson(own, other) || isSameJson(base, other)) return own
  if (isSameJson(base, own)) return other
  if (!base) return null
  // One may have changed its words, and the other made a heading of it.
  const types = new Set([base.type, own.type, other.type])
  const isText = !!(base.content || own.content || other.content)
  if (!isText || (types.size > 1 && ![base, own, other].every(isTextLine))) return null
  const content = joinContent(base, own, other)
  return content && withContent(mergeBlockAttributes(base, own, other), content)
}

/** A new footnote is saved before anything is written in it. */
export const begunFootnote = (node: RichTextNode): Node =>
  node.type === 'footnoteDefinition' ? { ...node, attrs: { ...node.attrs, content: '' } } : undefined

/**
 * What each has written, with the looks, sizes and the like that the other has given to what was there. Where both wrote, one
 * has only replaced words, or put in a picture or the like, and the other wrote elsewhere in the line. null: nobody could
 * tell what belongs there.
 */
function joinContent(base: RichTextNode, own: RichTextNode, other: RichTextNode): RichTextNode[] | null {
  if (isSameJson(base.content, own.content)) return other.content ?? []
  if (isSameJson(base.content, other.content) || isSameJson(own.content, other.content)) return own.content ?? []
  if (isEachLonger(textOf(base), textOf(own), textOf(other))) return null
  const before = lettersOf(base)
  const [mine, theirs] = [own, other].map((line) => readRevision(before, lettersOf(line))) as [Revision, Revision]
  const [onlyMine, onlyTheirs] = [
    mine.edits.filter((edit) => !findTwin(edit, theirs)),
    theirs.edits.filter((edit) => !findTwin(edit, mine)),
  ]
  if (onlyMine.length > 0 && onlyTheirs.length > 0) {
    if (!onlyMine.every(isCorrection) && !onlyTheirs.every(isCorrection)) return null
    const text = before.map(({ text = ' ' }) => text).join('')
    if (onlyMine.some((edit) => onlyTheirs.some((next) => !areApart(text, edit, next)))) return null
  }
  const joined: RichTextNode[] = []
  let at = 0
  function keepTo(end: number): boolean {
    for (; at < end; at += 1) {
      const letter = joinLetter(before[at] as RichTextNode, mine.kept[at], theirs.kept[at])
      if (!letter) return false
      joined.push(letter)
    }
    return true
  }
  for (const edit of [...mine.edits, ...onlyTheirs].sort((one, next) => one.from - next.from)) {
    if (!keepTo(edit.from)) return null
    const twin = findTwin(edit, theirs)?.insert ?? edit.insert
    joined.push(
      ...edit.insert.map((letter, index) =>
        toCanonicalForm({ ...letter, marks: joinMarks([], letter.marks, twin[index]?.marks) }),
      ),
    )
    // What is gone takes its size along, but not if the other has just changed it.
    for (; at < edit.to; at += 1) {
      const [old, ...now] = [before[at], mine.kept[at], theirs.kept[at]]
      if (now.some((thing) => thing && !isSameThing(thing, old as RichTextNode))) return null
    }
  }
  return keepTo(before.length) ? joined : null
}

/** Most often both have only written something, each in one place. */
function isEachLonger(base: string, own: string, other: string): boolean {
  function isLonger(text: string): boolean {
    const { from, to, insert } = replacedRange(base, text)
    return text !== base && from === to && insert !== thingSign
  }
  return own !== other && isLonger(own) && isLonger(other)
}

/** What one writer has made of a line: each letter, picture, formula and break of the base that is still there, and all else. */
interface Revision {
  kept: (RichTextNode | undefined)[]
  edits: Edit[]
}

interface Edit {
  from: number
  to: number
  insert: RichTextNode[]
  /** The whole words, and what they are now. */
  words: { from: number; to: number; removed: string; insert: string }
}

function readRevision(before: readonly RichTextNode[], after: readonly RichTextNode[]): Revision {
  const [old, now] = spell(before, after, JSON.stringify)
  const [oldKinds, kinds] = spell(before, after, ({ type }) => type)
  const kept: Revision['kept'] = []
  const edits: Edit[] = []
  let [at, place] = [0, 0]
  function keepTo(end: number): void {
    for (; at < end; at += 1, place += 1) kept[at] = after[place]
  }
  for (const { from, to, insert } of wordChanges(old, now)) {
    keepTo(from)
    const end = place + insert.length
    // A picture that has another size, and a formula with other signs, are still the same.
    const removed = oldKinds.slice(from, to)
    const inWord = replacedRange(removed, kinds.slice(place, end))
    keepTo(from + inWord.from)
    const words = { from, to, removed, insert: kinds.slice(place - inWord.from, end) }
    const inserted = after.slice(place, place + inWord.insert.length)
    if (inWord.to > inWord.from || inserted.length > 0) {
      edits.push({ from: at, to: from + inWord.to, insert: inserted, words })
    }
    at = from + inWord.to
    place += inserted.length
    keepTo(to)
  }
  keepTo(before.length)
  return { kept, edits }
}

/** Both as texts, with one sign for each thing among the words. */
function spell(
  before: readonly RichTextNode[],
  after: readonly RichTextNode[],
  nameOf: (thing: RichTextNode) => string,
): [string, string] {
  const signs = new Map<string, string>()
  function signOf({ marks: _, ...thing }: RichTextNode): string {
    const name = nameOf(thing)
    const sign = signs.get(name) ?? String.fromCharCode(firstOwnSign + signs.size)
    signs.set(name, sign)
    return sign
  }
  const write = (letters: readonly RichTextNode[]) => letters.map((letter) => letter.text ?? signOf(letter)).join('')
  return [write(before), write(after)]
}

function findTwin({ from, to, insert }: Edit, { edits }: Revision): Edit | undefined {
  return edits.find(
    (edit) =>
      edit.from === from &&
      edit.to === to &&
      edit.insert.length === insert.length &&
      insert.every((letter, index) => isSameThing(letter, edit.insert[index] as RichTextNode)),
  )
}

/** Whether a line holds all that another one has changed, in one place. */
export function holdsChanges(base: RichTextNode, changed: RichTextNode, line: RichTextNode): boolean {
  const { insert } = replacedRange(textOf(base), textOf(changed))
  if (!insert.trim() || !textOf(line).includes(insert)) return false
  const before = lettersOf(base)
  const [{ edits }, now] = [changed, line].map((node) => readRevision(before, lettersOf(node))) as [Revision, Revision]
  return edits.length > 0 && edits.every((edit) => findTwin(edit, now))
}

/** Other words, or a picture, a footnote or the like among them. */
function isCorrection({ insert, words: { removed, insert: now } }: Edit): boolean {
  return removed.trim() ? !!now.trim() : insert.length === 1 && insert[0]?.text === undefined
}

/** Whether at least a word stands between them. */
function areApart(text: string, { words: one }: Edit, { words: next }: Edit): boolean {
  const between = one.from < next.from ? text.slice(one.to, next.from) : text.slice(next.to, one.from)
  return between.trim().length > 1
}

function isSameThing({ marks: _, ...one }: RichTextNode, { marks: __, ...other }: RichTextNode): boolean {
  return isSameJson(one, other)
}

/** null: both have changed the same picture or formula. undefined stands for a letter that one of them took away. */
function joinLetter(base: RichTextNode, own: RichTextNode = base, other: RichTextNode = base): RichTextNode | null {
  const marks = joinMarks(base.marks, own.marks, other.marks)
  const letter = isSameThing(base, other) || isSameThing(own, other) ? own : isSameThing(base, own) ? other : null
  return letter && toCanonicalForm({ ...letter, marks })
}

function joinMarks(base: RichTextMark[] = [], own: RichTextMark[] = [], other: RichTextMark[] = []): RichTextMark[] {
  const types = new Set([...markOrder, ...[...own, ...other].map(({ type }) => type).sort()])
  return [...types].flatMap((name) => {
    const [old, mine, theirs] = [base, own, other].map((marks) => marks.find(({ type }) => type === name))
    // One may have changed the color, and the other the size.
    const joined = mine && theirs ? mergeBlockAttributes(old, mine, theirs) : joinValue(old, mine, theirs)
    return (joined as RichTextMark | undefined) ?? []
  })
}

/** Whether two lines differ in nothing but their looks. */
export function hasSameContent(one: RichTextNode, other: RichTextNode): boolean {
  const thingsOf = ({ content = [] }: RichTextNode) =>
    content.flatMap(({ marks: _, ...node }) => (node.text === undefined ? [node] : []))
  return textOf(one) === textOf(other) && isSameJson(thingsOf(one), thingsOf(other))
}

/** Pictures, formulas and breaks count as one letter each. */
export const textOf = ({ content = [] }: RichTextNode) => content.map(({ text }) => text ?? thingSign).join('')

const lettersOf = ({ content = [] }: RichTextNode): RichTextNode[] =>
  content.flatMap((node) => node.text?.split('').map((text) => ({ ...node, text })) ?? [node])

/** Neighbours that look alike are one text, as in the editor. */
export function withContent({ content: _, ...line }: RichTextNode, parts: readonly RichTextNode[]): RichTextNode {
  const content: RichTextNode[] = []
  for (const node of parts) {
    const last = content.at(-1)
    if (last?.text !== undefined && node.text !== undefined && isSameJson(last.marks, node.marks)) {
      content[content.length - 1] = { ...last, text: last.text + node.text }
    } else content.push(node)
  }
  return { ...line, ...(content.length > 0 && { content }) }
}

/**
 * Kind and attributes of a block. They hold no words: where both changed the same attribute, one of the two is taken,
 * whoever asks.
 */
export function mergeBlockAttributes(base: Node, own: Node, other: Node): RichTextNode {
  const [mine, theirs] = [own ?? other ?? base, other ?? own ?? base] as [RichTextNode, RichTextNode]
  const type = joinValue(base?.type, mine.type, theirs.type) as string
  const names = new Set([...Object.keys(mine.attrs ?? {}), ...Object.keys(theirs.attrs ?? {})])
  if (names.size === 0) return { type }
  const attrs = [...names].map((name) => [
    name,
    joinValue(base?.attrs?.[name], mine.attrs?.[name], theirs.attrs?.[name]),
  ])
  return { type, attrs: Object.fromEntries(attrs) }
}

function joinValue(base: unknown, own: unknown, other: unknown): unknown {
  if (isSameJson(own, other) || isSameJson(base, other)) return own
  if (isSameJson(base, own)) return other
  return (JSON.stringify(own) ?? '') > (JSON.stringify(other) ?? '') ? own : other
}

/** The words of a block, also those that a formula or a footnote keeps in an attribute. Signs count each for itself. */
export function wordsOf(node: RichTextNode): string[] {
  const { latex, content: note } = node.attrs ?? {}
  const own = [node.text, latex, note].filter((text) => typeof text === 'string').join(' ')
  return [...(own.match(words) ?? []), ...(node.content ?? []).flatMap(wordsOf)]
}

/** Whether it says or shows anything. */
export function isBlank({ type, text, content }: RichTextNode): boolean {
  if (text) return false
  return content ? content.every(isBlank) : type === 'paragraph' || type === 'heading'
}

/** All that a line shows: words and signs with their marks, pictures, formulas and breaks. */
export function signsOf({ content = [] }: RichTextNode): string[] {
  return content.flatMap(({ text, marks = [], ...node }) => {
    const look = JSON.stringify(marks)
    return text === undefined ? JSON.stringify(node) : (text.match(signs) ?? []).map((sign) => look + sign)
  })
}
