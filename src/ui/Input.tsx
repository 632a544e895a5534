import clsx from 'clsx'
import type { ComponentProps } from 'react'
import { SidebarSearchInput } from './SidebarSearchInput'

export interface InputProps extends ComponentProps<'input'> {
  /** Makes it the sidebar's search field, which reports its text only by events. Needs a positioned container. */
  'data-sidebar-search'?: unknown
}

/** The text field of all forms. */
export function Input({ className, type = 'text', ...rest }: InputProps) {
  if (rest['data-sidebar-search'] !== undefined) {
    return <SidebarSearchInput {...rest} type={type} className={className} />
  }
  return <input {...rest} type={type} className={clsx('ui-field', className)} />
}
