/*
 * Repairs a document by a round trip: it is written as HTML and parsed again with the same
 * inline-image schema, which keeps only what that schema can represent. A failure in either
 * direction is logged and ends in the empty document.
 */
import { EMPTY_RICH_TEXT_DOC, type RichTextDocument } from './formats'
import { getInlineImageSchema } from './headlessExtensions'
import { htmlToRichText, richTextToHtml } from './richTextHtml'

declare global {
  interface Window {
    /** For debugging: the last document that needed repair, and the result. */
    __lastDirtyDoc?: unknown
    /**
     * After a failed repair, this still holds the result of an earlier successful one, if any, and
     * doesn't match the dirty document.
     */
    __lastRepairedDoc?: unknown
  }
}

/** Drops everything that the schema rejects. Returns an empty document if that fails: callers must not store it. */
export function tiptapSchemaRepair(document: RichTextDocument | null | undefined): RichTextDocument {
  if (!document || typeof document !== 'object') return EMPTY_RICH_TEXT_DOC
  console.log('[tiptapSchemaRepair] input doc:', summary(document))
  window.__lastDirtyDoc = document
  let html: string
  try {
    html = richTextToHtml(document, getInlineImageSchema())
    console.log('[tiptapSchemaRepair] HTML length:', html.length)
  } catch (error) {
    console.warn('[tiptapSchemaRepair] generateHTML failed:', error)
    return EMPTY_RICH_TEXT_DOC
  }
  try {
    const repaired = htmlToRichText(html, getInlineImageSchema())
    window.__lastRepairedDoc = repaired
    console.log('[tiptapSchemaRepair] output doc:', summary(repaired))
    return repaired
  } catch (error) {
    console.warn('[tiptapSchemaRepair] headless Editor parseHTML failed:', error)
    return EMPTY_RICH_TEXT_DOC
  }
}

function summary({ type, content }: RichTextDocument): { type: 'doc'; childCount: number; childTypes: string[] } {
  // The input may be malformed, so content that isn't an array counts as no children instead of
  // throwing.
  const children = Array.isArray(content) ? content : []
  return { type, childCount: children.length, childTypes: children.slice(0, 20).map((child) => child?.type) }
}
