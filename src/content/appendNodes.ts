/*
 * Parses a rich text document from JSON, inserts nodes among its top-level blocks and serializes
 * it again with its other properties kept.
 */
import type { RichTextDocument, RichTextNode } from './formats'

/** Inserts after the block with `blockId`, else at the end. null: unreadable text, which must not be overwritten. */
export function appendNodes(content: string, nodes: readonly RichTextNode[], blockId = ''): string | null {
  const document = readDocument(content)
  if (!document) return null
  const before = document.content ?? []
  const isEmpty = before.length === 1 && before[0]?.type === 'paragraph' && !before[0].content?.length
  // Searches the block's whole JSON, so an id on a nested block selects the top-level block around
  // it.
  const hasId = (block: RichTextNode) => !!blockId && JSON.stringify(block).includes(`"blockId":"${blockId}"`)
  const blocks = isEmpty ? [] : [...before]
  // A match at index 2 inserts at 3. Without a match, -1 + 1 is 0, which falls back to the end.
  blocks.splice(before.findIndex(hasId) + 1 || blocks.length, 0, ...nodes)
  return JSON.stringify({ ...document, content: blocks })
}

function readDocument(content: string): RichTextDocument | null {
  if (!content.trim()) return { type: 'doc', content: [] }
  try {
    const document = JSON.parse(content) as RichTextDocument | null
    const isValid = document?.type === 'doc' && (document.content === undefined || Array.isArray(document.content))
    return isValid ? document : null
  } catch {
    return null
  }
}
