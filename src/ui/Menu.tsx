/*
 * Shows a menu through overlay components that `useOverlayTrigger` hands over. While it returns
 * none, only its button is rendered.
 */
import type { MenuProps } from './overlays/Menu'
import { createOverlayPart, useOverlayTrigger } from './useOverlays'

export type { MenuProps } from './overlays/Menu'

/** A menu that opens from a button. For a menu at the pointer, see `ContextMenu`. */
export function Menu(props: MenuProps) {
  const { overlays, button, state } = useOverlayTrigger('menu', props)
  // `state` is spread last, so its values win over props of the same name.
  return overlays ? <overlays.Menu {...props} {...state} /> : button
}

/**
 * Each name selects the matching part of the overlay components.
 */
export const MenuItem = createOverlayPart('MenuItem')
export const MenuCheckItem = createOverlayPart('MenuCheckItem')
export const MenuRadioGroup = createOverlayPart('MenuRadioGroup')
export const MenuRadioItem = createOverlayPart('MenuRadioItem')
export const MenuSub = createOverlayPart('MenuSub')
export const MenuLabel = createOverlayPart('MenuLabel')
export const MenuSeparator = createOverlayPart('MenuSeparator')
