import type { TFunction } from 'i18next'
import type { NoteVersion } from '@/api/routes/sharing'
import { normalizeToMarkdown } from '@/content/contentFormat'
import { parseServerDate } from '@/lib/serverTime'

const formatNames: Record<string, string> = { markdown: 'Markdown', 'tiptap-json': 'Rich Text', html: 'HTML' }

/** The same words in every language. */
export function getContentFormatLabel(format: string | undefined): string {
  return formatNames[format ?? ''] ?? 'Unknown'
}

/** A version of any format as Markdown, or whatever can still be read of it. */
export function getVersionPreviewText(version: Pick<NoteVersion, 'content' | 'contentText' | 'contentFormat'>): string {
  const { content = '', contentText = '', contentFormat = 'tiptap-json' } = version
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

const minute = 60_000

/** How long ago it was, for a week; day and time after that. */
export function formatVersionTime(createdAt: string, translate: TFunction, language: string, now = Date.now()): string {
  const time = parseServerDate(createdAt)
  if (!time) return ''
  const minutes = Math.floor((now - time.getTime()) / minute)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (minutes < 1) return translate('versions.justNow')
  if (hours < 1) return translate('versions.minutesAgo', { n: minutes })
  if (days < 1) return translate('versions.hoursAgo', { n: hours })
  if (days < 7) return translate('versions.daysAgo', { n: days })
  return time.toLocaleString(language, { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' })
}
