import type { RichTextDocument, RichTextNode } from './formats'

/**
 * A stored text with further blocks behind the one that has or holds this id, else at its end. null: the text can't be
 * read, and must not be written over.
 */
export function appendNodes(content: string, nodes: readonly RichTextNode[], blockId = ''): string | null {
  const document = readDocument(content)
  if (!document) return null
  const before = document.content ?? []
  const isEmpty = before.length === 1 && before[0]?.type === 'paragraph' && !before[0].content?.length
  const place = blockId ? before.findIndex((block) => JSON.stringify(block).includes(blockId)) + 1 : 0
  const kept = isEmpty ? [] : [...before]
  kept.splice(place || kept.length, 0, ...nodes)
  return JSON.stringify({ ...document, content: kept })
}

function readDocument(content: string): RichTextDocument | null {
  if (!content.trim()) return { type: 'doc', content: [] }
  try {
    const document = JSON.parse(content) as RichTextDocument | null
    const isWhole = document?.type === 'doc' && (document.content === undefined || Array.isArray(document.content))
    return isWhole ? document : null
  } catch {
    return null
  }
}
