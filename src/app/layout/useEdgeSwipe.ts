/*
 * Recognizes one-finger swipes for the drawer. A touch start is stored if it may become a swipe,
 * and the touch end compares positions and reports the direction. Nothing is reported during the
 * movement.
 */
import { useEffect, useEffectEvent } from 'react'

interface EdgeSwipe {
  onSwipeRight(): void
  onSwipeLeft(): void
  mobileSidebarOpen: boolean
}

const edgeWidth = 30
/**
 * A swipe must be longer than this. From x = 20 to 90 with 30 of vertical movement, dx is 70 and
 * the limit is 0.6 × 70 = 42, so it counts.
 */
const minDistance = 60
/** Steeper movements are scrolling. */
const maxSlope = 0.6
/** Elements with their own gestures, and dialogs. */
const ignoredElements = '[data-swipe-blocker], [role="dialog"], [role="alertdialog"]'

/** Reports swipes from the left edge while the drawer is closed, and to the left while it is open. */
export function useEdgeSwipe({ onSwipeRight, onSwipeLeft, mobileSidebarOpen }: EdgeSwipe): void {
  // Effect events read the latest props, so the listeners are added just once.
  const isOpen = useEffectEvent(() => mobileSidebarOpen)
  const reportSwipe = useEffectEvent((dx: number, isFromEdge: boolean) => {
    if (dx > minDistance && isFromEdge && !mobileSidebarOpen) onSwipeRight()
    else if (dx < -minDistance && mobileSidebarOpen) onSwipeLeft()
  })

  useEffect(() => {
    let start: { x: number; y: number } | null = null
    const begin = (event: TouchEvent) => {
      const touch = event.touches[0]
      const isBlocked = event.target instanceof Element && event.target.closest(ignoredElements) !== null
      const isPinch = event.touches.length > 1
      // A second finger also fires `touchstart` and clears the start, which ends tracking for a
      // pinch. While the drawer is open, a swipe may start anywhere.
      const isTracked = touch && !isBlocked && !isPinch && (touch.clientX <= edgeWidth || isOpen())
      start = isTracked ? { x: touch.clientX, y: touch.clientY } : null
    }
    const end = (event: TouchEvent) => {
      // The lifted finger is no longer in `touches`.
      const touch = event.changedTouches[0]
      if (!start || !touch) return
      const dx = touch.clientX - start.x
      const dy = touch.clientY - start.y
      const isFromEdge = start.x <= edgeWidth
      start = null
      if (Math.abs(dy) <= maxSlope * Math.abs(dx)) reportSwipe(dx, isFromEdge)
    }
    const cancel = () => {
      start = null
    }
    const abortController = new AbortController()
    const { signal } = abortController
    document.addEventListener('touchstart', begin, { passive: true, signal })
    document.addEventListener('touchend', end, { passive: true, signal })
    document.addEventListener('touchcancel', cancel, { passive: true, signal })
    return () => abortController.abort()
  }, [])
}
