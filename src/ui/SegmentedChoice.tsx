import clsx from 'clsx'

interface ChoiceProps<T extends string> {
  label: string
  value: T
  options: readonly { value: T; label: string }[]
  onChange(value: NoInfer<T>): void
  disabled?: boolean
  /** Beside other small controls. */
  small?: boolean
  /** Its place alone: the look is the same everywhere. */
  className?: string
}

/** A few values side by side, one of them in force. */
export function SegmentedChoice<T extends string>(props: ChoiceProps<T>) {
  const { label, value, options, onChange, disabled, small = false, className } = props
  return (
    <fieldset
      aria-label={label}
      disabled={disabled}
      className={clsx(
        'flex shrink-0 gap-0.5 rounded-card border border-line bg-surface p-0.5',
        !small && 'max-sm:w-full',
        className,
      )}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
          className={clsx(
            'flex-1 whitespace-nowrap rounded-button text-tertiary enabled:hover:text-primary disabled:opacity-50 aria-pressed:bg-active aria-pressed:font-medium aria-pressed:text-accent-strong',
            small ? 'h-6 px-2.5 text-sm pointer-coarse:h-8' : 'h-7 px-3 pointer-coarse:h-9',
          )}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
