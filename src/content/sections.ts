import type { SubdocumentManifest } from '@/api/routes/notes'
import type { RichTextNode } from './formats'

/*
 * Very long rich-text notes are edited in sections, each with a document of its own. Client and server split them at the
 * same blocks, and derive the same ids.
 */

type SectionPlace = SubdocumentManifest['sections'][number]

export interface NoteSection extends SectionPlace {
  /** Rich-text JSON of the section's blocks. */
  content: string
}

const maxBlocks = 250
const opening = '{"type":"doc","content":['
const end = ']}'

export const rootGuidOf = (noteId: string) => `sorna-root-${guidPart(noteId)}`

function guidPart(text: unknown): string {
  return String(text ?? '')
    .replace(/[^\w-]/g, '_')
    .slice(0, 96)
}

/**
 * Splits at each heading of level 1 or 2, and after `maxBlocks` blocks. Returns null if the text isn't a rich-text
 * document.
 */
export function buildSubdocumentSections(noteId: string, content: string): NoteSection[] | null {
  const blocks = readBlocks(content)
  if (!blocks) return null
  const starts = [0]
  blocks.forEach((block, index) => {
    const isFull = index - (starts.at(-1) as number) >= maxBlocks
    if (index > 0 && (isFull || opensSection(block))) starts.push(index)
  })
  const known = new Set<string>()
  return starts.map((startBlock, index) => {
    const endBlock = starts[index + 1] ?? blocks.length
    const sectionBlocks = blocks.slice(startBlock, endBlock)
    const blockId = sectionBlocks.map(({ attrs }) => attrs?.blockId).find((id) => typeof id === 'string')
    const name = `section-${guidPart(blockId) || index}`
    const id = known.has(name) ? `${name}-${index}` : name
    known.add(id)
    const guid = `sorna-subdoc-${guidPart(noteId)}-${id}`
    return { id, guid, startBlock, endBlock, content: JSON.stringify({ type: 'doc', content: sectionBlocks }) }
  })
}

const opensSection = ({ type, attrs }: RichTextNode) => type === 'heading' && Number(attrs?.level) <= 2

function readBlocks(content: string): RichTextNode[] | null {
  try {
    const document = JSON.parse(content)
    return document?.type === 'doc' && Array.isArray(document.content) ? document.content : null
  } catch {
    return null
  }
}

/** Joins the sections into one document. Returns null if one of them is invalid. */
export function assembleWindowedDocument(contents: readonly string[]): string | null {
  const areAllValid = contents.every((text) => text.startsWith(opening) && text.endsWith(end) && isSectionContent(text))
  const blocks = contents.map((text) => text.slice(opening.length, -end.length)).filter(Boolean)
  return areAllValid ? opening + blocks.join() + end : null
}

const isSectionContent = (content: string) => readBlocks(content) !== null
