import clsx from 'clsx'
import { LoaderCircle } from 'lucide-react'
import type { ReactNode } from 'react'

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

interface WaitingLineProps {
  /** Keeps the room of what will stand there, for example `py-10`. */
  className: string
  children: ReactNode
}

/** In the place of what is being loaded or made. */
export function WaitingLine({ className, children }: WaitingLineProps) {
  return (
    <p role="status" className={clsx('flex items-center justify-center gap-2 text-tertiary', className)}>
      <Spinner />
      {children}
    </p>
  )
}
