import { formatBytes } from '@/lib/formatBytes'

export const formatDataSize = (bytes: number | null | undefined): string => formatBytes(bytes, { wholeFrom: 10 })
