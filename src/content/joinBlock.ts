import type { RichTextNode } from './formats'
import { isSameJson } from './richTextPatch/isSameJson'

/* What two writers made of one block. */

const exchangeable = new Set(['paragraph', 'heading'])
const signs = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+|\S/gu
const words = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+/gu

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
  const isOthers = isSameJson(base.content, own.content)
  if (!isOthers && !isSameJson(base.content, other.content) && !isSameJson(own.content, other.content)) return null
  const { content } = isOthers ? other : own
  return { ...joinShell(base, own, other), ...(content && { content }) }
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
