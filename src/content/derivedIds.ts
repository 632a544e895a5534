import type { RichTextDocument, RichTextNode } from './formats'
import { hashMarkdownBlock } from './markdownBlocks'
import { namesOfKinds } from './nodeKinds'

/* Imported notes have no block ids. Clients and server derive them from the content, so that all use the same ids. */

export const blockIdTypes: string[] = namesOfKinds(({ hasId }) => hasId === true)
const typesWithId = new Set(blockIdTypes)
const textBlocks = new Set<string>(namesOfKinds(({ holds }) => holds === 'text'))

/** `count` distinguishes blocks of a note with the same content. */
export function deriveBlockId(noteId: string, source: string, count: number): string {
  const digits = hashMarkdownBlock(`${noteId} ${count} ${source}`) + hashMarkdownBlock(`${source} ${count} ${noteId}`)
  return `blk_${digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')}`
}

/** A node of the stored JSON, or of the editor's document. */
interface AnyBlock {
  type: string | { name: string }
  attrs?: Readonly<Record<string, unknown>>
  text?: string
  content?: { forEach(visit: (child: AnyBlock) => void): void }
}

/** Returns one id for each block that lacks one, in document order. */
export function deriveMissingIds(noteId: string, document: AnyBlock): string[] {
  const usedIds = new Set<unknown>()
  const missing: AnyBlock[] = []
  function visit(block: AnyBlock): void {
    if (typesWithId.has(typeOf(block))) {
      if (block.attrs?.blockId) usedIds.add(block.attrs.blockId)
      else missing.push(block)
    }
    if (!textBlocks.has(typeOf(block))) block.content?.forEach(visit)
  }
  visit(document)
  const counts = new Map<string, number>()
  return missing.map((block) => {
    const source = `${typeOf(block)} ${textOf(block)}`
    let count = counts.get(source) ?? 0
    let id: string
    do id = deriveBlockId(noteId, source, ++count)
    while (usedIds.has(id))
    counts.set(source, count)
    return id
  })
}

const typeOf = ({ type }: AnyBlock) => (typeof type === 'string' ? type : type.name)

function textOf({ attrs, text, content }: AnyBlock): string {
  let result = text ?? String(attrs?.latex ?? attrs?.src ?? attrs?.href ?? '')
  content?.forEach((child) => {
    result += textOf(child)
  })
  return result
}

export function withDerivedIds(noteId: string, document: RichTextDocument): RichTextDocument {
  const ids = deriveMissingIds(noteId, document)
  if (ids.length === 0) return document
  let next = 0
  function addIds<T extends RichTextNode>(node: T): T {
    const lacksId = typesWithId.has(node.type) && !node.attrs?.blockId
    const attrs = lacksId ? { ...node.attrs, blockId: ids[next++] } : node.attrs
    const content = textBlocks.has(node.type) ? node.content : node.content?.map(addIds)
    return { ...node, ...(attrs && { attrs }), ...(content && { content }) }
  }
  return addIds(document)
}
