import clsx from 'clsx'
import { LoaderCircle } from 'lucide-react'

interface SpinnerProps {
  /** Read out to screen readers; leave it away beside a text that already says it. */
  label?: string
  /** Size and colour, for example `size-5 text-accent`. */
  className?: string
}

export function Spinner({ label, className }: SpinnerProps) {
  const icon = <LoaderCircle className={clsx('animate-spin', className ?? 'size-[15px]')} />
  if (!label) return icon
  return (
    <span role="status" className="inline-flex">
      {icon}
      <span className="sr-only">{label}</span>
    </span>
  )
}
