import clsx from 'clsx'
import { Popover as Radix } from 'radix-ui'
import { type ReactElement, type ReactNode, useContext } from 'react'
import { InsideDialog } from '../insideDialog'
import { useOpenLayer } from '../layers'
import { useReturnToText } from '../returnFocus'
import { swallowTapOutside } from '../tapOutside'

export interface PopoverProps {
  trigger: ReactElement
  /** Name for screen readers. */
  label: string
  children: ReactNode
  align?: 'start' | 'center' | 'end'
  side?: 'top' | 'right' | 'bottom' | 'left'
  open?: boolean
  onOpenChange?(open: boolean): void
  className?: string
}

export function Popover({
  trigger,
  label,
  children,
  align = 'start',
  side = 'bottom',
  open,
  onOpenChange,
  className,
}: PopoverProps) {
  const layer = useOpenLayer(open, onOpenChange)
  const returnToText = useReturnToText(layer.open)
  return (
    <Radix.Root {...layer} modal={useContext(InsideDialog)}>
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          aria-label={label}
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          onPointerDownOutside={swallowTapOutside}
          onCloseAutoFocus={returnToText}
          className={clsx('ui-panel z-popover animate-menu-in p-3', className)}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}
