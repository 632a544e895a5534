import type { TFunction } from 'i18next'
import { currentLanguage } from '@/i18n'
import { parseServerDate } from '@/lib/serverTime'

/** For a day how long ago it was, then the day and the hour. */
export function formatCommentAge(createdAt: string, t: TFunction, now = Date.now()): string {
  const time = parseServerDate(createdAt)
  if (!time) return ''
  const seconds = Math.max(0, Math.floor((now - time.getTime()) / 1000))
  if (seconds < 60) return t('common.justNow')
  if (seconds < 3600) return t('common.minutesAgo', { count: Math.floor(seconds / 60) })
  if (seconds < 86_400) return t('common.hoursAgo', { count: Math.floor(seconds / 3600) })
  const parts = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const
  return time.toLocaleString(currentLanguage(), parts)
}
