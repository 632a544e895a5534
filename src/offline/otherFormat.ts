import { Text } from '@codemirror/state'
import { diffArrays } from 'diff'
import type { ContentFormat, Note } from '@/api/records'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { sameJson } from '@/content/richTextPatch/sameJson'
import { t } from '@/i18n'
import { mergeIncoming } from '@/lib/mergeTexts'
import type { GrownFrom, JoinedText, NotePayload } from './ancestryRecords'
import { goesOn } from './joinTitles'

/**
 * What somebody has typed into a note, put into the text that the note has got in another format since. null: some of it
 * would be missing there, or nobody knows what it was typed on, and it isn't there yet.
 */
export function joinOtherFormat(mine: NotePayload, server: Note, { base }: GrownFrom): JoinedText | null {
  if (server.isLocked || server.isTrashed) return null
  const isMarkdown = server.contentFormat === 'markdown'
  const own = mine.content ?? ''
  const format = isMarkdown ? 'tiptap-json' : 'markdown'
  // Spaces and signs that the other format writes in its own way are no change of anybody's.
  const convert = (content: string) =>
    isMarkdown ? toMarkdown(content, format) : toMarkdown(toRichText(content), 'tiptap-json')
  const incoming = isMarkdown ? server.content.replace(/\r\n?/g, '\n') : toMarkdown(server.content, 'tiptap-json')
  const typed = convert(own)
  const delivered = { content: server.content, contentText: server.contentText, isDelivered: true }
  if (base === undefined) return goesOn(wordsOf(typed), wordsOf(incoming)) ? delivered : null
  const joined = mergeIncoming(convert(base), typed, incoming)
    .apply(Text.of(typed.split('\n')))
    .toString()
  // What this format can't hold was let go by whoever converted the note, but none of what has been typed since.
  const added = missingWords(toMarkdown(base, format), toMarkdown(own, format))
  if (missingWords(joined, added.join(' ')).length > 0) return null
  if (joined === incoming) return delivered
  const contentText = markdownToPlainText(joined, t('links.defaultLabel'))
  const content = isMarkdown ? joined : changeRichText(server.content, toRichText(incoming), toRichText(joined))
  return { content, contentText, isDelivered: false }
}

const toRichText = (markdown: string) => buildConvertedNoteContent(markdown, '', 'tiptap-json', 'markdown').content

const toMarkdown = (content: string, format: ContentFormat) =>
  buildConvertedNoteContent(content, '', 'markdown', format).content

const wordsOf = (text: string) => text.match(/[\p{L}\p{N}]+/gu) ?? []

function missingWords(text: string, words: string): string[] {
  const count = new Map<string, number>()
  for (const word of wordsOf(text)) count.set(word, (count.get(word) ?? 0) + 1)
  return wordsOf(words).filter((word) => {
    const left = count.get(word) ?? 0
    count.set(word, left - 1)
    return left <= 0
  })
}

/** The stored document with what leads from `before` to `after`: all else keeps what Markdown can't hold, and its ids. */
function changeRichText(stored: string, before: string, after: string): string {
  const [document, old, next] = [stored, before, after].map((text) => JSON.parse(text) as RichTextDocument)
  return JSON.stringify({ ...document, content: changeNodes(document?.content, old?.content, next?.content) })
}

function changeNodes(stored: RichTextNode[] = [], before: RichTextNode[] = [], after: RichTextNode[] = []) {
  if (stored.length !== before.length) return after
  const textsOf = (nodes: RichTextNode[]) => nodes.map((node) => JSON.stringify(node))
  const nodes: RichTextNode[] = []
  let at = 0
  let replaced: number[] = []
  for (const { value, added, removed } of diffArrays(textsOf(before), textsOf(after))) {
    if (removed) replaced = value.map(() => at++)
    else if (added) {
      for (const [index, text] of value.entries()) {
        const node = JSON.parse(text) as RichTextNode
        const twin = replaced[index]
        nodes.push(twin === undefined ? node : changeNode(stored[twin], before[twin], node))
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
    const isSame = sameJson(before.attrs?.[name], after.attrs?.[name])
    return [name, (isSame ? stored : after).attrs?.[name]]
  })
  const { marks } = sameJson(before.marks, after.marks) ? stored : after
  return {
    type: after.type,
    ...(names.length > 0 && { attrs: Object.fromEntries(attrs) }),
    ...(after.content && { content: changeNodes(stored.content, before.content, after.content) }),
    ...(marks && { marks }),
    ...(after.text !== undefined && { text: after.text }),
  }
}
