import { ChangeSet, Text } from '@codemirror/state'
import { diffArrays } from 'diff/lib/diff/array.js'
import type { ContentFormat, Note } from '@/api/records'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { isSameJson } from '@/content/richTextPatch/isSameJson'
import { t } from '@/i18n'
import { mergeIncoming } from '@/lib/mergeIncoming'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { type TextChange, wordChanges } from '@/lib/textChanges'
import { isWordSubsequence } from '@/lib/textWords'
import type { MergeBaseTexts, MergedText, NotePayload } from '../mergeBase/ancestryRecords'

/** Returns null if some text would be lost, or if the merge base is unknown and the note doesn't contain the text. */
export function mergeWithConvertedNote(mine: NotePayload, server: Note, { base }: MergeBaseTexts): MergedText | null {
  if (server.isLocked || server.isTrashed) return null
  const isMarkdown = server.contentFormat === 'markdown'
  const own = mine.content ?? ''
  const format = isMarkdown ? 'tiptap-json' : 'markdown'
  /** Converts first, so that whitespace and characters that the formats write differently don't count as changes. */
  const convert = (content: string) =>
    isMarkdown ? toMarkdown(content, format) : toMarkdown(toRichText(content), 'tiptap-json')
  const incoming = isMarkdown ? normalizeLineEndings(server.content) : toMarkdown(server.content, 'tiptap-json')
  const typed = convert(own)
  const delivered = { content: server.content, contentText: server.contentText, isDelivered: true }
  if (base === undefined) return isWordSubsequence(wordsOf(typed), wordsOf(incoming)) ? delivered : null
  const before = convert(base)
  // Pane and queue both send the typed text, each in the state of its own time and in any order.
  const newerOwn = withoutOutdatedChanges(before, typed, incoming)
  const newerOther = withoutOutdatedChanges(before, incoming, newerOwn)
  const merged = mergeIncoming(before, newerOwn, newerOther)
    .apply(Text.of(newerOwn.split('\n')))
    .toString()
  // The conversion may have dropped what this format can't represent, but text typed since must not be lost.
  const typedWords = missingWords(toMarkdown(base, format), toMarkdown(own, format))
  // Incomplete words are completed in the server's text.
  const incompleteWords = newerOwn === typed ? [] : missingWords(incoming, missingWords(newerOwn, typed).join(' '))
  if (missingWords([merged, ...incompleteWords].join(' '), typedWords.join(' ')).length > 0) return null
  if (merged === incoming) return delivered
  const contentText = markdownToPlainText(merged, t('links.defaultLabel'))
  const content = isMarkdown ? merged : changeRichText(server.content, toRichText(incoming), toRichText(merged))
  return { content, contentText, isDelivered: false }
}

const toRichText = (markdown: string) => buildConvertedNoteContent(markdown, '', 'tiptap-json', 'markdown').content

function toMarkdown(content: string, format: ContentFormat): string {
  return buildConvertedNoteContent(content, '', 'markdown', format).content
}

const wordsOf = (text: string) => text.match(/[\p{L}\p{N}]+/gu) ?? []

type Words = readonly string[]

/** Returns the text without the changes that `later` contains in a newer state, even if a word was incomplete. */
function withoutOutdatedChanges(base: string, text: string, later: string): string {
  const laterChanges = ChangeSet.of(findTypedChanges(base, later), base.length)
  function isOutdated({ from, to, insert }: TextChange): boolean {
    const laterText = later.slice(laterChanges.mapPos(from, -1), laterChanges.mapPos(to, 1))
    const [typed, laterWords, before] = [insert, laterText, base.slice(from, to)].map(wordsBetweenSpaces) as [
      Words,
      Words,
      Words,
    ]
    if (typed.length === 0 || isPhraseIn(typed, before)) return false
    // A typed space ends the word before it.
    const isWhole = /\s$/.test(insert) && insert.at(-1) !== base[from - 1]
    return isPhraseIn(isWhole ? [...typed, ''] : typed, laterWords)
  }
  const changes = findTypedChanges(base, text).filter((change) => !isOutdated(change))
  return ChangeSet.of(changes, base.length)
    .apply(Text.of(base.split('\n')))
    .toString()
}

const wordsBetweenSpaces = (text: string): Words => text.match(/\S+/g) ?? []

/** Whether `others` has the words in this order, the last perhaps incomplete. One or two must be at the start. */
function isPhraseIn(words: Words, others: Words): boolean {
  const last = words.length - 1
  return others.some((_, start) => {
    if (start > 0 && words.length < 3) return false
    return words.every((word, index) => {
      const other = others[start + index]
      return other === word || (index === last && other?.startsWith(word))
    })
  })
}

/** The text typed at each place, without the word it is attached to. Changes separated by only a space are joined. */
function findTypedChanges(base: string, text: string): TextChange[] {
  const changes: TextChange[] = []
  for (const { from, to, insert } of wordChanges(base, text)) {
    const last = changes.at(-1)
    const between = base.slice(last?.to, from)
    if (!last || /[^ ]/.test(between)) changes.push({ from, to, insert })
    else changes.splice(-1, 1, { from: last.from, to, insert: last.insert + between + insert })
  }
  return changes.map(({ from, to, insert }) => {
    const before = base.slice(from, to)
    if (insert.startsWith(before) && !insert.endsWith(before)) {
      return { from: to, to, insert: insert.slice(before.length) }
    }
    let common = 0
    while (common < Math.min(before.length, insert.length) && before.at(-1 - common) === insert.at(-1 - common))
      common += 1
    return { from, to: to - common, insert: insert.slice(0, insert.length - common) }
  })
}

function missingWords(text: string, expected: string): string[] {
  const count = new Map<string, number>()
  for (const word of wordsOf(text)) count.set(word, (count.get(word) ?? 0) + 1)
  return wordsOf(expected).filter((word) => {
    const remaining = count.get(word) ?? 0
    count.set(word, remaining - 1)
    return remaining <= 0
  })
}

/** Applies the changes between two texts to the stored document. Other nodes keep their ids and attributes. */
function changeRichText(stored: string, before: string, after: string): string {
  const [document, old, next] = [stored, before, after].map((text) => JSON.parse(text) as RichTextDocument)
  return JSON.stringify({ ...document, content: changeNodes(document?.content, old?.content, next?.content) })
}

function changeNodes(
  stored: readonly RichTextNode[] = [],
  before: readonly RichTextNode[] = [],
  after: RichTextNode[] = [],
): RichTextNode[] {
  if (stored.length !== before.length) return after
  const toJson = (nodes: readonly RichTextNode[]) => nodes.map((node) => JSON.stringify(node))
  const nodes: RichTextNode[] = []
  let position = 0
  let replaced: number[] = []
  for (const { value, added, removed } of diffArrays(toJson(before), toJson(after))) {
    if (removed) replaced = value.map(() => position++)
    else if (added) {
      for (const [index, json] of value.entries()) {
        const node = JSON.parse(json) as RichTextNode
        const counterpart = replaced[index]
        nodes.push(counterpart === undefined ? node : changeNode(stored[counterpart], before[counterpart], node))
      }
      replaced = []
    } else {
      nodes.push(...value.flatMap(() => stored[position++] ?? []))
      replaced = []
    }
  }
  return nodes
}

function changeNode(stored: RichTextNode | undefined, before: RichTextNode | undefined, after: RichTextNode) {
  if (stored?.type !== after.type || before?.type !== after.type) return after
  const names = Object.keys({ ...stored.attrs, ...after.attrs })
  const attrs = names.map((name) => {
    const isSame = isSameJson(before.attrs?.[name], after.attrs?.[name])
    return [name, (isSame ? stored : after).attrs?.[name]]
  })
  const { marks } = isSameJson(before.marks, after.marks) ? stored : after
  return {
    type: after.type,
    ...(names.length > 0 && { attrs: Object.fromEntries(attrs) }),
    ...(after.content && { content: changeNodes(stored.content, before.content, after.content) }),
    ...(marks && { marks }),
    ...(after.text !== undefined && { text: after.text }),
  }
}
