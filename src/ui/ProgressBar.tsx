import clsx from 'clsx'

interface ProgressBarProps {
  /** Name for screen readers. */
  label: string
  /** Omit it while the progress is unknown. */
  value?: number
  /** 0 also means unknown. */
  max?: number
  /** For margins and the colour, for example `text-danger`. */
  className?: string
}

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
