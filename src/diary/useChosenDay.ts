import { useRef, useState } from 'react'
import { dateKeyFromToday } from '@/lib/dateKeys'

/** The selected day. "Today" follows the date, but not at midnight while the user is writing. */
export function useChosenDay() {
  const [day, setDay] = useState(() => dateKeyFromToday())
  const isToday = useRef(true)
  const choose = (key: string) => {
    isToday.current = key === dateKeyFromToday()
    setDay(key)
  }
  const followToday = () => {
    if (isToday.current) setDay(dateKeyFromToday())
  }
  return { day, choose, followToday }
}
