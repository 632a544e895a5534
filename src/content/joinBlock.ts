import { replacedStretch } from '@/lib/replacedStretch'
import { wordChanges } from '@/lib/textChanges'
import type { RichTextMark, RichTextNode } from './formats'
import { inEditorForm } from './richTextPatch/editorForm'
import { isSameJson } from './richTextPatch/isSameJson'

/* What two writers made of one block. */

const exchangeable = new Set(['paragraph', 'heading'])
const signs = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+|\S/gu
const words = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+/gu

/** As the editor writes them one behind the other. */
export const markOrder = ['link', 'textStyle', 'bold', 'italic', 'strike', 'underline', 'code', 'highlight']

export const isTextLine = ({ type }: RichTextNode) => exchangeable.has(type)

type Node = RichTextNode | undefined

/** A block that holds no other blocks. null: both changed the same of it. */
export function joinLeaf(base: Node, own: RichTextNode, other: RichTextNode): RichTextNode | null {
  if (isSameJson(own, other) || isSameJson(base, other)) return own
  if (isSameJson(base, own)) return other
  if (!base) return null
  // One may have changed its words, and the other made a heading of it.
  const types = new Set([base.type, own.type, other.type])
  const isText = !!(base.content || own.content || other.content)
  if (!isText || (types.size > 1 && ![base, own, other].every(isTextLine))) return null
  const content = joinContent(base, own, other)
  return content && withContent(joinShell(base, own, other), content)
}

/** The words of whoever has changed them, and the looks that the other has given to what was there. null: both wrote. */
function joinContent(base: RichTextNode, own: RichTextNode, other: RichTextNode): RichTextNode[] | null {
  if (isSameJson(base.content, own.content)) return other.content ?? []
  if (isSameJson(base.content, other.content) || isSameJson(own.content, other.content)) return own.content ?? []
  const isOthers = saysSame(base, own)
  if (!isOthers && !saysSame(base, other) && !saysSame(own, other)) return null
  const written = isOthers ? other : own
  const places = followLetters(textOf(base), textOf(written))
  const before = lettersOf(base)
  const writers = [own, other].map((node) => ({ letters: lettersOf(node), isWritten: saysSame(node, written) }))
  return lettersOf(written).map((letter, index) => {
    const place = places[index] ?? -1
    const [mine, theirs] = writers.map(({ letters, isWritten }) => letters[isWritten ? index : place] ?? letter)
    return inEditorForm({ ...letter, marks: joinMarks(before[place]?.marks, mine?.marks, theirs?.marks) })
  })
}

function joinMarks(base: RichTextMark[] = [], own: RichTextMark[] = [], other: RichTextMark[] = []): RichTextMark[] {
  const types = new Set([...markOrder, ...[...own, ...other].map(({ type }) => type).sort()])
  return [...types].flatMap((name) => {
    const [old, mine, theirs] = [base, own, other].map((marks) => marks.find(({ type }) => type === name))
    // One may have changed the color, and the other the size.
    const joined = mine && theirs ? joinShell(old, mine, theirs) : joinValue(old, mine, theirs)
    return (joined as RichTextMark | undefined) ?? []
  })
}

/** Whether two lines differ in nothing but their looks. */
export function saysSame(one: RichTextNode, other: RichTextNode): boolean {
  const thingsOf = ({ content = [] }: RichTextNode) =>
    content.flatMap(({ marks: _, ...node }) => (node.text === undefined ? [node] : []))
  return textOf(one) === textOf(other) && isSameJson(thingsOf(one), thingsOf(other))
}

/** Pictures, formulas and breaks count as one letter each. */
export const textOf = ({ content = [] }: RichTextNode) => content.map(({ text }) => text ?? '\ufffc').join('')

const lettersOf = ({ content = [] }: RichTextNode): RichTextNode[] =>
  content.flatMap((node) => node.text?.split('').map((text) => ({ ...node, text })) ?? [node])

/** Where each letter of a text has stood before. */
function followLetters(before: string, text: string): (number | undefined)[] {
  const places: (number | undefined)[] = []
  let at = 0
  function keepTo(end: number): void {
    for (; at < end; at += 1) places.push(at)
  }
  for (const { from, to, insert } of wordChanges(before, text)) {
    const inWord = replacedStretch(before.slice(from, to), insert)
    keepTo(from + inWord.from)
    for (const _ of inWord.insert.split('')) places.push(undefined)
    at = from + inWord.to
  }
  keepTo(before.length)
  return places
}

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
export function joinShell(base: Node, own: Node, other: Node): RichTextNode {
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
