import { replacedRange } from '@/lib/replacedRange'
import { wordChanges } from '@/lib/textChanges'
import type { RichTextMark, RichTextNode } from './formats'
import { toCanonicalForm } from './richTextPatch/canonicalForm'
import { isSameJson } from './richTextPatch/isSameJson'

const textBlockTypes = new Set(['paragraph', 'heading'])
const tokenPattern = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+|\S/gu
const objectCharacter = '\ufffc'
/** Start of the Unicode private use area, which texts don't contain. */
const firstPrivateCharacter = 0xe000
const wordPattern = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+/gu

export const markOrder = ['link', 'textStyle', 'bold', 'italic', 'strike', 'underline', 'code', 'highlight']

export const isTextLine = ({ type }: RichTextNode) => textBlockTypes.has(type)

type MaybeNode = RichTextNode | undefined

/** Merges two versions of a block without child blocks. Returns null if both changed the same content. */
export function mergeBlock(savedBase: MaybeNode, own: RichTextNode, other: RichTextNode): RichTextNode | null {
  const base = savedBase ?? emptyFootnote(own)
  if (isSameJson(own, other) || isSameJson(base, other)) return own
  if (isSameJson(base, own)) return other
  if (!base) return null
  // One user may have changed the text, and the other the type.
  const types = new Set([base.type, own.type, other.type])
  const hasContent = !!(base.content || own.content || other.content)
  if (!hasContent || (types.size > 1 && ![base, own, other].every(isTextLine))) return null
  const content = mergeContent(base, own, other)
  return content && withContent(mergeBlockAttributes(base, own, other), content)
}

/** The merge base of a new footnote: the first save contains it without text. */
export const emptyFootnote = (node: RichTextNode): MaybeNode =>
  node.type === 'footnoteDefinition' ? { ...node, attrs: { ...node.attrs, content: '' } } : undefined

/**
 * Merges the inline content, such as the text of one version and the formatting and image sizes of the other. If both
 * changed the text, one must only have replaced words or inserted an object, and the other must have edited elsewhere
 * in the line. Returns null otherwise.
 */
function mergeContent(base: RichTextNode, own: RichTextNode, other: RichTextNode): RichTextNode[] | null {
  if (isSameJson(base.content, own.content)) return other.content ?? []
  if (isSameJson(base.content, other.content) || isSameJson(own.content, other.content)) return own.content ?? []
  if (haveBothInserted(textOf(base), textOf(own), textOf(other))) return null
  const baseChars = charactersOf(base)
  const [mine, theirs] = [own, other].map((line) => readRevision(baseChars, charactersOf(line))) as [Revision, Revision]
  const [onlyMine, onlyTheirs] = [
    mine.edits.filter((edit) => !findSameEdit(edit, theirs)),
    theirs.edits.filter((edit) => !findSameEdit(edit, mine)),
  ]
  if (onlyMine.length > 0 && onlyTheirs.length > 0) {
    if (!onlyMine.every(isCorrection) && !onlyTheirs.every(isCorrection)) return null
    const text = baseChars.map(({ text = ' ' }) => text).join('')
    if (onlyMine.some((edit) => onlyTheirs.some((next) => !areSeparated(text, edit, next)))) return null
  }
  const merged: RichTextNode[] = []
  let pos = 0
  function mergeUntil(end: number): boolean {
    for (; pos < end; pos += 1) {
      const character = mergeCharacter(baseChars[pos] as RichTextNode, mine.remaining[pos], theirs.remaining[pos])
      if (!character) return false
      merged.push(character)
    }
    return true
  }
  for (const edit of [...mine.edits, ...onlyTheirs].sort((one, next) => one.from - next.from)) {
    if (!mergeUntil(edit.from)) return null
    const counterpart = findSameEdit(edit, theirs)?.insert ?? edit.insert
    merged.push(
      ...edit.insert.map((character, index) =>
        toCanonicalForm({ ...character, marks: mergeMarks([], character.marks, counterpart[index]?.marks) }),
      ),
    )
    // If the other user changed a removed object, the result would be ambiguous.
    for (; pos < edit.to; pos += 1) {
      const [old, ...remaining] = [baseChars[pos], mine.remaining[pos], theirs.remaining[pos]]
      if (remaining.some((object) => object && !isSameExceptMarks(object, old as RichTextNode))) return null
    }
  }
  return mergeUntil(baseChars.length) ? merged : null
}

/** Shortcut for the most frequent conflict: both users have only inserted text. */
function haveBothInserted(base: string, own: string, other: string): boolean {
  function isInsertion(text: string): boolean {
    const { from, to, insert } = replacedRange(base, text)
    return text !== base && from === to && insert !== objectCharacter
  }
  return own !== other && isInsertion(own) && isInsertion(other)
}

/** The changes of one version. `remaining`: its state of each base character or object that still exists. */
interface Revision {
  remaining: (RichTextNode | undefined)[]
  edits: Edit[]
}

interface Edit {
  from: number
  to: number
  insert: RichTextNode[]
  /** The range extended to whole words, with its old and new text. */
  wholeWords: { from: number; to: number; removed: string; insert: string }
}

function readRevision(before: readonly RichTextNode[], after: readonly RichTextNode[]): Revision {
  const [oldText, newText] = toComparableTexts(before, after, JSON.stringify)
  const [oldTypes, newTypes] = toComparableTexts(before, after, ({ type }) => type)
  const remaining: Revision['remaining'] = []
  const edits: Edit[] = []
  let [oldPosition, newPosition] = [0, 0]
  function copyUntil(end: number): void {
    for (; oldPosition < end; oldPosition += 1, newPosition += 1) remaining[oldPosition] = after[newPosition]
  }
  for (const { from, to, insert } of wordChanges(oldText, newText)) {
    copyUntil(from)
    const end = newPosition + insert.length
    // A resized image or an edited formula is still the same object.
    const removed = oldTypes.slice(from, to)
    const exactRange = replacedRange(removed, newTypes.slice(newPosition, end))
    copyUntil(from + exactRange.from)
    const wholeWords = { from, to, removed, insert: newTypes.slice(newPosition - exactRange.from, end) }
    const inserted = after.slice(newPosition, newPosition + exactRange.insert.length)
    if (exactRange.to > exactRange.from || inserted.length > 0) {
      edits.push({ from: oldPosition, to: from + exactRange.to, insert: inserted, wholeWords })
    }
    oldPosition = from + exactRange.to
    newPosition += inserted.length
    copyUntil(to)
  }
  copyUntil(before.length)
  return { remaining, edits }
}

/** Converts both versions to strings, with one private character for each different object. */
function toComparableTexts(
  before: readonly RichTextNode[],
  after: readonly RichTextNode[],
  keyOf: (object: RichTextNode) => string,
): [string, string] {
  const placeholders = new Map<string, string>()
  function placeholderOf({ marks: _, ...object }: RichTextNode): string {
    const key = keyOf(object)
    const placeholder = placeholders.get(key) ?? String.fromCharCode(firstPrivateCharacter + placeholders.size)
    placeholders.set(key, placeholder)
    return placeholder
  }
  const toText = (characters: readonly RichTextNode[]) =>
    characters.map((character) => character.text ?? placeholderOf(character)).join('')
  return [toText(before), toText(after)]
}

function findSameEdit({ from, to, insert }: Edit, { edits }: Revision): Edit | undefined {
  return edits.find(
    (edit) =>
      edit.from === from &&
      edit.to === to &&
      edit.insert.length === insert.length &&
      insert.every((character, index) => isSameExceptMarks(character, edit.insert[index] as RichTextNode)),
  )
}

/** Whether `line` contains all changes between `base` and `changed`, which must be in one place. */
export function containsChanges(base: RichTextNode, changed: RichTextNode, line: RichTextNode): boolean {
  const { insert } = replacedRange(textOf(base), textOf(changed))
  if (!insert.trim() || !textOf(line).includes(insert)) return false
  const before = charactersOf(base)
  const [{ edits }, lineRevision] = [changed, line].map((node) => readRevision(before, charactersOf(node))) as [
    Revision,
    Revision,
  ]
  return edits.length > 0 && edits.every((edit) => findSameEdit(edit, lineRevision))
}

/** Whether the edit only replaces words, or inserts one object such as an image or footnote. */
function isCorrection({ insert, wholeWords: { removed, insert: inserted } }: Edit): boolean {
  return removed.trim() ? !!inserted.trim() : insert.length === 1 && insert[0]?.text === undefined
}

/** Whether there is at least a word between the edits. */
function areSeparated(text: string, { wholeWords: one }: Edit, { wholeWords: next }: Edit): boolean {
  const between = one.from < next.from ? text.slice(one.to, next.from) : text.slice(next.to, one.from)
  return between.trim().length > 1
}

function isSameExceptMarks({ marks: _, ...one }: RichTextNode, { marks: __, ...other }: RichTextNode): boolean {
  return isSameJson(one, other)
}

/** undefined: the version has removed the character or object. Returns null if both changed the same object. */
function mergeCharacter(base: RichTextNode, own: RichTextNode = base, other: RichTextNode = base): RichTextNode | null {
  const marks = mergeMarks(base.marks, own.marks, other.marks)
  const character =
    isSameExceptMarks(base, other) || isSameExceptMarks(own, other) ? own : isSameExceptMarks(base, own) ? other : null
  return character && toCanonicalForm({ ...character, marks })
}

function mergeMarks(base: RichTextMark[] = [], own: RichTextMark[] = [], other: RichTextMark[] = []): RichTextMark[] {
  const types = new Set([...markOrder, ...[...own, ...other].map(({ type }) => type).sort()])
  return [...types].flatMap((name) => {
    const [old, mine, theirs] = [base, own, other].map((marks) => marks.find(({ type }) => type === name))
    // One user may have changed the color, and the other the size.
    const merged = mine && theirs ? mergeBlockAttributes(old, mine, theirs) : mergeValue(old, mine, theirs)
    return (merged as RichTextMark | undefined) ?? []
  })
}

/** Whether two lines differ only in their formatting. */
export function hasSameContent(one: RichTextNode, other: RichTextNode): boolean {
  const objectsOf = ({ content = [] }: RichTextNode) =>
    content.flatMap(({ marks: _, ...node }) => (node.text === undefined ? [node] : []))
  return textOf(one) === textOf(other) && isSameJson(objectsOf(one), objectsOf(other))
}

/** Objects such as images, formulas and line breaks count as one character. */
export const textOf = ({ content = [] }: RichTextNode) => content.map(({ text }) => text ?? objectCharacter).join('')

const charactersOf = ({ content = [] }: RichTextNode): RichTextNode[] =>
  content.flatMap((node) => node.text?.split('').map((text) => ({ ...node, text })) ?? [node])

/** Returns a part of a line's content. Images, formulas and line breaks count as one character each. */
export function sliceLine({ content = [] }: RichTextNode, from: number, to = Number.POSITIVE_INFINITY): RichTextNode[] {
  let position = 0
  return content.flatMap((node) => {
    const start = position
    position += node.text?.length ?? 1
    if (node.text === undefined) return start >= from && start < to ? [node] : []
    const text = node.text.slice(Math.max(from - start, 0), Math.max(to - start, 0))
    return text ? [{ ...node, text }] : []
  })
}

/** Replaces the content of a line. Joins neighbouring text nodes with equal marks, as the editor does. */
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

/** Merges type and attributes. If both versions changed the same attribute, both users get the same result. */
export function mergeBlockAttributes(base: MaybeNode, own: MaybeNode, other: MaybeNode): RichTextNode {
  const [mine, theirs] = [own ?? other ?? base, other ?? own ?? base] as [RichTextNode, RichTextNode]
  const type = mergeValue(base?.type, mine.type, theirs.type) as string
  const names = new Set([...Object.keys(mine.attrs ?? {}), ...Object.keys(theirs.attrs ?? {})])
  if (names.size === 0) return { type }
  const attrs = [...names].map((name) => [
    name,
    mergeValue(base?.attrs?.[name], mine.attrs?.[name], theirs.attrs?.[name]),
  ])
  return { type, attrs: Object.fromEntries(attrs) }
}

function mergeValue(base: unknown, own: unknown, other: unknown): unknown {
  if (isSameJson(own, other) || isSameJson(base, other)) return own
  if (isSameJson(base, own)) return other
  return (JSON.stringify(own) ?? '') > (JSON.stringify(other) ?? '') ? own : other
}

/** All words, including those in formulas and footnotes. Each CJK character counts as a word. */
export function wordsOf(node: RichTextNode): string[] {
  const { latex, content: footnote } = node.attrs ?? {}
  const text = [node.text, latex, footnote].filter((text) => typeof text === 'string').join(' ')
  return [...(text.match(wordPattern) ?? []), ...(node.content ?? []).flatMap(wordsOf)]
}

/** Whether it contains neither text nor objects. */
export function isBlank({ type, text, content }: RichTextNode): boolean {
  if (text) return false
  return content ? content.every(isBlank) : type === 'paragraph' || type === 'heading'
}

/** Words, characters and objects of a line, each with its formatting. */
export function formattedTokensOf({ content = [] }: RichTextNode): string[] {
  return content.flatMap(({ text, marks = [], ...node }) => {
    const formatting = JSON.stringify(marks)
    return text === undefined
      ? JSON.stringify(node)
      : (text.match(tokenPattern) ?? []).map((token) => formatting + token)
  })
}
