import clsx from 'clsx'
import type { ComponentProps } from 'react'
import { useFocusAfterRemoval } from './returnFocus'
import { Tooltip, type TooltipProps } from './Tooltip'

export interface IconButtonProps extends ComponentProps<'button'> {
  /** Name for screen readers, and the tooltip unless `title` is given. */
  label: string
  /** Tooltip. '' disables it. */
  title?: string
  side?: TooltipProps['side']
  /** sm: 26 px (columns, toolbars), md: 32 px, lg: 40 px (phone bars). */
  size?: 'sm' | 'md' | 'lg'
  /** Only for toggle buttons. */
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
