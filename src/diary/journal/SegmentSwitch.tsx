/*
 * Renders a row of buttons from a list of options and marks the one whose value equals `value`. It
 * holds no state: a click hands that option's value to `onChange`, and the mark moves only once
 * the parent passes the new `value` back.
 */
import type { ReactNode } from 'react'

interface SegmentSwitchProps<T extends string> {
  /** "nav" leads to views and marks the current page; "group" chooses. */
  as: 'nav' | 'group'
  label: string
  value: T
  options: readonly { value: T; label: string; icon?: ReactNode }[]
  onChange(value: T): void
}

/** A few choices side by side, one of them in force. */
export function SegmentSwitch<T extends string>({ as, label, value, options, onChange }: SegmentSwitchProps<T>) {
  const buttons = options.map((option) => {
    // `data-on` is left out for the other options instead of being false, because React would
    // write `data-on="false"` and the `data-on:` styles match the mere presence of the attribute.
    const isOn = option.value === value
    return (
      <button
        key={option.value}
        type="button"
        {...(as === 'nav' ? { 'aria-current': isOn ? ('page' as const) : undefined } : { 'aria-pressed': isOn })}
        data-on={isOn || undefined}
        onClick={() => onChange(option.value)}
        className="flex h-6.5 items-center gap-1.5 rounded-[5px] px-2.5 font-medium text-tertiary hover:text-primary data-on:bg-bg data-on:text-primary data-on:shadow-sm pointer-coarse:h-10 [&_svg]:size-3.5"
      >
        {option.icon}
        {option.label}
      </button>
    )
  })
  const className = 'flex shrink-0 gap-0.5 rounded-button bg-hover p-0.5'
  return as === 'nav' ? (
    <nav aria-label={label} className={className}>
      {buttons}
    </nav>
  ) : (
    <fieldset aria-label={label} className={className}>
      {buttons}
    </fieldset>
  )
}
