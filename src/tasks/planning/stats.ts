import type { CheckinStatus } from '@/api/routes/habits'
import { clamp } from '@/lib/clamp'
import { isDateKey, parseLocalDateKey } from '@/lib/dateKeys'
import { parseServerDate } from '@/lib/serverTime'

/** Parses a day as local time, and a time without a zone as UTC, which the server uses. */
export function parseDateValue(value: string | null | undefined): Date | null {
  if (!value) return null
  if (!/^\d{4}-\d{2}-\d{2}$/.test(value)) return parseServerDate(value)
  return isDateKey(value) ? new Date(parseLocalDateKey(value).setHours(0)) : null
}

export const percentOf = (part: number, total: number) => (total === 0 ? 0 : Math.round((part / total) * 100))

/** Five levels of colour, for 0 to 4 or more. */
export function heatmapColorClass(count: number): string {
  const levels = ['bg-hover', 'bg-success/25', 'bg-success/45', 'bg-success/70', 'bg-success']
  return levels[clamp(count, 0, 4)] as string
}

export function checkinStatusClass(status: CheckinStatus | null | undefined): string {
  switch (status) {
    case 'success':
      return 'bg-success/15 text-success'
    case 'partial':
      return 'bg-warning/15 text-warning'
    case 'failure':
      return 'bg-danger/15 text-danger'
    default:
      return 'bg-hover text-secondary'
  }
}
