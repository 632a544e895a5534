import clsx from 'clsx'
import type { ComponentProps, ReactNode } from 'react'
import { useFocusAfterBusy, useFocusAfterRemoval } from './returnFocus'
import { Spinner } from './Spinner'

export type ButtonVariant = 'default' | 'outline' | 'ghost' | 'destructive'

export interface ButtonProps extends ComponentProps<'button'> {
  /** Use at most one `default` button per group, for the main action. */
  variant?: ButtonVariant
  size?: 'sm' | 'md' | 'lg'
  icon?: ReactNode
  /** Replaces the icon by a spinner and disables the button. */
  busy?: boolean
}

export function Button({
  variant = 'default',
  size = 'md',
  icon,
  busy = false,
  type = 'button',
  disabled,
  className,
  children,
  ...rest
}: ButtonProps) {
  useFocusAfterBusy(busy)
  useFocusAfterRemoval(disabled || busy)
  return (
    <button
      {...rest}
      type={type}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      data-variant={variant}
      data-size={size}
      className={clsx('ui-button', className)}
    >
      {busy ? <Spinner /> : icon}
      {children}
    </button>
  )
}
