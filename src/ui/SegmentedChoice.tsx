import clsx from 'clsx'
import type { ComponentProps, ReactNode } from 'react'

interface Choice<T extends string> extends Pick<ComponentProps<'button'>, 'title' | 'disabled'> {
  value: T
  label: ReactNode
  icon?: ReactNode
  /** Number of entries. 0 is shown paler. */
  count?: number
  /** Data attributes for the button. */
  [marker: `data-${string}`]: string
}

interface SegmentedChoiceProps<T extends string> {
  /** For screen readers. */
  label?: string
  value: T
  options: readonly Choice<T>[]
  onChange(value: NoInfer<T>): void
  disabled?: boolean
  /** 'framed': in forms. 'raised': in toolbars, to switch the view. 'plain': above a list, to filter it. */
  look?: 'framed' | 'raised' | 'plain'
  /** For narrow toolbars. Only with 'raised'. */
  small?: boolean
  /** For the position only, not for the appearance. */
  className?: string
}

const frameClasses = {
  framed: 'shrink-0 gap-0.5 rounded-card border border-line bg-surface p-0.5 max-sm:w-full',
  raised: 'shrink-0 gap-0.5 rounded-button bg-hover p-0.5',
  plain: 'flex-wrap gap-1',
}

const segmentClasses =
  'flex items-center justify-center gap-1.5 whitespace-nowrap text-tertiary enabled:hover:text-primary disabled:opacity-50 aria-pressed:font-medium'

const buttonClasses = {
  framed: `${segmentClasses} h-7 flex-1 rounded-button px-3 aria-pressed:bg-active aria-pressed:text-accent-strong pointer-coarse:h-9`,
  raised: `${segmentClasses} grow rounded-[4px] aria-pressed:bg-elevated-solid aria-pressed:text-primary aria-pressed:ring-1 aria-pressed:ring-line pointer-coarse:h-9`,
  plain: 'ui-button',
}

/** The attributes of a small ghost `Button`. */
const ghostButton = { 'data-variant': 'ghost', 'data-size': 'sm' }

/** A row of buttons of which one is active. */
export function SegmentedChoice<T extends string>({
  label,
  value: current,
  options,
  onChange,
  disabled,
  look = 'framed',
  small = false,
  className,
}: SegmentedChoiceProps<T>) {
  const size = look === 'raised' && (small ? 'h-5.5 px-2 text-sm [&_svg]:size-[13px]' : 'h-6.5 px-2 [&_svg]:size-3.5')
  return (
    <fieldset aria-label={label} disabled={disabled} className={clsx('flex', frameClasses[look], className)}>
      {options.map(({ value, label, icon, count, ...rest }) => (
        <button
          {...(look === 'plain' && ghostButton)}
          {...rest}
          key={value}
          type="button"
          aria-pressed={value === current}
          onClick={() => onChange(value)}
          className={clsx(buttonClasses[look], size, count === 0 && value !== current && 'opacity-50')}
        >
          {icon}
          {label}
          {count !== undefined && <small className="font-normal text-xs tabular-nums">{count}</small>}
        </button>
      ))}
    </fieldset>
  )
}
