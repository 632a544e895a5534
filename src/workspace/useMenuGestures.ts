import type { MouseEvent } from 'react'
import { useLongPress } from '@/ui/useLongPress'

/** Opens a menu by right click or long press. Spread the result on an element. */
export function useMenuGestures(open: ((x: number, y: number) => void) | undefined) {
  const longPressHandlers = useLongPress((x, y, target) => {
    if (!open) return
    // Prevents the click that follows when the finger is lifted, which could hit an entry of the menu.
    target.addEventListener('touchend', (event) => event.cancelable && event.preventDefault(), { once: true })
    open(x, y)
  })
  const onContextMenu = (event: MouseEvent) => {
    if (!open) return
    event.preventDefault()
    event.stopPropagation()
    open(event.clientX, event.clientY)
  }
  return { ...longPressHandlers, onContextMenu }
}
