/*
 * Describes the shape of rich-text JSON and determines formats in two independent ways. One judges
 * the text itself, from the strictest sign to the weakest, and falls back to Markdown. The other
 * only maps a declared name to its usual spelling and never looks at the text.
 */
import type { ContentFormat } from '@/api/records'

export type { ContentFormat }

/** The format that the text itself suggests, whatever its record says. */
type DetectedContentFormat = 'empty' | 'tiptap-json' | 'html' | 'md'

export interface RichTextMark {
  type: string
  attrs?: Record<string, unknown>
}

export interface RichTextNode {
  type: string
  attrs?: Record<string, unknown>
  content?: RichTextNode[]
  marks?: RichTextMark[]
  text?: string
}

export interface RichTextDocument extends RichTextNode {
  type: 'doc'
}

/**
 * One shared object, so changing it in place would affect every importer.
 */
export const EMPTY_RICH_TEXT_DOC: RichTextDocument = { type: 'doc', content: [{ type: 'paragraph' }] }
const invisible = '[\\s\\uFEFF\\u200B\\u200C\\u200D]'
/**
 * The lookbehind lets a match at the end begin only at the first blank of a run, which spares a
 * new search from each blank in it.
 */
const invisibleEnds = new RegExp(`^${invisible}+|(?<!${invisible})${invisible}+$`, 'g')

const formatNames: Record<string, ContentFormat> = {
  md: 'markdown',
  markdown: 'markdown',
  json: 'tiptap-json',
  tiptap: 'tiptap-json',
  'tiptap-json': 'tiptap-json',
  htm: 'html',
  html: 'html',
}

export function detectFormat(content: string | null | undefined): DetectedContentFormat {
  const text = (content ?? '').replace(invisibleEnds, '')
  if (!text || text === '{}' || text === '[]') return 'empty'
  if (text.startsWith('{') && isRichTextJson(text)) return 'tiptap-json'
  // Comments are skipped only for this check. The tag check below reads the whole text, so `<!-- a
  // --><p>x</p>` counts as Markdown.
  const head = text
    .replace(/^(?:<!--[\s\S]*?-->\s*)+/, '')
    .slice(0, 20)
    .toLowerCase()
  if (head.startsWith('<!doctype') || head.startsWith('<html')) return 'html'
  if (/^<[a-z][a-z0-9-]*[\s/>]/i.test(text) && /<\/?[a-z][^<>]*>/i.test(text)) return 'html'
  return 'md'
}

function isRichTextJson(text: string): boolean {
  try {
    const value: unknown = JSON.parse(text)
    if (typeof value !== 'object' || value === null || !('type' in value)) return false
    // A `doc` may lack content; any other type needs an array of it.
    return (
      value.type === 'doc' || (typeof value.type === 'string' && 'content' in value && Array.isArray(value.content))
    )
  } catch {
    return false
  }
}

/** Unknown names are returned trimmed and in lower case. */
export function normalizeContentFormat(value: string | null | undefined): ContentFormat | (string & {}) {
  const name = (value ?? '').trim().toLowerCase()
  if (!name) return 'tiptap-json'
  // `hasOwn` keeps names such as `constructor` from finding inherited properties.
  return Object.hasOwn(formatNames, name) ? (formatNames[name] as ContentFormat) : name
}
