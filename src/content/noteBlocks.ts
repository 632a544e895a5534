import type { NoteBlock } from '@/api/routes/blocks'
import { closesFence, type Fence, openingFence } from './codeRanges'
import type { RichTextDocument, RichTextNode } from './formats'
import { markdownToPlainText } from './markdownToPlainText'

/** The text of a rich-text document or of one of its nodes: one line for each text block. */
export function richTextToPlainText(node: RichTextDocument | RichTextNode): string {
  const lines: string[] = []
  const walk = ({ type, attrs, text, content }: RichTextNode) => {
    if (text !== undefined) add(text)
    else if (type === 'hardBreak') add('\n')
    else if (type === 'mathInline') add(String(attrs?.latex ?? ''))
    else if (type === 'mathBlock') lines.push(String(attrs?.latex ?? ''))
    else if (type === 'footnoteDefinition') lines.push(String(attrs?.content ?? ''))
    else if (textBlocks.has(type)) lines.push('')
    content?.forEach(walk)
  }
  const add = (text: string) => {
    if (lines.length === 0) lines.push('')
    lines[lines.length - 1] += text
  }
  walk(node)
  return lines.join('\n')
}

const textBlocks = new Set(['paragraph', 'heading', 'codeBlock'])

/** Every block of a rich-text document that a link can point to. */
export function listRichTextBlocks(document: RichTextDocument): NoteBlock[] {
  const blocks: NoteBlock[] = []
  const walk = (node: RichTextNode) => {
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
  const blocks: NoteBlock[] = []
  if (!markdown.includes('^blk_')) return blocks
  let fence: Fence | null = null
  let start: number | null = null
  for (let lineStart = 0; lineStart < markdown.length; ) {
    const lineFeed = markdown.indexOf('\n', lineStart)
    const end = lineFeed === -1 ? markdown.length : lineFeed
    const line = markdown.slice(lineStart, end).replace(/\r$/, '')
    if (fence) {
      if (closesFence(line, fence)) fence = null
    } else if (!line.trim()) {
      start = null
    } else {
      fence = openingFence(line)
      if (start === null || /^[ \t]*(?:[-*+]|\d+[.)]|#{1,6})[ \t]/.test(line)) start = lineStart
      const marker = fence ? null : /(?:^|(?<![ \t])[ \t]+)\^(blk_[A-Za-z0-9_-]{6,})[ \t]*$/.exec(line)
      if (marker?.[1]) {
        const source = markdown.slice(start, lineStart + marker.index)
        blocks.push({
          blockId: marker[1],
          blockType: markdownBlockType(source),
          plainText: fencedText(source) ?? markdownToPlainText(source, linkLabel),
          startOffset: start,
        })
        start = null
      }
    }
    lineStart = end + 1
  }
  return blocks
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
