import type { Note } from '@/api/records'
import { appendNodes } from '@/content/appendNodes'
import { findCodeRanges } from '@/content/codeRanges'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { inEditorForm } from '@/content/richTextPatch/editorForm'
import { t } from '@/i18n'

interface GrownCopy {
  content: string
  contentText: string
  /** How many of its blocks were there before. */
  kept: number
}

/**
 * The first `kept` blocks of a copy, and behind them what `own` says beyond these and beyond the note. null: it can't be
 * read as what it is.
 */
export function withLaterWords(copy: Note, kept: number, own: string, note: string): GrownCopy | null {
  return copy.contentFormat === 'markdown' ? growMarkdown(copy, kept, own, note) : growRichText(copy, kept, own, note)
}

function growMarkdown(copy: Note, kept: number, own: string, note: string): GrownCopy {
  const earlier = piecesOf(copy.content).slice(0, kept)
  const known = new Set([...earlier, ...piecesOf(note)])
  const content = [...earlier, ...piecesOf(own).filter((piece) => !known.has(piece))].join('\n\n')
  return { content, contentText: markdownToPlainText(content, t('links.defaultLabel')), kept: earlier.length }
}

/** Cut at its blank lines, but for those inside of code. */
function piecesOf(text: string): string[] {
  const code = findCodeRanges(text)
  const pieces: string[] = []
  let start = 0
  for (const { 0: gap, index } of text.matchAll(/\n(?:[ \t]*\n)+/g)) {
    if (code.some(({ from, to }) => from <= index && index < to)) continue
    pieces.push(text.slice(start, index))
    start = index + gap.length
  }
  return [...pieces, text.slice(start)].map((piece) => piece.trimEnd()).filter(Boolean)
}

function growRichText(copy: Note, kept: number, own: string, note: string): GrownCopy | null {
  const [stored, written, others] = [copy.content, own, note].map(readBlocks)
  if (!stored || !written || !others) return null
  const earlier = stored.slice(0, kept)
  const known = new Set([...earlier, ...others].map(withoutIds))
  const later = written.map(withoutIds).filter((block) => !known.has(block))
  const content = appendNodes(
    JSON.stringify({ type: 'doc', content: earlier }),
    later.map((block) => JSON.parse(block) as RichTextNode),
  )
  if (content === null) return null
  const contentText = richTextToPlainText(JSON.parse(content) as RichTextDocument)
  return { content, contentText, kept: earlier.length }
}

function readBlocks(text: string): RichTextNode[] | null {
  try {
    const document = JSON.parse(text || '{"type":"doc"}') as RichTextDocument | null
    return document?.type === 'doc' ? (document.content ?? []) : null
  } catch {
    return null
  }
}

/** The same block may stand in the copy already, in other words: it needs an id of its own there. */
const withoutIds = (block: RichTextNode) =>
  JSON.stringify(inEditorForm(block), (name, value) => (name === 'blockId' ? null : value))
