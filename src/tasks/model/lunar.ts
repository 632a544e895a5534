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
let calendar: Intl.DateTimeFormat | null = null

/** By the platform's own calendar, which only knows this direction. */
export function toLunarDate(key: string): LunarDate {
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

/** Looked for near the day where it must be: months have 29 or 30 days. The 30th of a short month is its 29th. */
export function findLunarDay(year: number, month: number, day: number): string {
  // New year lies between 21 January and 21 February.
  let key = addDaysToDateKey(`${year}-01-21`, Math.floor((month - 1) * 29.5))
  for (let at = toLunarDate(key); at.year !== year || at.month !== month || at.isLeap; at = toLunarDate(key)) {
    key = addDaysToDateKey(key, 1)
  }
  const begins = addDaysToDateKey(key, 1 - toLunarDate(key).day)
  const wanted = addDaysToDateKey(begins, day - 1)
  return toLunarDate(wanted).month === month && !toLunarDate(wanted).isLeap ? wanted : addDaysToDateKey(wanted, -1)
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
