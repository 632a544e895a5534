import type { TFunction } from 'i18next'
import { formatRecentTime, formatRelative } from '@/lib/formatDate'

/** "5 minutes ago" during the first day, then date and time. */
export function formatCommentAge(createdAt: string, t: TFunction, now?: number): string {
  return formatRelative(createdAt, (age, count) => t(`common.${age}`, { count }), 1, now) || formatRecentTime(createdAt)
}
