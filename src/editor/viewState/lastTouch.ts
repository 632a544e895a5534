import { useEffect } from 'react'

let lastTouchTime = Number.NEGATIVE_INFINITY

/** Time of the last touch. Menus are positioned differently right after a touch. */
export const getLastTouchTime = () => lastTouchTime

export function useTouchTracking(): void {
  useEffect(() => {
    window.addEventListener('pointerdown', recordTouch, true)
    window.addEventListener('pointerup', recordTouch, true)
    return () => {
      window.removeEventListener('pointerdown', recordTouch, true)
      window.removeEventListener('pointerup', recordTouch, true)
    }
  }, [])
}

function recordTouch(event: PointerEvent): void {
  if (event.pointerType === 'touch') lastTouchTime = Date.now()
}
