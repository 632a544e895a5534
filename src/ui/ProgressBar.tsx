import clsx from 'clsx'

interface ProgressBarProps {
  /** What is under way, for screen readers. */
  label: string
  /** Leave it away while nobody knows how far it is. */
  value?: number
  /** Nobody knows either where it is 0. */
  max?: number
  /** Room around it, and another colour: `text-danger`. */
  className?: string
}

/** How far some work has come. */
export function ProgressBar({ label, value, max = 100, className }: ProgressBarProps) {
  return (
    <progress
      aria-label={label}
      value={max > 0 ? value : undefined}
      max={max > 0 ? max : undefined}
      className={clsx('block h-1.5 w-full', className)}
    />
  )
}
