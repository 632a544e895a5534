import {
  addLinkTitles,
  freezeLinkTitles,
  removeLinkTitles,
  restoreAutoTitles,
  type TitleOfNote,
  updateAutoTitles,
} from '@/content/autoTitleLinks'
import { findBlockMarkers, stripBlockMarkers } from '@/content/blockMarkers'
import { findCodeRanges } from '@/content/codeRanges'
import type { ConvertedText, StoredContent } from '@/content/conversionJobs'
import type { RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { parseStoredJson } from '../requests/json'
import { convertText, findLoss } from '../scheduling/contentWorker'

/** HTML tags in Markdown, such as colors and sizes, which a model may drop. */
const htmlTag = /<[a-z][^<>]*>/i

export function addTitlesToLinks(note: Required<StoredContent>, titleOf: TitleOfNote): Required<StoredContent> {
  const { content, contentFormat } = note
  if (contentFormat === 'markdown') {
    return { content: addLinkTitles(content, ({ noteId }) => titleOf(noteId)), contentFormat }
  }
  const hasNoteLinks = contentFormat === 'tiptap-json' && content.includes('note:')
  if (!hasNoteLinks) return { content, contentFormat }
  return {
    content: JSON.stringify(freezeLinkTitles(updateAutoTitles(parseStoredJson(content), titleOf))),
    contentFormat,
  }
}

/** Undoes `addTitlesToLinks`: links that had no title before follow the title of their note again. */
export function removeAddedTitles(
  next: ConvertedText,
  { content: before }: StoredContent,
  titleOf: TitleOfNote,
): ConvertedText {
  if (!next.content.includes('note:')) return next
  if (next.contentFormat === 'markdown') {
    const content = removeLinkTitles(next.content, ({ noteId }) => titleOf(noteId))
    return { ...next, content, contentText: markdownToPlainText(content) }
  }
  const content = restoreAutoTitles(
    parseStoredJson<RichTextNode>(next.content),
    updateAutoTitles(parseStoredJson(before), titleOf),
  )
  return { ...next, content: JSON.stringify(content) }
}

/** Converts a note to Markdown, or returns `undefined` if it can't be converted back without loss. */
export async function toLosslessMarkdown(note: Required<StoredContent>): Promise<string | undefined> {
  if (!note.content.trim()) return ''
  if (note.contentFormat === 'html') return undefined
  let markdown = note.content
  if (note.contentFormat === 'tiptap-json') {
    markdown = (await convertText({ text: note.content, from: 'tiptap-json', to: 'markdown' })).content
    const back = await convertText({ text: markdown, from: 'markdown', to: 'tiptap-json' })
    const kept = collectTraits(parseStoredJson(back.content))
    if ([...collectTraits(parseStoredJson(note.content))].some((trait) => !kept.has(trait))) return undefined
  }
  return htmlTag.test(withoutCode(markdown)) ? undefined : markdown
}

function withoutCode(markdown: string): string {
  let text = ''
  let position = 0
  for (const { from, to } of findCodeRanges(markdown)) {
    text += markdown.slice(position, from)
    position = Math.max(position, to)
  }
  return text + markdown.slice(position)
}

interface Node {
  type: string
  attrs?: Record<string, unknown>
  marks?: Node[]
  content?: Node[]
}

/** The node types and attributes used in a document, to detect losses of a conversion. */
function collectTraits(node: Node, traits = new Set<string>()): Set<string> {
  traits.add(node.type)
  for (const [name, value] of Object.entries(node.attrs ?? {})) {
    if (value && name !== 'blockId') traits.add(`${node.type} ${name}`)
  }
  for (const child of [...(node.marks ?? []), ...(node.content ?? [])]) collectTraits(child, traits)
  return traits
}

/** Removes a code fence around the answer, which some models add despite the instructions. */
export function unwrapFence(answer: string): string {
  const [, fence, text] = /^\s*(`{3,})(?:markdown|md)?[ \t]*\n([\s\S]*?)\n?\1\s*$/.exec(answer) ?? []
  return fence && text !== undefined && !text.includes(`\n${fence}`) ? text : answer.trim()
}

/** Restores the ids of linked blocks. Returns `undefined` if one of these blocks is missing. */
export function restoreBlockIds(before: string, after: string, blockIds: ReadonlySet<string>): string | undefined {
  const lines = stripBlockMarkers(after).split('\n')
  for (const { from, blockId } of findBlockMarkers(before)) {
    if (!blockIds.has(blockId)) continue
    const blockText = lettersOf(before.slice(0, from).trimEnd().split('\n').at(-1) ?? '')
    const lineIndex = lines.findIndex(
      (line) => blockText !== '' && lettersOf(line).includes(blockText) && !line.includes('^blk_'),
    )
    if (lineIndex === -1) return undefined
    lines[lineIndex] = `${lines[lineIndex]?.trimEnd()} ^${blockId}`
  }
  return lines.join('\n')
}

const lettersOf = (line: string) => (line.match(/[\p{L}\p{N}]+/gu) ?? []).join('')

/** Whether the new text contains all words, links and files of the old one. */
export async function isContentPreserved(before: StoredContent, after: StoredContent): Promise<boolean> {
  const { words, links } = await findLoss({ before, after })
  return words.length === 0 && links.length === 0
}
