import clsx from 'clsx'
import type { ComponentProps } from 'react'

/** The one text field of all forms: a native input with the shared look. */
export function Input({ className, type = 'text', ...rest }: ComponentProps<'input'>) {
  return <input {...rest} type={type} className={clsx('ui-field', className)} />
}
