/**
 * Splits a wall-clock literal into numbers and uses a UTC date only to check that they exist, so
 * the device's time zone and its daylight saving gaps play no part.
 */
interface DateTimeParts {
  year: number
  /** 1 to 12. */
  month: number
  day: number
  hour: number
  minute: number
  second: number
}

/** The fields of a local wall-clock literal such as `2024-03-05T14:30`; null when it names no real moment. */
export function parseDateTimeParts(text: string): DateTimeParts | null {
  const match = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2})(?::(\d{2}))?$/.exec(text.trim())
  if (!match) return null
  // Without seconds the last group is undefined, which becomes 0.
  const [year, month, day, hour, minute, second] = match.slice(1).map((digits) => Number(digits ?? 0)) as FieldList
  const date = new Date(0)
  date.setUTCFullYear(year, month - 1, day)
  date.setUTCHours(hour, minute, second)
  // Values out of range roll over: 24:00 becomes 00:00 of the next day, so the comparison fails.
  const real =
    date.getUTCFullYear() === year &&
    date.getUTCMonth() === month - 1 &&
    date.getUTCDate() === day &&
    date.getUTCHours() === hour &&
    date.getUTCMinutes() === minute &&
    date.getUTCSeconds() === second
  return real ? { year, month, day, hour, minute, second } : null
}

type FieldList = [number, number, number, number, number, number]
