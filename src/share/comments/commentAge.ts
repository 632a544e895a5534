import type { TFunction } from 'i18next'
import { formatRecentTime, formatRelative } from '@/lib/formatDate'

/** For a day how long ago it was, then the day and the hour. */
export function formatCommentAge(createdAt: string, t: TFunction, now?: number): string {
  return formatRelative(createdAt, (age, count) => t(`common.${age}`, { count }), 1, now) || formatRecentTime(createdAt)
}
