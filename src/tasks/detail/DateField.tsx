import clsx from 'clsx'
import { useEffect, useState } from 'react'
import { isDateKey } from '@/lib/dateKeys'

interface DateFieldProps {
  type: 'date' | 'time'
  label: string
  value: string
  disabled?: boolean
  onChange(value: string): void
}

/** While a year is typed digit by digit, browsers report the year 2, then 20, then 202. */
const isWhole = (type: string, value: string) =>
  value === '' || (type === 'date' ? isDateKey(value) && value >= '1000' : /^\d\d:\d\d/.test(value))

export function DateField({ type, label, value, disabled, onChange }: DateFieldProps) {
  const [typed, setTyped] = useState(value)
  useEffect(() => setTyped(value), [value])
  return (
    <input
      type={type}
      aria-label={label}
      value={typed}
      disabled={disabled}
      max={type === 'date' ? '9999-12-31' : undefined}
      className={clsx(
        '-mx-1.5 h-7 w-full min-w-0 rounded-input bg-transparent px-1.5 tabular-nums hover:bg-hover focus:bg-input disabled:opacity-40',
        !typed && 'text-quaternary',
      )}
      onChange={(event) => {
        setTyped(event.target.value)
        if (isWhole(type, event.target.value)) onChange(event.target.value.slice(0, type === 'time' ? 5 : 10))
      }}
    />
  )
}
