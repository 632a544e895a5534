import clsx from 'clsx'

interface MeterProps {
  /** 0 to 100 */
  percent: number
  isOver?: boolean
  /** Its width; `block` fills the line. */
  className: string
}

/** How far a day is filled, or a task is done; the figures stand beside it. */
export function Meter({ percent, isOver, className }: MeterProps) {
  return (
    <span aria-hidden className={clsx('h-[3px] shrink-0 overflow-hidden rounded-full bg-line', className)}>
      <span
        style={{ width: `${percent}%` }}
        className={clsx('block h-full rounded-full transition-[width]', isOver ? 'bg-danger' : 'bg-accent')}
      />
    </span>
  )
}
