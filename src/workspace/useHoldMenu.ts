import type { MouseEvent } from 'react'
import { useLongPress } from '@/ui/useLongPress'

/** A menu by right click, or by a finger that rests. Spread the result over an element; without `open`, it has none. */
export function useHoldMenu(open: ((x: number, y: number) => void) | undefined) {
  const press = useLongPress((x, y, target) => {
    if (!open) return
    // What was held may be gone by the time the finger is lifted, which must press nothing else.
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
