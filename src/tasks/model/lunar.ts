import solarLunar from 'solarlunar'
import { addDaysToDateKey } from '@/lib/dateKeys'

interface LunarDate {
  /** The year in which it began. */
  year: number
  /** 1 to 12 */
  month: number
  /** The second of two months with one number. */
  isLeap: boolean
  /** 1 to 30 */
  day: number
}

const digits = ['一', '二', '三', '四', '五', '六', '七', '八', '九', '十']
const chineseMonths = ['正月', ...digits.slice(1).map((digit) => `${digit}月`), '冬月', '腊月']
/** New year may come a month later, and a month may be there twice. */
const maxDaysSearched = 100
let calendar: Intl.DateTimeFormat | null = null

/** From 1900 to 2100 by the tables of the calendar as it is published. */
export function toLunarDate(key: string): LunarDate {
  const [year, month, day] = key.split('-').map(Number)
  const date = solarLunar.solar2lunar(year, month, day)
  if (date === -1) return computeLunarDate(key)
  return { year: date.lYear, month: date.lMonth, isLeap: date.isLeap, day: date.lDay }
}

/** By the platform's own calendar. Where a new moon comes near midnight, it may be a day off. */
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

/**
 * Looked for near the day where it must be: months have 29 or 30 days. The 30th of a short month is its 29th. null: the
 * calendar ends before.
 */
export function findLunarDay(year: number, month: number, day: number): string | null {
  if (year > 9999) return null
  // New year lies between 21 January and 21 February.
  const earliest = addDaysToDateKey(`${String(year).padStart(4, '0')}-01-21`, Math.floor((month - 1) * 29.5))
  for (let days = 0; days < maxDaysSearched; days += 1) {
    const key = addDaysToDateKey(earliest, days)
    const at = toLunarDate(key)
    if (at.year !== year || at.month !== month || at.isLeap) continue
    const wanted = addDaysToDateKey(key, day - at.day)
    const found = toLunarDate(wanted)
    return found.month === month && !found.isLeap ? wanted : addDaysToDateKey(wanted, -1)
  }
  return null
}

/** 1 to 12 */
export function lunarMonthName(month: number, isChinese: boolean): string {
  return isChinese ? (chineseMonths[month - 1] ?? '') : `Month ${month}`
}

/** 1 to 30 */
export function lunarDayName(day: number, isChinese: boolean): string {
  if (!isChinese) return `Day ${day}`
  if (day === 20) return '二十'
  if (day === 30) return '三十'
  return `${['初', '十', '廿'][Math.floor((day - 1) / 10)]}${digits[(day - 1) % 10]}`
}
