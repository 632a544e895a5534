/*
 * Formats byte counts with one shared wholeFrom setting.
 */
import { formatBytes } from '@/lib/formatBytes'

export const formatDataSize = (bytes: number | null | undefined) => formatBytes(bytes, { wholeFrom: 10 })
