import { useEffect } from 'react'

let last = Number.NEGATIVE_INFINITY

/** Time of the last touch. Menus are positioned differently right after a touch. */
export const getLastTouchTime = () => last

export function useTouchTracking(): void {
  useEffect(() => {
    window.addEventListener('pointerdown', remember, true)
    window.addEventListener('pointerup', remember, true)
    return () => {
      window.removeEventListener('pointerdown', remember, true)
      window.removeEventListener('pointerup', remember, true)
    }
  }, [])
}

function remember(event: PointerEvent): void {
  if (event.pointerType === 'touch') last = Date.now()
}
