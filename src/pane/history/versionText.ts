import type { TFunction } from 'i18next'
import type { NoteVersion } from '@/api/routes/sharing'
import { normalizeToMarkdown } from '@/content/contentFormat'
import { type Age, formatRecentTime, formatRelative } from '@/lib/formatDate'
import '../texts'

const formatNames: Record<string, string> = { markdown: 'Markdown', 'tiptap-json': 'Rich Text', html: 'HTML' }

/** The same words in every language. */
export const getContentFormatLabel = (format: string | undefined) => formatNames[format ?? ''] ?? 'Unknown'

/** A version of any format as Markdown, or whatever can still be read of it. */
export function getVersionPreviewText({
  content = '',
  contentText = '',
  contentFormat = 'tiptap-json',
}: Pick<NoteVersion, 'content' | 'contentText' | 'contentFormat'>): string {
  if (contentFormat === 'markdown') return content || contentText
  try {
    const markdown = normalizeToMarkdown(content, contentText)
    const isUnread = contentFormat === 'tiptap-json' && markdown === content && contentText !== ''
    return (!isUnread && markdown) || contentText || content
  } catch (error) {
    console.warn('[VersionHistoryPanel] preview conversion failed:', error)
    return contentText || content
  }
}

/** How long ago it was, for a week; day and time after that. */
export function formatVersionTime(createdAt: string, translate: TFunction, now?: number): string {
  const words = (age: Age, n?: number) => translate(`versions.${age}`, { n })
  return formatRelative(createdAt, words, 7, now) || formatRecentTime(createdAt)
}
