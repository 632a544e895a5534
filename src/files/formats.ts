import { clockOf, toDateKey } from '@/lib/dateKeys'
import { formatBytes } from '@/lib/formatBytes'
import { parseServerDate } from '@/lib/serverTime'

/** "1.50 KB", "12 MB" */
export const formatFileSize = (bytes: number | undefined) => formatBytes(bytes, { decimals: 2, wholeFrom: 10 })

/** In local time, as 2026-03-01 09:05; what is no time stays as it is. */
export function formatServerDateTime(text: string | undefined): string {
  const date = parseServerDate(text)
  return date ? `${toDateKey(date)} ${clockOf(date)}` : (text ?? '')
}
