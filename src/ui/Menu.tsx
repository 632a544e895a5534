import type { MenuProps } from './overlays/Menu'
import { overlayPart, useOpening } from './useOverlays'

export type { MenuProps } from './overlays/Menu'

/** A menu that opens from a button. For a menu at the pointer, see `ContextMenu`. */
export function Menu(props: MenuProps) {
  const { overlays, button, state } = useOpening('menu', props)
  return overlays ? <overlays.Menu {...props} {...state} /> : button
}

export const MenuItem = overlayPart('MenuItem')
export const MenuCheckItem = overlayPart('MenuCheckItem')
export const MenuRadioGroup = overlayPart('MenuRadioGroup')
export const MenuRadioItem = overlayPart('MenuRadioItem')
export const MenuSub = overlayPart('MenuSub')
export const MenuLabel = overlayPart('MenuLabel')
export const MenuSeparator = overlayPart('MenuSeparator')
