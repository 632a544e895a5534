import { type TouchEvent, useEffect, useMemo, useRef } from 'react'
import { useLatest } from '@/lib/useLatest'

const longPress = 600
/** Milliseconds in which a busy page still receives the end of a short tap. */
const eventDelay = 50
const maxMove = 10

/** Detects a long press, for platforms without a contextmenu event on touch. Spread the result over an element. */
export function useLongPress(onPress: (x: number, y: number, target: EventTarget) => void) {
  const press = useRef<{ timer: ReturnType<typeof setTimeout>; x: number; y: number }>(null)
  const latest = useLatest(onPress)

  const handlers = useMemo(() => {
    const cancel = () => {
      clearTimeout(press.current?.timer)
      press.current = null
    }
    return {
      onTouchStart: ({ touches, target }: TouchEvent) => {
        cancel()
        const touch = touches[0]
        if (!touch || touches.length > 1) return
        const { clientX: x, clientY: y } = touch
        const wait = (work: () => void, delay: number) => {
          press.current = { x, y, timer: setTimeout(work, delay) }
        }
        wait(() => wait(() => latest.current(x, y, target), eventDelay), longPress - eventDelay)
      },
      onTouchMove: ({ touches }: TouchEvent) => {
        const touch = touches[0]
        const start = press.current
        if (!touch || !start) return
        if (Math.hypot(touch.clientX - start.x, touch.clientY - start.y) > maxMove) cancel()
      },
      onTouchEnd: cancel,
      onTouchCancel: cancel,
    }
  }, [])

  useEffect(() => handlers.onTouchCancel, [handlers])
  return handlers
}
