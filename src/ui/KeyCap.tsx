/*
 * Renders a `kbd` element with the app's key styling and passes other attributes through.
 */
import clsx from 'clsx'
import type { ComponentProps } from 'react'

export function KeyCap({ className, ...rest }: ComponentProps<'kbd'>) {
  return (
    <kbd
      {...rest}
      className={clsx('ui-key rounded-[4px] border border-line px-[5px] font-medium leading-[18px]', className)}
    />
  )
}
