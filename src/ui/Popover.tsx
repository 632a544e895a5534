import type { PopoverProps } from './overlays/Popover'
import { useOpening } from './useOverlays'

export type { PopoverProps } from './overlays/Popover'

export function Popover(props: PopoverProps) {
  const { overlays, button, state } = useOpening('dialog', props)
  return overlays ? <overlays.Popover {...props} {...state} /> : button
}
