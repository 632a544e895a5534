import clsx from 'clsx'
import { DateInput } from '@/ui/DateInput'

interface DateFieldProps {
  type: 'date' | 'time'
  label: string
  value: string
  disabled?: boolean
  onChange(value: string): void
}

export function DateField({ type, label, value, disabled, onChange }: DateFieldProps) {
  return (
    <DateInput
      type={type}
      look="plain"
      ignoresIncomplete
      value={value}
      onChange={onChange}
      aria-label={label}
      disabled={disabled}
      max={type === 'date' ? '9999-12-31' : undefined}
      className={clsx(
        '-mx-1.5 h-7 w-full min-w-0 rounded-input bg-transparent px-1.5 tabular-nums hover:bg-hover focus:bg-input disabled:opacity-50',
        !value && 'text-quaternary',
        // For the color of an empty date, Safari ignores the opacity of the background: a transparent black makes it dark.
        !value && 'supports-[-webkit-hyphens:none]:not-focus:bg-[rgb(from_var(--color-bg)_r_g_b/0)]',
      )}
    />
  )
}
