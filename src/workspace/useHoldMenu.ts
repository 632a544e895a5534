import type { MouseEvent } from 'react'
import { useLongPress } from '@/ui/useLongPress'

/** Opens a menu by right click or long press. Spread the result on an element. */
export function useHoldMenu(open: ((x: number, y: number) => void) | undefined) {
  const press = useLongPress((x, y, target) => {
    if (!open) return
    // Lifting the finger must not click on whatever is there by then.
    target.addEventListener('touchend', (event) => event.cancelable && event.preventDefault(), { once: true })
    open(x, y)
  })
  const onContextMenu = (event: MouseEvent) => {
    if (!open) return
    event.preventDefault()
    event.stopPropagation()
    open(event.clientX, event.clientY)
  }
  return { ...press, onContextMenu }
}
