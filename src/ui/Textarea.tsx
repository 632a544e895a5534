/*
 * A textarea in the `ui-field` style that passes on all other props.
 */
import clsx from 'clsx'
import type { ComponentProps } from 'react'

export function Textarea({ className, ...rest }: ComponentProps<'textarea'>) {
  return <textarea {...rest} className={clsx('ui-field', className)} />
}
