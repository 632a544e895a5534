import clsx from 'clsx'
import type { ComponentProps } from 'react'

/** Scrolls up and down, never sideways, and keeps the page behind it still. */
export function ScrollArea({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={clsx('min-h-0 overflow-y-auto overflow-x-hidden overscroll-contain', className)} />
}
