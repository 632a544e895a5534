import { formatDayAndTime } from '@/lib/formatDate'

/** Reports of other servers may lack figures, or hold odd ones. */
export function countOrZero(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? number : 0
}

export const formatImportTime = (value: string | null | undefined) => formatDayAndTime(value) || value || '—'
