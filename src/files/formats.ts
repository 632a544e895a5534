/*
 * Turns byte counts and server times into short texts for display.
 */
import { toDateKey, toLocalTime } from '@/lib/dateKeys'
import { formatBytes } from '@/lib/formatBytes'
import { parseServerDate } from '@/lib/serverTime'

/** "1.50 KB", "12 MB" */
export const formatFileSize = (bytes: number | undefined) => formatBytes(bytes, { decimals: 2, wholeFrom: 10 })

/** "900B", "2KB", "1.5MB" */
export function formatUploadSize(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`
  // 1,536 bytes become "2KB" and 1,572,864 become "1.5MB". Only megabytes keep a decimal.
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)}KB` : `${(bytes / 1024 ** 2).toFixed(1)}MB`
}

/** Formats a time as local "2026-03-01 09:05". Returns invalid input unchanged. */
export function formatServerDateTime(text: string | undefined): string {
  const date = parseServerDate(text)
  // A missing time gives an empty string, so callers can show the result without a check.
  return date ? `${toDateKey(date)} ${toLocalTime(date)}` : (text ?? '')
}
