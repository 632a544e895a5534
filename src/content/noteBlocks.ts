import type { NoteBlock } from '@/api/routes/blocks'
import { closesFence, type Fence, openingFence } from './codeRanges'
import { deriveBlockId } from './derivedIds'
import type { RichTextDocument, RichTextNode } from './formats'
import { markdownToPlainText } from './markdownToPlainText'
import { leafText, nodeKindOf } from './nodeKinds'

const lineMarker = /(?:^|(?<![ \t])[ \t]+)\^(blk_[A-Za-z0-9_-]{6,})[ \t]*$/

/** The text of a rich-text document or of one of its nodes: one line for each text block. */
export function richTextToPlainText(node: RichTextDocument | RichTextNode): string {
  const lines: string[] = []

  function walk({ type, attrs, text, content }: RichTextNode): void {
    const kind = nodeKindOf(type)
    if (text !== undefined) add(text)
    else if (kind?.isInline) {
      const words = leafText(type, attrs)
      if (words) add(words)
    } else if (kind?.words) lines.push(leafText(type, attrs))
    else if (kind?.holds === 'text') lines.push('')
    content?.forEach(walk)
  }

  function add(text: string): void {
    if (lines.length === 0) lines.push('')
    lines[lines.length - 1] += text
  }

  walk(node)
  return lines.join('\n')
}

/** Every block of a rich-text document that a link can point to. */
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

/** Every block of a Markdown text that carries a marker, with the offset of its first line. */
export function listMarkdownBlocks(markdown: string, linkLabel?: string): NoteBlock[] {
  if (!markdown.includes('^blk_')) return []
  return readPieces(markdown).flatMap((piece) =>
    piece.blockId ? describe(markdown, piece.blockId, piece, linkLabel) : [],
  )
}

/**
 * The same with those that carry none yet. Their ids are worked out from their text, and stored nowhere before
 * `addBlockMarker`: `owner` keeps those of two notes apart. A long note has far more than `most`, and each takes time.
 */
export function listLinkableBlocks(markdown: string, owner: string, most: number, linkLabel?: string): NoteBlock[] {
  const blocks: NoteBlock[] = []
  for (const piece of nameUnmarked(markdown, owner)) {
    if (blocks.length >= most) break
    const block = describe(markdown, piece.blockId, piece, linkLabel)
    if (piece.isMarked) blocks.push(block)
    else if (block.plainText.trim()) blocks.push({ ...block, isUnmarked: true })
  }
  return blocks
}

/** The text with the block's marker. null: no block goes by this id, or no longer. */
export function addBlockMarker(markdown: string, owner: string, blockId: string): string | null {
  for (const piece of nameUnmarked(markdown, owner)) {
    if (piece.blockId === blockId) return piece.isMarked ? markdown : withMarker(markdown, piece, blockId)
  }
  return null
}

interface Piece {
  start: number
  /** Where its text ends, before its marker and its line break. */
  end: number
  blockId?: string
  isFenced: boolean
}

function withMarker(markdown: string, piece: Piece, blockId: string): string {
  const source = markdown.slice(piece.start, piece.end)
  const lastLine = source.slice(source.lastIndexOf('\n') + 1)
  const isOnOwnLine =
    piece.isFenced || /^(?:\$\$|<)/.test(source.trimStart()) || /^[ \t]*(?:=+|-+)[ \t]*$/.test(lastLine)
  const lineBreak = markdown.startsWith('\r', piece.end) ? '\r\n' : '\n'
  const indent = /^[ \t]*/.exec(lastLine)?.[0] ?? ''
  const marker = isOnOwnLine ? `${lineBreak}${indent}^${blockId}` : ` ^${blockId}`
  return markdown.slice(0, piece.end) + marker + markdown.slice(piece.end)
}

function* nameUnmarked(markdown: string, owner: string) {
  const seen = new Map<string, number>()
  for (const piece of readPieces(markdown)) {
    if (piece.blockId) {
      yield { ...piece, blockId: piece.blockId, isMarked: true }
      continue
    }
    const source = markdown.slice(piece.start, piece.end)
    const count = (seen.get(source) ?? 0) + 1
    seen.set(source, count)
    yield { ...piece, blockId: deriveBlockId(owner, source, count), isMarked: false }
  }
}

/** The blocks between which a link can choose: paragraphs, headings, items of lists, tables, code. */
function readPieces(markdown: string): Piece[] {
  const pieces: Piece[] = []
  let fence: Fence | null = null
  let piece: (Piece & { isWhole: boolean }) | null = null
  function close(): void {
    if (piece) pieces.push(piece)
    piece = null
  }
  for (let lineStart = 0; lineStart < markdown.length; ) {
    const lineFeed = markdown.indexOf('\n', lineStart)
    const line = markdown.slice(lineStart, lineFeed === -1 ? markdown.length : lineFeed).replace(/\r$/, '')
    const end = lineStart + line.length
    if (fence && piece) {
      piece.end = end
      if (closesFence(line, fence)) {
        fence = null
        piece.isWhole = true
      }
    } else if (!line.trim()) close()
    else {
      fence = openingFence(line)
      const marker = fence ? null : lineMarker.exec(line)
      const isHeading = /^ {0,3}#{1,6}(?:[ \t]|$)/.test(line)
      const startsBlock = fence || isHeading || /^[ \t]*(?:[-*+]|\d+[.)])[ \t]/.test(line)
      if (startsBlock || (piece?.isWhole && marker?.index !== 0)) close()
      piece ??= { start: lineStart, end, isFenced: fence !== null, isWhole: false }
      if (marker?.[1]) {
        piece.end = lineStart + marker.index
        piece.blockId = marker[1]
        close()
      } else {
        piece.end = end
        piece.isWhole = isHeading
      }
    }
    lineStart = lineFeed === -1 ? markdown.length : lineFeed + 1
  }
  // A fence that nobody closed reaches to the end of the note, and so would a marker in it.
  if (!fence) close()
  return pieces
}

function describe(markdown: string, blockId: string, { start, end }: Piece, linkLabel?: string): NoteBlock {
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
