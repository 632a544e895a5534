import type { Note } from '@/api/records'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { clamp } from '@/lib/clamp'

/** The passage that a comment refers to. Offsets count the editor's flattened text: see `surface.ts`. */
export interface CommentAnchor {
  version: 1
  kind: 'text'
  editor: 'tiptap' | 'markdown'
  quote: string
  prefix: string
  suffix: string
  start: number
  /** End of the whole passage, also if `quote` is shortened. */
  end: number
  createdAt: number
  /** An author has replaced its end, and may still be typing the new one. Only in anchors that follow the text. */
  isBeingTyped?: true | undefined
}

interface SelectedPassage {
  editor: CommentAnchor['editor']
  documentText: string
  start: number
  end: number
}

const maxQuoteLength = 1200
export const ANCHOR_CONTEXT_LENGTH = 32

export function buildCommentAnchor({ editor, documentText, start, end }: SelectedPassage): CommentAnchor | null {
  const from = clamp(Math.trunc(start), 0, documentText.length)
  const passage = trimPassage(documentText, from, clamp(Math.trunc(end), from, documentText.length))
  const quote = passage.quote.slice(0, maxQuoteLength)
  return quote ? { version: 1, kind: 'text', editor, ...passage, quote, createdAt: Date.now() } : null
}

/** The passage without white space around it, with its context. */
export function trimPassage(text: string, from: number, to: number) {
  const passage = text.slice(from, to)
  const quote = passage.trim()
  const start = from + passage.length - passage.trimStart().length
  const end = start + quote.length
  return {
    quote,
    prefix: text.slice(Math.max(0, start - ANCHOR_CONTEXT_LENGTH), start),
    suffix: text.slice(end, end + ANCHOR_CONTEXT_LENGTH),
    start,
    end,
  }
}

/** null for invalid anchors: the comment then refers to the whole note. */
export function parseCommentAnchor(
  stored: string | object | null | undefined,
  maxLength = maxQuoteLength,
): CommentAnchor | null {
  const value = typeof stored === 'string' ? parseJson(stored) : stored
  if (!value || typeof value !== 'object') return null
  const { version, kind, editor, quote, prefix, suffix, start, end, createdAt } = value as Record<string, unknown>
  if (version !== 1 || kind !== 'text' || (editor !== 'tiptap' && editor !== 'markdown')) return null
  if (typeof quote !== 'string' || !quote.trim() || !isFiniteNumber(start) || !isFiniteNumber(end)) return null
  return {
    version,
    kind,
    editor,
    quote: quote.slice(0, maxLength),
    prefix: typeof prefix === 'string' ? prefix.slice(-ANCHOR_CONTEXT_LENGTH) : '',
    suffix: typeof suffix === 'string' ? suffix.slice(0, ANCHOR_CONTEXT_LENGTH) : '',
    start: Math.max(0, Math.trunc(start)),
    end: Math.max(0, Math.trunc(end)),
    createdAt: isFiniteNumber(createdAt) ? Math.trunc(createdAt) : 0,
    ...('isBeingTyped' in value && { isBeingTyped: true }),
  }
}

export function serializeCommentAnchor({
  version,
  kind,
  editor,
  quote,
  prefix,
  suffix,
  start,
  end,
  createdAt,
}: CommentAnchor): string {
  return JSON.stringify({ version, kind, editor, quote, prefix, suffix, start, end, createdAt })
}

export function readableQuote({ editor, quote }: CommentAnchor): string {
  return editor === 'markdown' ? stripBlockMarkerTokens(quote) : quote
}

export function shortenCommentQuote(anchor: CommentAnchor, limit = 100): string {
  const line = readableQuote(anchor).replace(/\s+/g, ' ').trim()
  return line.length > limit ? `${line.slice(0, limit)}…` : line
}

type NoteAccess = Pick<Note, 'permission'> | null | undefined

/** The user's own notes have no `permission`. */
export function canCommentOnNote(note: NoteAccess): boolean {
  return !!note && (!note.permission || ['manage', 'write', 'comment'].includes(note.permission))
}

/** Whether the user may resolve threads and delete comments of others. */
export const canManageNoteComments = (note: NoteAccess) => !!note && (!note.permission || note.permission === 'manage')

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
