import type { SubdocumentManifest } from '@/api/routes/notes'
import type { RichTextNode } from './formats'

/* Very long rich-text notes are edited in sections. Client and server derive the same sections and ids. */

type SectionRange = SubdocumentManifest['sections'][number]

export interface EditorSection extends SectionRange {
  /** Rich-text JSON of the section's blocks. */
  content: string
}

const maxBlocks = 250
const documentStart = '{"type":"doc","content":['
const documentEnd = ']}'

export const rootGuidOf = (noteId: string) => `sorna-root-${guidPart(noteId)}`

function guidPart(text: unknown): string {
  return String(text ?? '')
    .replace(/[^\w-]/g, '_')
    .slice(0, 96)
}

/** Splits at headings of level 1 and 2, and after `maxBlocks` blocks. Returns null if the text isn't rich text. */
export function buildSubdocumentSections(noteId: string, content: string): EditorSection[] | null {
  const blocks = readBlocks(content)
  if (!blocks) return null
  const starts = [0]
  blocks.forEach((block, index) => {
    const isFull = index - (starts.at(-1) as number) >= maxBlocks
    if (index > 0 && (isFull || opensSection(block))) starts.push(index)
  })
  const usedIds = new Set<string>()
  return starts.map((startBlock, index) => {
    const endBlock = starts[index + 1] ?? blocks.length
    const sectionBlocks = blocks.slice(startBlock, endBlock)
    const blockId = sectionBlocks.map(({ attrs }) => attrs?.blockId).find((id) => typeof id === 'string')
    const name = `section-${guidPart(blockId) || index}`
    const id = usedIds.has(name) ? `${name}-${index}` : name
    usedIds.add(id)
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
  const areAllValid = contents.every(
    (text) => text.startsWith(documentStart) && text.endsWith(documentEnd) && isSectionContent(text),
  )
  const blocks = contents.map((text) => text.slice(documentStart.length, -documentEnd.length)).filter(Boolean)
  return areAllValid ? documentStart + blocks.join() + documentEnd : null
}

const isSectionContent = (content: string) => readBlocks(content) !== null
