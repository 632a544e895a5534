import clsx from 'clsx'
import type { ComponentProps } from 'react'

/** Scrolls vertically only, without scrolling the page behind it. */
export function ScrollArea({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={clsx('min-h-0 overflow-y-auto overflow-x-hidden overscroll-contain', className)} />
}
