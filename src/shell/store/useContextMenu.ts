/*
 * Keeps the state of one context menu: whether it is open, where, and for which target. The caller
 * renders the menu at `x` and `y` and attaches menuRef to its element, by which the hook tells
 * events inside the menu from those outside. While the menu is open, listeners on the document and
 * the window close it; they are removed as soon as it closes or the component unmounts.
 */
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { useLayer } from '@/ui/layers'

export interface ContextMenuState {
  isOpen: boolean
  x: number
  y: number
  targetId: string | null
  targetType: string | null
}

interface PointerPosition {
  clientX: number
  clientY: number
  preventDefault(): void
  stopPropagation(): void
}

export interface ContextMenuControl {
  menu: ContextMenuState
  menuRef: RefObject<HTMLDivElement | null>
  openMenu(event: PointerPosition, targetId: string, targetType?: string | null): void
  openMenuAt(x: number, y: number, targetId: string, targetType?: string | null): void
  closeMenu(): void
}

const closedMenu: ContextMenuState = { isOpen: false, x: 0, y: 0, targetId: null, targetType: null }
/**
 * The position is set before the menu is rendered, so its real size isn't known yet. A larger menu
 * can reach beyond the window.
 */
const assumedSize = { width: 192, height: 240 }
const windowMargin = 4

export function useContextMenu(): ContextMenuControl {
  const [menu, setMenu] = useState(closedMenu)
  const menuRef = useRef<HTMLDivElement>(null)

  const openMenuAt = useCallback((x: number, y: number, targetId: string, targetType: string | null = null) => {
    setMenu({
      isOpen: true,
      x: keepInWindow(x, assumedSize.width, window.innerWidth),
      y: keepInWindow(y, assumedSize.height, window.innerHeight),
      targetId,
      targetType,
    })
  }, [])

  const openMenu = useCallback(
    (event: PointerPosition, targetId: string, targetType: string | null = null) => {
      event.preventDefault()
      event.stopPropagation()
      openMenuAt(event.clientX, event.clientY, targetId, targetType)
    },
    [openMenuAt],
  )

  const closeMenu = useCallback(() => {
    // Returning the same object when already closed spares a render. The position stays as it was;
    // only the target is cleared.
    setMenu((before) => (before.isOpen ? { ...before, isOpen: false, targetId: null, targetType: null } : before))
  }, [])

  useLayer(menu.isOpen, closeMenu)
  useEffect(() => {
    if (!menu.isOpen) return
    // While menuRef is empty, every target counts as outside.
    const isOutside = ({ target }: Event) => !(target instanceof Node && menuRef.current?.contains(target))
    const closeOutside = (event: Event) => {
      if (isOutside(event)) closeMenu()
    }
    // A tap outside only closes the menu. Lifting the finger after the long press that opened it isn't a tap.
    let isTapOutside = false
    const startTap = (event: Event) => {
      isTapOutside = isOutside(event)
    }
    const endTap = (event: Event) => {
      if (!isTapOutside) return
      // Keeps the browser from turning the tap into a click on whatever lies under the finger.
      // This works only because the listener is registered with `passive: false`.
      event.preventDefault()
      closeMenu()
    }
    // One abort removes all the listeners below.
    const abortController = new AbortController()
    const { signal } = abortController
    document.addEventListener('mousedown', closeOutside, { signal })
    document.addEventListener('pointerdown', startTap, { signal })
    document.addEventListener('touchend', endTap, { passive: false, signal })
    // Not `scroll`: right after the start, the tree scrolls to the open note by itself.
    document.addEventListener('wheel', closeOutside, { capture: true, passive: true, signal })
    window.addEventListener('resize', closeMenu, { signal })
    return () => abortController.abort()
  }, [menu.isOpen, closeMenu])

  return { menu, menuRef, openMenu, openMenuAt, closeMenu }
}

function keepInWindow(position: number, size: number, available: number): number {
  // Opens to the other side of the pointer if there is too little room. In a window 1000 wide, x =
  // 900 leaves 100, less than 192, so the menu starts at 708.
  const adjusted = available - position < size ? position - size : position
  return adjusted < 0 ? windowMargin : adjusted
}
