/*
 * Turns stored versions into text for display: a format label, a Markdown preview and a time. Each
 * function has a fallback, so odd input still gives some text where there is any.
 */
import type { TFunction } from 'i18next'
import type { NoteVersion } from '@/api/routes/sharing'
import { normalizeToMarkdown } from '@/content/contentFormat'
import { type Age, formatRecentTime, formatRelative } from '@/lib/formatDate'
import '../texts'

const formatNames: Record<string, string> = { markdown: 'Markdown', 'tiptap-json': 'Rich Text', html: 'HTML' }

/** Format names are not translated. */
export const getContentFormatLabel = (format: string | undefined) => formatNames[format ?? ''] ?? 'Unknown'

/** Converts a version of any format to Markdown. Falls back to its plain text. */
export function getVersionPreviewText({
  content = '',
  contentText = '',
  contentFormat = 'tiptap-json',
}: Pick<NoteVersion, 'content' | 'contentText' | 'contentFormat'>): string {
  if (contentFormat === 'markdown') return content || contentText
  try {
    const markdown = normalizeToMarkdown(content, contentText)
    // Rich text that comes back unchanged was not converted, so the plain text is better. With
    // content 'just words' and plain text 'plain', the result is 'plain'.
    const isUnconverted = contentFormat === 'tiptap-json' && markdown === content && contentText !== ''
    return (!isUnconverted && markdown) || contentText || content
  } catch (error) {
    console.warn('[VersionHistoryPanel] preview conversion failed:', error)
    return contentText || content
  }
}

export function formatVersionTime(createdAt: string, translate: TFunction, now?: number): string {
  const formatAge = (age: Age, n?: number) => translate(`versions.${age}`, { n })
  // From seven days on the relative text is empty, and the date is shown instead. `now` only
  // affects the relative text.
  return formatRelative(createdAt, formatAge, 7, now) || formatRecentTime(createdAt)
}
