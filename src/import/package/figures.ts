import { currentLanguage } from '@/i18n'
import { parseServerDate } from '@/lib/serverTime'

/** Reports of other servers may lack figures, or hold odd ones. */
export function countOrZero(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? number : 0
}

export function formatImportTime(value: string | null | undefined): string {
  if (!value) return '—'
  const time = parseServerDate(value)
  if (!time) return value
  return time.toLocaleString(currentLanguage(), { dateStyle: 'medium', timeStyle: 'short' })
}
