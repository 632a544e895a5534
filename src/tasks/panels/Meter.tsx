import clsx from 'clsx'

interface MeterProps {
  /** 0 to 100 */
  percent: number
  isOverLimit?: boolean
  /** Sets the width; `block` for the full width. */
  className: string
}

/** A progress bar. Hidden from screen readers, because the numbers are shown next to it. */
export function Meter({ percent, isOverLimit, className }: MeterProps) {
  return (
    <span aria-hidden className={clsx('h-[3px] shrink-0 overflow-hidden rounded-full bg-line', className)}>
      <span
        style={{ width: `${percent}%` }}
        className={clsx('block h-full rounded-full transition-[width]', isOverLimit ? 'bg-danger' : 'bg-accent')}
      />
    </span>
  )
}
