import { toDateKey } from '@/lib/dateKeys'

interface CalendarMonth {
  year: number
  /** 0 to 11 */
  month: number
}

export const monthOf = (date: Date): CalendarMonth => ({ year: date.getFullYear(), month: date.getMonth() })

export const moveMonth = ({ year, month }: CalendarMonth, by: number) => monthOf(new Date(year, month + by))

interface CalendarDay {
  /** YYYY-MM-DD */
  key: string
  dayOfMonth: number
  isInMonth: boolean
}

/** The days of a month in whole weeks from Sunday, including days of the adjacent months. */
export function getCalendarDays({ year, month }: CalendarMonth): CalendarDay[] {
  const leadingDays = new Date(year, month, 1).getDay()
  const length = new Date(year, month + 1, 0).getDate()
  return Array.from({ length: Math.ceil((leadingDays + length) / 7) * 7 }, (_, index) => {
    const date = new Date(year, month, index - leadingDays + 1)
    return { key: toDateKey(date), dayOfMonth: date.getDate(), isInMonth: date.getMonth() === month }
  })
}
