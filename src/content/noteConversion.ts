import { api } from '@/api'
import type { ContentFormat, Note } from '@/api/records'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { closesFence, type Fence, openingFence } from './codeRanges'
import { markdownToPlainText, markdownToTiptapJSON, normalizeToMarkdown } from './contentFormat'
import { withDerivedIds } from './derivedIds'
import { detectFormat, EMPTY_RICH_TEXT_DOC } from './formats'
import { stripOwnFrontMatterKeys } from './frontMatter'
import { getInlineImageSchema } from './headlessExtensions'
import { withLinkTitles } from './linkTitles'
import { listMarkdownBlocks, listRichTextBlocks, richTextToPlainText } from './noteBlocks'

export interface ConvertedNoteContent {
  content: string
  contentText: string
  contentFormat: ContentFormat
}

type StoredText = Pick<Note, 'id' | 'content' | 'contentText' | 'contentFormat'>

type KeepsId = (blockId: string) => boolean

const hex = '[0-9a-f]'
const marker = `\\^blk_${hex}{8}-${hex}{4}-${hex}{4}-${hex}{4}-${hex}{8,12}`
const markerId = /blk_[\da-f-]+/i
const markersAtLineEnd = new RegExp(`(?<![ \\t])[ \\t]*${marker}(?:[ \\t]*${marker})*[ \\t]*$`, 'gim')
/** Trailing blanks. Two of them between lines of text are a hard line break. */
const blanksAtLineEnd = /(?<![ \t])[ \t]+$/gm
/** A front matter key that only this program's exports contain. */
const exportKey = /\b(?:source)?contentFormat:/i
const maxHeadLines = 80

interface ConvertedNote {
  converted: ConvertedNoteContent
  /** Text or type of the blocks that links point to, but that lost their id. */
  blocksWithoutId: string[]
}

/** Adds the titles of note links, which Markdown doesn't store. Linked and embedded blocks keep their ids. */
export async function convertStoredNote(
  { id, content, contentText, contentFormat }: StoredText,
  target: 'markdown' | 'tiptap-json',
): Promise<ConvertedNote> {
  const linked = new Set((await api.getLinkedBlocks(id)).blockIds)
  const source =
    linked.size > 0 && contentFormat !== 'markdown' && detectFormat(content) === 'tiptap-json'
      ? JSON.stringify(withDerivedIds(id, JSON.parse(content)))
      : content
  // Markdown blocks only have markers if a link was copied; it may not be saved anywhere yet.
  const keepsId: KeepsId = (blockId) => contentFormat === 'markdown' || linked.has(blockId)
  const converted = buildConvertedNoteContent(source, contentText, target, contentFormat, keepsId)
  const keptIds = new Set(blocksOf(converted).map(({ blockId }) => blockId))
  const blocksWithoutId = blocksOf({ content: source, contentFormat })
    .filter(({ blockId }) => linked.has(blockId) && !keptIds.has(blockId))
    .map(({ plainText, blockType }) => plainText.trim() || blockType)
  if (target === 'tiptap-json') {
    const document = await withLinkTitles(JSON.parse(converted.content))
    converted.content = JSON.stringify(document)
    converted.contentText = richTextToPlainText(document)
  }
  return { converted, blocksWithoutId }
}

function blocksOf({ content, contentFormat }: Pick<Note, 'content' | 'contentFormat'>) {
  if (contentFormat === 'markdown') return listMarkdownBlocks(content)
  return detectFormat(content) === 'tiptap-json' ? listRichTextBlocks(JSON.parse(content)) : []
}

/** Converts a stored text. Throws if a note with text would become empty, since the result replaces the original. */
export function buildConvertedNoteContent(
  content: string | null | undefined,
  contentText: string | null | undefined,
  target: 'markdown' | 'tiptap-json',
  contentFormat?: ContentFormat,
  keepsId: KeepsId = () => false,
): ConvertedNoteContent {
  const markdown = cleanConvertedMarkdown(
    isMarkdownDetectedAsHtml(content, contentFormat)
      ? content
      : normalizeToMarkdown(withoutBlockIds(content ?? '', keepsId), contentText ?? ''),
    keepsId,
  )
  if (!markdown && contentText?.trim()) throw new Error(t('pane.convertFailed'))
  if (target === 'markdown') {
    const text = markdownToPlainText(markdown, t('links.defaultLabel')) || (contentText ?? '')
    return { content: markdown, contentText: text, contentFormat: 'markdown' }
  }
  // Images are inline in notes, as in the visible editor.
  const document = markdownToTiptapJSON(markdown, getInlineImageSchema())
  const text = JSON.stringify(document)
  if (markdown && text === JSON.stringify(EMPTY_RICH_TEXT_DOC)) throw new Error(t('pane.convertFailed'))
  return { content: text, contentText: richTextToPlainText(document), contentFormat: 'tiptap-json' }
}

function withoutBlockIds(content: string, keepsId: KeepsId): string {
  if (detectFormat(content) !== 'tiptap-json') return content
  const isLost = (key: string, value: unknown) => key === 'blockId' && !keepsId(String(value))
  return JSON.stringify(JSON.parse(content, (key, value: unknown) => (isLost(key, value) ? undefined : value)))
}

/** Markdown that starts with HTML, such as a video or a centered line, is detected as HTML. */
function isMarkdownDetectedAsHtml(content: string | null | undefined, stored: ContentFormat | undefined): boolean {
  return stored === 'markdown' && detectFormat(content) === 'html' && !/^\s*<(?:!doctype|html)\b/i.test(content ?? '')
}

/** Removes unused block markers, trailing blanks and the front matter of exports. */
export function cleanConvertedMarkdown(markdown: string | null | undefined, keepsId: KeepsId = () => false): string {
  const text = normalizeLineEndings(markdown ?? '')
  const unmarked = text.replace(markersAtLineEnd, (markers) => {
    const isHardBreak = markers.endsWith('  ')
    if (keepsId(markerId.exec(markers)?.[0] ?? '')) return isHardBreak ? markers : markers.trimEnd()
    return isHardBreak ? '  ' : ''
  })
  const tidy = unmarked.replace(blanksAtLineEnd, (blanks, at: number) => {
    const isHardBreak =
      blanks.endsWith('  ') && at > 0 && unmarked[at - 1] !== '\n' && isTextBelow(unmarked, at + blanks.length)
    return isHardBreak ? '  ' : ''
  })
  return stripExportFrontMatter(unmarked === text ? tidy : openDanglingFence(tidy)).trim()
}

/** Whether the next line contains text. It may be indented, as in list items. */
function isTextBelow(text: string, lineEnd: number): boolean {
  const next = /\n[ \t]*\S/y
  next.lastIndex = lineEnd
  return next.test(text)
}

/** If a block marker has replaced the opening fence, the code starts after the last blank line. */
function openDanglingFence(text: string): string {
  const lines = text.split('\n')
  let openFence: (Fence & { lineIndex: number }) | null = null
  for (const [lineIndex, line] of lines.entries()) {
    if (openFence) {
      if (closesFence(line, openFence)) openFence = null
    } else {
      const fence = openingFence(line)
      if (fence) openFence = { ...fence, lineIndex }
    }
  }
  const isBare = openFence && closesFence(lines[openFence.lineIndex] ?? '', openFence)
  if (!openFence || !isBare || !lines[openFence.lineIndex - 1]?.trim()) return text
  let start = openFence.lineIndex
  while (lines[start - 1]?.trim()) start -= 1
  lines.splice(start, 0, openFence.character.repeat(openFence.length))
  return lines.join('\n')
}

/** Removes what exports write at the start of a file. Keeps other front matter, such as tags, and horizontal rules. */
export function stripExportFrontMatter(text: string): string {
  const lines = text.split('\n')
  const first = lines[0]?.trim() ?? ''
  function textAfter(line: number): string {
    return lines
      .slice(line + 1)
      .join('\n')
      .replace(/^\n+/, '')
  }
  if (first === '---') {
    const end = lines.findIndex((line, index) => index > 0 && index < maxHeadLines && line.trim() === '---')
    const frontMatter = lines.slice(1, Math.max(end, 1)).join('\n')
    return exportKey.test(frontMatter) ? stripOwnFrontMatterKeys(frontMatter, textAfter(end)) : text
  }
  if (/^(?:\*\s*){3}$/.test(first)) {
    const next = lines.findIndex((line, index) => index > 0 && line.trim() !== '')
    return next > 0 && exportKey.test(lines[next] ?? '') ? textAfter(next) : text
  }
  return text
}
