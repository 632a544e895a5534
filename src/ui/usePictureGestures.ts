import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import {
  detectHorizontalSwipe,
  distance,
  type Point,
  pinch,
  wholePicture,
  type ZoomRules,
  zoomTo,
} from './pictureGestures'

interface Press {
  start: Point
  isTouch: boolean
  isOnPicture: boolean
  /** Maximum distance from the start. */
  way: number
  /** A second finger has touched the screen. */
  isPinch: boolean
}

interface GestureHandlers {
  zoom: ZoomRules | undefined
  step(direction: 1 | -1): void
  /** Called for a press that neither moved the image nor switched to another one. */
  tap(press: Press): void
}

/**
 * One finger moves an enlarged image, or swipes to the next one if it isn't enlarged. Two fingers zoom. The mouse
 * always moves the image.
 */
export function usePictureGestures(stage: RefObject<HTMLElement | null>, { zoom, step, tap }: GestureHandlers) {
  const [view, setView] = useState(wholePicture)
  const [isMoving, setMoving] = useState(false)
  const pointers = useRef(new Map<number, Point>())
  const press = useRef<Press | null>(null)

  useEffect(() => {
    const element = stage.current
    if (!element || !zoom) return
    /** Not passive, to prevent the browser from zooming the page. */
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      const { deltaX, deltaY } = event
      if (zoom.wheelNeedsCtrl && !event.ctrlKey && !event.metaKey) {
        setView((before) => ({ ...before, x: before.x - deltaX, y: before.y - deltaY }))
      } else if (deltaY) {
        const around = { x: event.clientX - middle().x, y: event.clientY - middle().y }
        setView((before) => zoomTo(before, zoom.wheel(before.scale, deltaY > 0 ? -1 : 1), zoom, around))
      }
    }
    element.addEventListener('wheel', onWheel, { passive: false })
    return () => element.removeEventListener('wheel', onWheel)
  }, [stage, zoom])

  const onPointerDown = (event: PointerEvent) => {
    if (event.pointerType === 'mouse' && event.button !== 0) return
    const at = pointOf(event)
    pointers.current.set(event.pointerId, at)
    if (press.current && pointers.current.size > 1) press.current.isPinch = true
    else {
      const isOnPicture = event.target instanceof HTMLImageElement
      press.current = { start: at, isTouch: event.pointerType === 'touch', isOnPicture, way: 0, isPinch: false }
    }
    event.currentTarget.setPointerCapture?.(event.pointerId)
    setMoving(true)
  }

  const onPointerMove = (event: PointerEvent) => {
    const from = pointers.current.get(event.pointerId)
    if (!from || !press.current) return
    const at = pointOf(event)
    pointers.current.set(event.pointerId, at)
    press.current.way = Math.max(press.current.way, distance(press.current.start, at))
    const { isTouch } = press.current
    const other = [...pointers.current].find(([id]) => id !== event.pointerId)?.[1]
    setView((before) => {
      if (other) return zoom ? pinch(before, zoom, { other, before: from, at }, middle()) : before
      if (!zoom || (isTouch && before.scale <= 1)) return before
      return { ...before, x: before.x + at.x - from.x, y: before.y + at.y - from.y }
    })
  }

  const onPointerUp = (event: PointerEvent) => {
    const wasDown = pointers.current.delete(event.pointerId)
    if (!wasDown || pointers.current.size > 0) return
    setMoving(false)
    const { start, isTouch, isPinch } = press.current ?? {}
    if (!start || !isTouch || isPinch || view.scale > 1) return
    const swipe = detectHorizontalSwipe(start, pointOf(event))
    if (swipe) step(swipe)
  }

  const onPointerCancel = (event: PointerEvent) => {
    pointers.current.delete(event.pointerId)
    press.current = null
    setMoving(false)
  }

  /** Handles taps on click, not on pointer up. Otherwise the element behind a closed viewer would get the click. */
  const onClick = () => {
    const done = press.current
    press.current = null
    if (done && !done.isPinch && done.way <= (done.isTouch ? 14 : 3)) tap(done)
  }

  return { view, setView, isMoving, handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel, onClick } }
}

const pointOf = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => ({ x: clientX, y: clientY })

const middle = (): Point => ({ x: window.innerWidth / 2, y: window.innerHeight / 2 })
