import clsx from 'clsx'
import type { ReactNode } from 'react'

export function SettingsSection({
  title,
  description,
  children,
}: {
  title: string
  description?: string
  children: ReactNode
}) {
  return (
    <section className="mb-8 last:mb-0">
      <h3 className="font-semibold text-md text-primary">{title}</h3>
      {description && <p className="mt-0.5 text-sm text-tertiary">{description}</p>}
      <div className="mt-3 flex flex-col divide-y divide-line">{children}</div>
    </section>
  )
}

interface SettingsRowProps {
  label: string
  hint?: ReactNode
  /** The id of the control, which the label then names. */
  controlId?: string
  /** The control stands below the text at any width. */
  stacked?: boolean
  /** By which the row is known on the page. */
  marker?: string
  children: ReactNode
}

export function SettingsRow({ label, hint, controlId, stacked, marker, children }: SettingsRowProps) {
  return (
    <div
      data-settings-switch={marker}
      className={clsx(
        'flex gap-x-6 gap-y-2.5 py-3.5',
        stacked ? 'flex-col' : 'items-center justify-between max-sm:flex-wrap',
      )}
    >
      <div className="min-w-0 flex-1">
        <label htmlFor={controlId} className="font-medium text-primary">
          {label}
        </label>
        {hint && <p className="mt-0.5 text-sm text-tertiary">{hint}</p>}
      </div>
      {children}
    </div>
  )
}

interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  options: readonly { value: Value; label: string }[]
  onChange(value: Value): void
}

/** A few values side by side, one of them in force. */
export function SegmentedChoice<Value extends string>({ label, value, options, onChange }: ChoiceProps<Value>) {
  return (
    <fieldset
      aria-label={label}
      className="flex shrink-0 gap-0.5 rounded-card border border-line bg-surface p-0.5 max-sm:w-full"
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
          className="h-7 flex-1 whitespace-nowrap rounded-button px-3 text-tertiary hover:text-primary aria-pressed:bg-active aria-pressed:font-medium aria-pressed:text-accent-strong"
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
