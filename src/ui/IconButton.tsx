import clsx from 'clsx'
import type { ComponentProps } from 'react'
import { useFocusAfterRemoval } from './returnFocus'
import { Tooltip, type TooltipProps } from './Tooltip'

export interface IconButtonProps extends ComponentProps<'button'> {
  /** The button's name for screen readers, and its tooltip unless `title` says more. */
  label: string
  /** The tooltip's text; an empty one turns it off. */
  title?: string
  side?: TooltipProps['side']
  /** sm 26 px (columns, toolbars), md 32 px, lg 40 px (the phone's bars). */
  size?: 'sm' | 'md' | 'lg'
  /** Set for buttons that stay pressed. */
  pressed?: boolean
  danger?: boolean
}

export function IconButton({
  label,
  title = label,
  side,
  size = 'sm',
  pressed,
  danger,
  type = 'button',
  disabled,
  className,
  ...rest
}: IconButtonProps) {
  useFocusAfterRemoval(disabled)
  return (
    <Tooltip content={title} side={side}>
      <button
        aria-label={label}
        aria-pressed={pressed}
        {...rest}
        type={type}
        disabled={disabled}
        data-size={size}
        data-danger={danger || undefined}
        className={clsx('ui-icon-button', className)}
      />
    </Tooltip>
  )
}
