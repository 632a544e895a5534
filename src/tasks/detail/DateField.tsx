import clsx from 'clsx'
import { useDateInput } from './useDateInput'

interface DateFieldProps {
  type: 'date' | 'time'
  label: string
  value: string
  disabled?: boolean
  onChange(value: string): void
}

export function DateField({ type, label, value, disabled, onChange }: DateFieldProps) {
  const inputProps = useDateInput(type, value, onChange)
  return (
    <input
      {...inputProps}
      aria-label={label}
      disabled={disabled}
      max={type === 'date' ? '9999-12-31' : undefined}
      className={clsx(
        '-mx-1.5 h-7 w-full min-w-0 rounded-input bg-transparent px-1.5 tabular-nums hover:bg-hover focus:bg-input disabled:opacity-50',
        !inputProps.value && 'text-quaternary',
      )}
    />
  )
}
