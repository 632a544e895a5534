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

/**
 * Merges text into a note that was converted to another format since. Returns null if some of the text would be lost,
 * or if its merge base is unknown and the note doesn't contain it yet.
 */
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
  const left = withoutOlder(before, typed, incoming)
  const others = withoutOlder(before, incoming, left)
  const joined = mergeIncoming(before, left, others)
    .apply(Text.of(left.split('\n')))
    .toString()
  // The conversion may have dropped what this format can't represent, but text typed since must not be lost.
  const added = missingWords(toMarkdown(base, format), toMarkdown(own, format))
  // Incomplete words are completed in the server's text.
  const begun = left === typed ? [] : missingWords(incoming, missingWords(left, typed).join(' '))
  if (missingWords([joined, ...begun].join(' '), added.join(' ')).length > 0) return null
  if (joined === incoming) return delivered
  const contentText = markdownToPlainText(joined, t('links.defaultLabel'))
  const content = isMarkdown ? joined : changeRichText(server.content, toRichText(incoming), toRichText(joined))
  return { content, contentText, isDelivered: false }
}

const toRichText = (markdown: string) => buildConvertedNoteContent(markdown, '', 'tiptap-json', 'markdown').content

function toMarkdown(content: string, format: ContentFormat): string {
  return buildConvertedNoteContent(content, '', 'markdown', format).content
}

const wordsOf = (text: string) => text.match(/[\p{L}\p{N}]+/gu) ?? []

type Words = readonly string[]

/** Returns the text without the changes that `later` contains in a newer state, even if a word was incomplete. */
function withoutOlder(base: string, text: string, later: string): string {
  const others = ChangeSet.of(stretchesOf(base, later), base.length)
  function isOlder({ from, to, insert }: TextChange): boolean {
    const now = later.slice(others.mapPos(from, -1), others.mapPos(to, 1))
    const [typed, grown, before] = [insert, now, base.slice(from, to)].map(wordsBetweenSpaces) as [Words, Words, Words]
    if (typed.length === 0 || isPartOf(typed, before)) return false
    // A typed space ends the word before it.
    const isWhole = /\s$/.test(insert) && insert.at(-1) !== base[from - 1]
    return isPartOf(isWhole ? [...typed, ''] : typed, grown)
  }
  const changes = stretchesOf(base, text).filter((change) => !isOlder(change))
  return ChangeSet.of(changes, base.length)
    .apply(Text.of(base.split('\n')))
    .toString()
}

const wordsBetweenSpaces = (text: string): Words => text.match(/\S+/g) ?? []

/**
 * Whether `others` contains the words in this order, the last one perhaps incomplete. One or two must be at the start.
 */
function isPartOf(words: Words, others: Words): boolean {
  const last = words.length - 1
  return others.some((_, at) => {
    if (at > 0 && words.length < 3) return false
    return words.every((word, index) => {
      const other = others[at + index]
      return other === word || (index === last && other?.startsWith(word))
    })
  })
}

/** The text typed at each place, without the word it is attached to. Changes separated by only a space are joined. */
function stretchesOf(base: string, text: string): TextChange[] {
  const joined: TextChange[] = []
  for (const { from, to, insert } of wordChanges(base, text)) {
    const last = joined.at(-1)
    const between = base.slice(last?.to, from)
    if (!last || /[^ ]/.test(between)) joined.push({ from, to, insert })
    else joined.splice(-1, 1, { from: last.from, to, insert: last.insert + between + insert })
  }
  return joined.map(({ from, to, insert }) => {
    const before = base.slice(from, to)
    if (insert.startsWith(before) && !insert.endsWith(before)) {
      return { from: to, to, insert: insert.slice(before.length) }
    }
    let kept = 0
    while (kept < Math.min(before.length, insert.length) && before.at(-1 - kept) === insert.at(-1 - kept)) kept += 1
    return { from, to: to - kept, insert: insert.slice(0, insert.length - kept) }
  })
}

function missingWords(text: string, content: string): string[] {
  const count = new Map<string, number>()
  for (const word of wordsOf(text)) count.set(word, (count.get(word) ?? 0) + 1)
  return wordsOf(content).filter((word) => {
    const left = count.get(word) ?? 0
    count.set(word, left - 1)
    return left <= 0
  })
}

/**
 * Applies the changes from `before` to `after` to the stored document. All other nodes keep their ids and attributes.
 */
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
  const textsOf = (nodes: readonly RichTextNode[]) => nodes.map((node) => JSON.stringify(node))
  const nodes: RichTextNode[] = []
  let at = 0
  let replaced: number[] = []
  for (const { value, added, removed } of diffArrays(textsOf(before), textsOf(after))) {
    if (removed) replaced = value.map(() => at++)
    else if (added) {
      for (const [index, text] of value.entries()) {
        const node = JSON.parse(text) as RichTextNode
        const counterpart = replaced[index]
        nodes.push(counterpart === undefined ? node : changeNode(stored[counterpart], before[counterpart], node))
      }
      replaced = []
    } else {
      nodes.push(...value.flatMap(() => stored[at++] ?? []))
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
