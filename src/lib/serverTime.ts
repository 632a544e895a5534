/** A time as the server writes it: UTC where the text names no zone. */
export function parseServerDate(value: unknown): Date | null {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text) return null
  const date = new Date(/(?:Z|[+-]\d{2}:?\d{2})$/i.test(text) ? text : `${text.replace(' ', 'T')}Z`)
  return Number.isNaN(date.getTime()) ? null : date
}

/** Milliseconds since the epoch; 0 for what is no time. */
export const parseServerTimestamp = (value: unknown) => parseServerDate(value)?.getTime() ?? 0

/** The same time as other programs read it. */
export const isoServerTime = (time: string) => `${time.replace(' ', 'T')}Z`
