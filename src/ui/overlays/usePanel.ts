/*
 * Turns the options of a panel into props for Radix, joining the open state from `useOpenLayer`
 * with the focus handling.
 */
import { type ReactElement, type ReactNode, useContext } from 'react'
import { InsideDialog } from '../insideDialog'
import { useOpenLayer } from '../layers'
import { useReturnFocusToTextField } from '../returnFocus'

export interface PanelProps {
  trigger: ReactElement
  children: ReactNode
  align?: 'start' | 'center' | 'end'
  side?: 'top' | 'right' | 'bottom' | 'left'
  open?: boolean
  onOpenChange?(open: boolean): void
  className?: string
}

type PanelOptions = Pick<PanelProps, 'align' | 'side' | 'open' | 'onOpenChange'>

/** The props of `Root` and `Content` that menus and popovers share. */
export function usePanel({ align = 'start', side = 'bottom', open, onOpenChange }: PanelOptions) {
  const layer = useOpenLayer(open, onOpenChange)
  // Uses `layer.open` because the `open` option may be undefined.
  const onCloseAutoFocus = useReturnFocusToTextField(layer.open)
  const placement = { align, side, sideOffset: 4, collisionPadding: 8 }
  // `modal` is always passed, since Radix's defaults differ: menus are modal, popovers aren't.
  return {
    root: { ...layer, modal: useContext(InsideDialog) },
    content: { ...placement, onCloseAutoFocus },
  }
}
