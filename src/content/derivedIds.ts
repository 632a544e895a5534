import type { RichTextDocument, RichTextNode } from './formats'
import { hashMarkdownBlock } from './markdownBlocks'
import { namesOfKinds } from './nodeKinds'

/*
 * Notes that came from elsewhere are stored without ids for their blocks. Whoever opens one works them out alike, so that
 * two windows mean the same block by the same id.
 */

/** The blocks that links can point to and that are saved one by one. */
export const blockIdTypes: string[] = namesOfKinds(({ hasId }) => hasId === true)
const carriesId = new Set(blockIdTypes)
const textBlocks = new Set<string>(namesOfKinds(({ holds }) => holds === 'text'))

/** `count` tells apart blocks of one note that say the same. */
export function deriveBlockId(noteId: string, source: string, count: number): string {
  const digits = hashMarkdownBlock(`${noteId} ${count} ${source}`) + hashMarkdownBlock(`${source} ${count} ${noteId}`)
  return `blk_${digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')}`
}

/** A block of a document, whether in the editor or as it is stored. */
interface AnyBlock {
  type: string | { name: string }
  attrs?: Readonly<Record<string, unknown>>
  text?: string
  content?: { forEach(visit: (child: AnyBlock) => void): void }
}

/** An id for each block that has none, in the order in which they begin. */
export function deriveMissingIds(noteId: string, document: AnyBlock): string[] {
  const taken = new Set<unknown>()
  const nameless: AnyBlock[] = []
  function visit(block: AnyBlock): void {
    if (carriesId.has(typeOf(block))) {
      if (block.attrs?.blockId) taken.add(block.attrs.blockId)
      else nameless.push(block)
    }
    if (!textBlocks.has(typeOf(block))) block.content?.forEach(visit)
  }
  visit(document)
  const counts = new Map<string, number>()
  return nameless.map((block) => {
    const source = `${typeOf(block)} ${wordsOf(block)}`
    let count = counts.get(source) ?? 0
    let id: string
    do id = deriveBlockId(noteId, source, ++count)
    while (taken.has(id))
    counts.set(source, count)
    return id
  })
}

const typeOf = ({ type }: AnyBlock) => (typeof type === 'string' ? type : type.name)

function wordsOf({ attrs, text, content }: AnyBlock): string {
  let words = text ?? String(attrs?.latex ?? attrs?.src ?? attrs?.href ?? '')
  content?.forEach((child) => {
    words += wordsOf(child)
  })
  return words
}

/** A stored text with an id for every block: the ids that the editor gives it, too. */
export function withDerivedIds(noteId: string, document: RichTextDocument): RichTextDocument {
  const ids = deriveMissingIds(noteId, document)
  if (ids.length === 0) return document
  let next = 0
  function give<T extends RichTextNode>(node: T): T {
    const isNameless = carriesId.has(node.type) && !node.attrs?.blockId
    const attrs = isNameless ? { ...node.attrs, blockId: ids[next++] } : node.attrs
    const content = textBlocks.has(node.type) ? node.content : node.content?.map(give)
    return { ...node, ...(attrs && { attrs }), ...(content && { content }) }
  }
  return give(document)
}
