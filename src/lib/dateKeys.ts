/* A date key is a local day: "2024-05-06". Calculations use noon, because of daylight saving time. */

const dateKey = /^(\d{4})-(\d{2})-(\d{2})$/

/** The last valid key: five-digit years would not sort. */
export const maxDateKey = '9999-12-31'

export function toDateKey(date: Date): string {
  return `${String(date.getFullYear()).padStart(4, '0')}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

export const twoDigits = (value: number) => String(value).padStart(2, '0')

/** Noon of that day. */
export function parseLocalDateKey(key: string): Date {
  const date = parseDay(key)
  if (date) return date
  throw new Error(`${dateKey.test(key) ? 'Invalid calendar date' : 'Invalid local date key'}: ${key}`)
}

export const isDateKey = (text: string) => parseDay(text) !== undefined

/** For days from users and files. Excludes years below 1000, which are half typed. */
export const isSupportedDay = (text: string) => isDateKey(text) && text >= '1000'

/** The same range in milliseconds since the epoch. false for NaN. */
export const isSupportedTime = (time: number) => time >= Date.UTC(1000, 0, 1) && time < Date.UTC(10_000, 0, 1)

function parseDay(key: string): Date | undefined {
  const match = dateKey.exec(key)
  if (!match) return undefined
  const [year, month, day] = match.slice(1).map(Number) as [number, number, number]
  const date = createNoonDate(year, month - 1, day)
  const isDay = date.getFullYear() === year && date.getMonth() === month - 1 && date.getDate() === day
  return isDay ? date : undefined
}

export function dateKeyFromToday(days = 0, now = new Date()): string {
  return toDateKey(createNoonDate(now.getFullYear(), now.getMonth(), now.getDate() + days))
}

/** Local time: "2024-05-06T09:30". */
export const toLocalDateTime = (now = new Date()) => `${toDateKey(now)}T${toLocalTime(now)}`

/** "09:30" */
export const toLocalTime = (date: Date) => `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`

export function addDaysToDateKey(key: string, days: number): string {
  const date = parseLocalDateKey(key)
  return toDateKey(createNoonDate(date.getFullYear(), date.getMonth(), date.getDate() + days))
}

/** The same day of another month, or the last day of a shorter one. */
export function addMonthsToDateKey(key: string, months: number): string {
  const date = parseLocalDateKey(key)
  const daysInMonth = createNoonDate(date.getFullYear(), date.getMonth() + months + 1, 0).getDate()
  return toDateKey(createNoonDate(date.getFullYear(), date.getMonth() + months, Math.min(date.getDate(), daysInMonth)))
}

export function daysBetween(from: string, to: string): number {
  return Math.round((parseLocalDateKey(to).getTime() - parseLocalDateKey(from).getTime()) / 86_400_000)
}

export const mondayOf = (key: string) => addDaysToDateKey(key, -((parseLocalDateKey(key).getDay() + 6) % 7))

/** The 42 days of a month's calendar, Monday first. `key`: any day of the month. December 9999 has fewer. */
export function getMonthDays(key: string): string[] {
  const monday = mondayOf(`${key.slice(0, 8)}01`)
  return [...new Set(Array.from({ length: 42 }, (_, index) => addDaysToDateKey(monday, index)))]
}

/** Clamped to the years 0 to 9999. Uses `setFullYear`, since `new Date(99, …)` means 1999. */
function createNoonDate(year: number, month: number, day: number): Date {
  const date = new Date(2000, 0, 1, 12)
  date.setFullYear(year, month, day)
  if (date.getFullYear() > 9999) date.setFullYear(9999, 11, 31)
  else if (date.getFullYear() < 0) date.setFullYear(0, 0, 1)
  return date
}
