const units = ['B', 'KB', 'MB', 'GB', 'TB'] as const

interface Style {
  /** Digits after the decimal point. Bytes have none. */
  decimals?: number
  /** Values from here on have no decimals. */
  wholeFrom?: number
  largestUnit?: (typeof units)[number]
}

/** "1.5 KB". "0 B" for missing and invalid sizes. */
export function formatBytes(
  bytes: number | null | undefined,
  { decimals = 1, wholeFrom = Number.POSITIVE_INFINITY, largestUnit = 'TB' }: Style = {},
): string {
  if (!bytes || !Number.isFinite(bytes) || bytes < 0) return '0 B'
  const last = units.indexOf(largestUnit)
  let value = bytes
  let unit = 0
  for (; value >= 1024 && unit < last; unit += 1) value /= 1024
  return `${value.toFixed(unit === 0 || value >= wholeFrom ? 0 : decimals)} ${units[unit]}`
}

/** Sizes of backups and archives: "5.0 MB", "3.00 GB". */
export function formatArchiveSize(bytes: number): string {
  return formatBytes(bytes, { decimals: bytes < 1024 ** 3 ? 1 : 2, largestUnit: 'GB' })
}
