import { type ChangeEvent, type FocusEvent, useEffect, useState } from 'react'
import { isSupportedDay } from '@/lib/dateKeys'

/** Ignores incomplete dates and times, for which browsers report an empty string as if the field had been cleared. */
export function useDateInput(type: 'date' | 'time', value: string, onChange: (value: string) => void) {
  const [typed, setTyped] = useState(value)
  useEffect(() => setTyped(value), [value])
  return {
    type,
    value: typed,
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => {
      setTyped(target.value)
      if (target.value === '' ? !target.validity.badInput : isComplete(type, target.value)) {
        onChange(target.value.slice(0, type === 'time' ? 5 : 10))
      }
    },
    onBlur: ({ target }: FocusEvent<HTMLInputElement>) => {
      // Browsers may not report the last cleared part with an event. An incomplete date is replaced by the stored one.
      if (typed === '' && value !== '' && !target.validity.badInput) onChange('')
      else {
        if (target.validity.badInput) target.value = value
        setTyped(value)
      }
    },
  }
}

/** While a year is typed digit by digit, browsers report the year 2, then 20, then 202. */
function isComplete(type: string, value: string): boolean {
  return type === 'date' ? isSupportedDay(value) : /^\d\d:\d\d/.test(value)
}
