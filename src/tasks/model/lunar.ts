import solarLunar from 'solarlunar'
import { addDaysToDateKey } from '@/lib/dateKeys'

interface LunarDate {
  /** The Gregorian year in which the lunar year began. */
  year: number
  /** 1 to 12 */
  month: number
  /** Whether it is a leap month, which repeats the previous month's number. */
  isLeap: boolean
  /** 1 to 30 */
  day: number
}

const digits = ['一', '二', '三', '四', '五', '六', '七', '八', '九', '十']
const chineseMonths = ['正月', ...digits.slice(1).map((digit) => `${digit}月`), '冬月', '腊月']
/** Covers a late new year and a leap month. */
const maxDaysSearched = 100
let calendar: Intl.DateTimeFormat | null = null

/** Uses the published calendar tables from 1900 to 2100, and `Intl` outside that range. */
export function toLunarDate(key: string): LunarDate {
  const [year, month, day] = key.split('-').map(Number)
  const date = solarLunar.solar2lunar(year, month, day)
  if (date === -1) return computeLunarDate(key)
  return { year: date.lYear, month: date.lMonth, isLeap: date.isLeap, day: date.lDay }
}

/** Uses the calendar of `Intl`, which may be one day off if a new moon is close to midnight. */
function computeLunarDate(key: string): LunarDate {
  calendar ??= new Intl.DateTimeFormat('en-u-ca-chinese', {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    timeZone: 'UTC',
  })
  const parts = calendar.formatToParts(new Date(`${key}T12:00:00Z`))
  const part = (type: string) => parts.find((candidate) => candidate.type === type)?.value ?? ''
  return {
    year: Number.parseInt(part('relatedYear'), 10),
    month: Number.parseInt(part('month'), 10),
    isLeap: part('month').endsWith('bis'),
    day: Number.parseInt(part('day'), 10),
  }
}

/** Searches from the earliest possible date. The 30th of a 29-day month is its 29th. null: outside the range. */
export function findLunarDay(year: number, month: number, day: number): string | null {
  if (year > 9999) return null
  // New year lies between 21 January and 21 February.
  const earliest = addDaysToDateKey(`${String(year).padStart(4, '0')}-01-21`, Math.floor((month - 1) * 29.5))
  for (let days = 0; days < maxDaysSearched; days += 1) {
    const key = addDaysToDateKey(earliest, days)
    const lunarDate = toLunarDate(key)
    if (lunarDate.year !== year || lunarDate.month !== month || lunarDate.isLeap) continue
    const candidate = addDaysToDateKey(key, day - lunarDate.day)
    const found = toLunarDate(candidate)
    return found.month === month && !found.isLeap ? candidate : addDaysToDateKey(candidate, -1)
  }
  return null
}

export function lunarMonthName(month: number, isChinese: boolean): string {
  return isChinese ? (chineseMonths[month - 1] ?? '') : `Month ${month}`
}

export function lunarDayName(day: number, isChinese: boolean): string {
  if (!isChinese) return `Day ${day}`
  if (day === 20) return '二十'
  if (day === 30) return '三十'
  return `${['初', '十', '廿'][Math.floor((day - 1) / 10)]}${digits[(day - 1) % 10]}`
}
