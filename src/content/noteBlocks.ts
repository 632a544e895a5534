import type { NoteBlock } from '@/api/routes/blocks'
import { closesFence, type Fence, openingFence } from './codeRanges'
import { deriveBlockId } from './derivedIds'
import type { RichTextDocument, RichTextNode } from './formats'
import { markdownToPlainText } from './markdownToPlainText'
import { leafText, nodeKindOf } from './nodeKinds'

const lineMarker = /(?:^|(?<![ \t])[ \t]+)\^(blk_[A-Za-z0-9_-]{6,})[ \t]*$/

/** Plain text of a document or node, with one line per text block. */
export function richTextToPlainText(node: RichTextDocument | RichTextNode): string {
  const lines: string[] = []

  function walk({ type, attrs, text, content }: RichTextNode): void {
    const kind = nodeKindOf(type)
    if (text !== undefined) appendText(text)
    else if (kind?.isInline) {
      const leaf = leafText(type, attrs)
      if (leaf) appendText(leaf)
    } else if (kind?.text) lines.push(leafText(type, attrs))
    else if (kind?.holds === 'text') lines.push('')
    content?.forEach(walk)
  }

  function appendText(text: string): void {
    if (lines.length === 0) lines.push('')
    lines[lines.length - 1] += text
  }

  walk(node)
  return lines.join('\n')
}

/** Lists all blocks with an id: links can point to them. */
export function listRichTextBlocks(document: RichTextDocument): NoteBlock[] {
  const blocks: NoteBlock[] = []
  function walk(node: RichTextNode): void {
    const blockId = node.attrs?.blockId
    if (typeof blockId === 'string' && blockId) {
      blocks.push({ blockId, blockType: node.type, plainText: richTextToPlainText(node) })
    }
    node.content?.forEach(walk)
  }
  walk(document)
  return blocks
}

/** Lists all blocks with a marker, with the offset of their first line. */
export function listMarkdownBlocks(markdown: string, linkLabel?: string): NoteBlock[] {
  if (!markdown.includes('^blk_')) return []
  return parseBlocks(markdown).flatMap((block) =>
    block.blockId ? toNoteBlock(markdown, block.blockId, block, linkLabel) : [],
  )
}

/**
 * Also lists blocks without a marker. Their ids are derived from the note's id and their text, and only stored by
 * `addBlockMarker`. The number of blocks is limited, since converting each to plain text takes time.
 */
export function listLinkableBlocks(markdown: string, noteId: string, limit: number, linkLabel?: string): NoteBlock[] {
  const blocks: NoteBlock[] = []
  for (const block of withDerivedBlockIds(markdown, noteId)) {
    if (blocks.length >= limit) break
    const noteBlock = toNoteBlock(markdown, block.blockId, block, linkLabel)
    if (block.isMarked) blocks.push(noteBlock)
    else if (noteBlock.plainText.trim()) blocks.push({ ...noteBlock, isUnmarked: true })
  }
  return blocks
}

/** Returns the text with a marker for this block, or null if the block no longer exists. */
export function addBlockMarker(markdown: string, noteId: string, blockId: string): string | null {
  for (const block of withDerivedBlockIds(markdown, noteId)) {
    if (block.blockId === blockId) return block.isMarked ? markdown : withMarker(markdown, block, blockId)
  }
  return null
}

interface MarkdownBlock {
  start: number
  /** End of the text, before the marker and the line break. */
  end: number
  blockId?: string
  isFenced: boolean
}

function withMarker(markdown: string, block: MarkdownBlock, blockId: string): string {
  const source = markdown.slice(block.start, block.end)
  const lastLine = source.slice(source.lastIndexOf('\n') + 1)
  const isOnOwnLine =
    block.isFenced || /^(?:\$\$|<)/.test(source.trimStart()) || /^[ \t]*(?:=+|-+)[ \t]*$/.test(lastLine)
  const lineBreak = markdown.startsWith('\r', block.end) ? '\r\n' : '\n'
  const indent = /^[ \t]*/.exec(lastLine)?.[0] ?? ''
  const marker = isOnOwnLine ? `${lineBreak}${indent}^${blockId}` : ` ^${blockId}`
  return markdown.slice(0, block.end) + marker + markdown.slice(block.end)
}

function* withDerivedBlockIds(markdown: string, noteId: string) {
  const counts = new Map<string, number>()
  for (const block of parseBlocks(markdown)) {
    if (block.blockId) {
      yield { ...block, blockId: block.blockId, isMarked: true }
      continue
    }
    const source = markdown.slice(block.start, block.end)
    const count = (counts.get(source) ?? 0) + 1
    counts.set(source, count)
    yield { ...block, blockId: deriveBlockId(noteId, source, count), isMarked: false }
  }
}

/** Splits the text into blocks that links can point to: paragraphs, headings, list items, tables, code. */
function parseBlocks(markdown: string): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = []
  let fence: Fence | null = null
  let block: (MarkdownBlock & { isComplete: boolean }) | null = null
  function endBlock(): void {
    if (block) blocks.push(block)
    block = null
  }
  for (let lineStart = 0; lineStart < markdown.length; ) {
    const lineFeed = markdown.indexOf('\n', lineStart)
    const line = markdown.slice(lineStart, lineFeed === -1 ? markdown.length : lineFeed).replace(/\r$/, '')
    const end = lineStart + line.length
    if (fence && block) {
      block.end = end
      if (closesFence(line, fence)) {
        fence = null
        block.isComplete = true
      }
    } else if (!line.trim()) endBlock()
    else {
      fence = openingFence(line)
      const marker = fence ? null : lineMarker.exec(line)
      const isHeading = /^ {0,3}#{1,6}(?:[ \t]|$)/.test(line)
      const startsBlock = fence || isHeading || /^[ \t]*(?:[-*+]|\d+[.)])[ \t]/.test(line)
      if (startsBlock || (block?.isComplete && marker?.index !== 0)) endBlock()
      block ??= { start: lineStart, end, isFenced: fence !== null, isComplete: false }
      if (marker?.[1]) {
        block.end = lineStart + marker.index
        block.blockId = marker[1]
        endBlock()
      } else {
        block.end = end
        block.isComplete = isHeading
      }
    }
    lineStart = lineFeed === -1 ? markdown.length : lineFeed + 1
  }
  // An unclosed fence extends to the end of the note. A marker inside it would be code.
  if (!fence) endBlock()
  return blocks
}

function toNoteBlock(markdown: string, blockId: string, { start, end }: MarkdownBlock, linkLabel?: string): NoteBlock {
  const source = markdown.slice(start, end)
  return {
    blockId,
    blockType: markdownBlockType(source),
    plainText: fencedText(source) ?? markdownToPlainText(source, linkLabel),
    startOffset: start,
  }
}

function markdownBlockType(source: string): string {
  const line = source.trimStart()
  if (/^#{1,6}(?:\s|$)/.test(line)) return 'heading'
  if (/^[-*+][ \t]+\[[ xX]\]/.test(line)) return 'taskItem'
  if (/^(?:[-*+]|\d+[.)])(?:\s|$)/.test(line)) return 'listItem'
  if (line.startsWith('>')) return 'blockquote'
  if (openingFence(line)) return 'codeBlock'
  return /^\|.*\n[ \t]*(?:\|[ \t]*)?:?-/.test(line) ? 'table' : 'paragraph'
}

function fencedText(source: string): string | null {
  const [first = '', ...lines] = source.trimEnd().split('\n')
  const fence = openingFence(first)
  return fence && closesFence(lines.pop() ?? '', fence) ? lines.join('\n') : null
}
