import clsx from 'clsx'
import { LoaderCircle } from 'lucide-react'
import type { ReactNode } from 'react'

interface SpinnerProps {
  /** For screen readers. Omit it beside a text that says the same. */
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
  /** Reserves the space of the content, for example `py-10`. */
  className: string
  children: ReactNode
}

/** A spinner with text, in place of content that is loading. */
export function WaitingLine({ className, children }: WaitingLineProps) {
  return (
    <p role="status" className={clsx('flex items-center justify-center gap-2 text-tertiary', className)}>
      <Spinner />
      {children}
    </p>
  )
}
