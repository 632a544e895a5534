import clsx from 'clsx'

interface ChoiceProps<T extends string> {
  label: string
  value: T
  options: readonly { value: T; label: string }[]
  onChange(value: T): void
  /** Beside other small controls. */
  small?: boolean
}

/** A few values side by side, one of them in force. */
export function SegmentedChoice<T extends string>({ label, value, options, onChange, small = false }: ChoiceProps<T>) {
  return (
    <fieldset
      aria-label={label}
      className={clsx(
        'flex shrink-0 gap-0.5 rounded-card border border-line bg-surface p-0.5',
        !small && 'max-sm:w-full',
      )}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
          className={clsx(
            'flex-1 whitespace-nowrap rounded-button text-tertiary hover:text-primary aria-pressed:bg-active aria-pressed:font-medium aria-pressed:text-accent-strong',
            small ? 'h-6 px-2.5 text-sm pointer-coarse:h-8' : 'h-7 px-3 pointer-coarse:h-9',
          )}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
