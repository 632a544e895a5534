/*
 * Shows a popover once `useOverlayTrigger` provides the overlay components, and only its button
 * until then.
 */
import type { PopoverProps } from './overlays/Popover'
import { useOverlayTrigger } from './useOverlays'

export type { PopoverProps } from './overlays/Popover'

export function Popover(props: PopoverProps) {
  const { overlays, button, state } = useOverlayTrigger('dialog', props)
  return overlays ? <overlays.Popover {...props} {...state} /> : button
}
