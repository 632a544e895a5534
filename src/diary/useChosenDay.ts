import { useRef, useState } from 'react'
import { dateKeyFromToday } from '@/lib/dateKeys'

/**
 * A day that stays as long as somebody writes on it, also past midnight. Who comes back finds the day they had chosen, or
 * today if that was none other.
 */
export function useChosenDay() {
  const [day, setDay] = useState(() => dateKeyFromToday())
  const isToday = useRef(true)
  const choose = (key: string) => {
    isToday.current = key === dateKeyFromToday()
    setDay(key)
  }
  const comeBack = () => {
    if (isToday.current) setDay(dateKeyFromToday())
  }
  return { day, choose, comeBack }
}
