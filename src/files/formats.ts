import { formatBytes } from '@/lib/formatBytes'
import { parseServerDate } from '@/lib/serverTime'

/** "1.50 KB", "12 MB" */
export const formatFileSize = (bytes: number | undefined) => formatBytes(bytes, { decimals: 2, wholeFrom: 10 })

export const dayOf = (date: Date) => `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`

const two = (value: number) => String(value).padStart(2, '0')
export const timeOf = (date: Date) => `${two(date.getHours())}:${two(date.getMinutes())}`

/** In local time, as 2026-03-01 09:05; what is no time stays as it is. */
export function formatServerDateTime(text: string | undefined): string {
  const date = parseServerDate(text)
  return date ? `${dayOf(date)} ${timeOf(date)}` : (text ?? '')
}
