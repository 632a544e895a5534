/*
 * Turns wheel and pointer events into the position and scale of a picture, and into steps and
 * taps. Pointer down starts a press, moves update the view, and the last pointer up may end in a
 * swipe. The press outlives pointer up, because the click that follows decides whether it was a
 * tap.
 */
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import {
  detectHorizontalSwipe,
  distance,
  initialView,
  type Point,
  pinch,
  type ZoomRules,
  zoomTo,
} from './pictureGestures'

/**
 * Describes a press from the first pointer down to the click. `distance` only grows and `isPinch`
 * never returns to false, so a press can't become a tap again.
 */
interface Press {
  start: Point
  isTouch: boolean
  isOnPicture: boolean
  /** Maximum distance from the start. */
  distance: number
  /** A second finger has touched the screen. */
  isPinch: boolean
}

/**
 * Without `zoom`, wheel and moves leave the view as it is; steps and taps still work.
 */
interface GestureHandlers {
  zoom: ZoomRules | undefined
  onStep(direction: 1 | -1): void
  /** Called for a press that neither moved the image nor switched to another one. */
  onTap(press: Press): void
}

/** The mouse or one finger moves the image; a finger swipes to the next if it isn't enlarged. Two fingers zoom. */
export function usePictureGestures(stage: RefObject<HTMLElement | null>, { zoom, onStep, onTap }: GestureHandlers) {
  const [view, setView] = useState(initialView)
  const [isMoving, setMoving] = useState(false)
  // Last known point of each pointer that is down, by pointer id.
  const pointers = useRef(new Map<number, Point>())
  const press = useRef<Press | null>(null)

  useEffect(() => {
    const element = stage.current
    if (!element || !zoom) return
    /** Not passive, to prevent the browser from zooming the page. */
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      const { deltaX, deltaY } = event
      // With `wheelNeedsCtrl`, the plain wheel moves the image and only Ctrl or Cmd zooms.
      if (zoom.wheelNeedsCtrl && !event.ctrlKey && !event.metaKey) {
        setView((before) => ({ ...before, x: before.x - deltaX, y: before.y - deltaY }))
      } else if (deltaY) {
        // Relative to the center of the window: at a width of 1000, a pointer at 700 gives x =
        // 200.
        const around = { x: event.clientX - getWindowCenter().x, y: event.clientY - getWindowCenter().y }
        setView((before) => zoomTo(before, zoom.wheel(before.scale, deltaY > 0 ? -1 : 1), zoom, around))
      }
    }
    element.addEventListener('wheel', onWheel, { passive: false })
    return () => element.removeEventListener('wheel', onWheel)
  }, [stage, zoom])

  const onPointerDown = (event: PointerEvent) => {
    if (event.pointerType === 'mouse' && event.button !== 0) return
    const point = toPoint(event)
    pointers.current.set(event.pointerId, point)
    if (press.current && pointers.current.size > 1) press.current.isPinch = true
    else {
      // Read now, because after the capture below the events of this pointer have the capturing
      // element as their target.
      const isOnPicture = event.target instanceof HTMLImageElement
      press.current = {
        start: point,
        isTouch: event.pointerType === 'touch',
        isOnPicture,
        distance: 0,
        isPinch: false,
      }
    }
    event.currentTarget.setPointerCapture?.(event.pointerId)
    setMoving(true)
  }

  const onPointerMove = (event: PointerEvent) => {
    const previousPoint = pointers.current.get(event.pointerId)
    // Ignores a mouse that only hovers, and fingers left over after a cancelled press.
    if (!previousPoint || !press.current) return
    const point = toPoint(event)
    pointers.current.set(event.pointerId, point)
    press.current.distance = Math.max(press.current.distance, distance(press.current.start, point))
    const { isTouch } = press.current
    const other = [...pointers.current].find(([id]) => id !== event.pointerId)?.[1]
    setView((before) => {
      if (other) return zoom ? pinch(before, zoom, { other, before: previousPoint, point }, getWindowCenter()) : before
      // A finger doesn't move an image that isn't enlarged: that gesture is kept for the swipe.
      // The mouse moves it at any scale.
      if (!zoom || (isTouch && before.scale <= 1)) return before
      return { ...before, x: before.x + point.x - previousPoint.x, y: before.y + point.y - previousPoint.y }
    })
  }

  const onPointerUp = (event: PointerEvent) => {
    const wasDown = pointers.current.delete(event.pointerId)
    // The press goes on until the last finger is lifted.
    if (!wasDown || pointers.current.size > 0) return
    setMoving(false)
    const { start, isTouch, isPinch } = press.current ?? {}
    if (!start || !isTouch || isPinch || view.scale > 1) return
    const swipe = detectHorizontalSwipe(start, toPoint(event))
    if (swipe) onStep(swipe)
  }

  const onPointerCancel = (event: PointerEvent) => {
    pointers.current.delete(event.pointerId)
    // Without a press, a later click isn't taken for a tap.
    press.current = null
    setMoving(false)
  }

  /** Handles taps on click, not on pointer up. Otherwise the element behind a closed viewer would get the click. */
  const onClick = () => {
    const lastPress = press.current
    press.current = null
    // A finger is less steady than a mouse, so it may stray up to 14 pixels instead of 3.
    if (lastPress && !lastPress.isPinch && lastPress.distance <= (lastPress.isTouch ? 14 : 3)) onTap(lastPress)
  }

  return { view, setView, isMoving, handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel, onClick } }
}

const toPoint = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => ({ x: clientX, y: clientY })

const getWindowCenter = (): Point => ({ x: window.innerWidth / 2, y: window.innerHeight / 2 })
