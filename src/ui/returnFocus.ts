import { useRef } from 'react'

/**
 * The element that gets the keyboard back when a dialog that opens now has closed. An entry of a menu is gone by then,
 * so its menu's button stands in for it.
 */
export function focusOrigin(): HTMLElement | null {
  const active = document.activeElement
  if (!(active instanceof HTMLElement) || active === document.body) return null
  const menu = active.closest('[role="menu"][aria-labelledby]')
  return menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active
}

/** Unless somebody has put the keyboard elsewhere since: by then it lies with the page, or with a dialog below. */
export function giveFocusBack(origin: HTMLElement | null): void {
  const isFree = document.activeElement?.contains(origin) ?? true
  if (isFree && origin?.isConnected) origin.focus({ preventScroll: true })
}

/** For dialogs without a button of their own: what to do when the dialog has closed. */
export function useReturnFocus(open: boolean): (event: Event) => void {
  const origin = useRef<HTMLElement | null>(null)
  const wasOpen = useRef(false)
  // Read while rendering: once the dialog stands, a menu that led here has already gone.
  if (open && !wasOpen.current) origin.current = focusOrigin()
  wasOpen.current = open
  return (event) => {
    event.preventDefault()
    giveFocusBack(origin.current)
  }
}
