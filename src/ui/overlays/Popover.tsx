/*
 * Shows free content in a floating panel beside its trigger. State, placement and focus handling
 * come from `usePanel`, as for menus, but taps outside are left to a `TapBackdrop`.
 */
import clsx from 'clsx'
import { Popover as Radix } from 'radix-ui'
import { TapBackdrop } from '../TapBackdrop'
import { type PanelProps, usePanel } from './usePanel'

export interface PopoverProps extends PanelProps {
  /** Name for screen readers. */
  label: string
}

/**
 * Radix's `Portal` takes a single child, so the backdrop gets its own.
 */
export function Popover({ trigger, label, children, className, ...rest }: PopoverProps) {
  const { root, content } = usePanel(rest)
  return (
    <Radix.Root {...root}>
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <TapBackdrop />
      </Radix.Portal>
      <Radix.Portal>
        <Radix.Content
          {...content}
          aria-label={label}
          className={clsx('ui-panel z-popover animate-menu-in p-3', className)}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}
