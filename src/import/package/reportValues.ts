import { formatDayAndTime } from '@/lib/formatDate'

/** For reports of older servers, whose numbers may be missing or invalid. */
export function countOrZero(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? number : 0
}

export const formatImportTime = (value: string | null | undefined) => formatDayAndTime(value) || value || '—'
