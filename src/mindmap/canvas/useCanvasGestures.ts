/*
 * Turns pointer, wheel and touch input on the canvas into changes of the view and into selection
 * frames. A mouse or pen press stores its start in a ref; each move is measured from that start,
 * not from the event before, so rounding can't add up. Releasing the button either saves the
 * panned view or reports the frame in map units. Wheel and touch input takes a separate path
 * through native listeners, which change the same `view`.
 */
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { clamp } from '@/lib/clamp'
import type { Box } from '../layout/bounds'
import { type CanvasView, maxZoom, minZoom } from './canvasView'

interface Gesture {
  mode: 'pan' | 'select'
  /**
   * Moves and releases with another id are ignored.
   */
  pointerId: number
  startX: number
  startY: number
  startPosition: { x: number; y: number }
}

interface CanvasGestures {
  canvas: RefObject<HTMLElement | null>
  view: CanvasView
  isSpaceHeld: RefObject<boolean>
  /** Called after drawing a selection frame on the empty canvas, in map units, or with `null` after a click. */
  onSelectBox(box: Box | null): void
}

/** Frames smaller than this are clicks. */
const minBoxSize = 3

/** Panning, zooming and drawing a selection frame. Events on nodes and the toolbar aren't handled here. */
export function useCanvasGestures({ canvas, view, isSpaceHeld, onSelectBox }: CanvasGestures) {
  // A ref, so that the next event sees a new gesture at once, without waiting for a render. `null`
  // means that no button is held, and moves are ignored.
  const gesture = useRef<Gesture>(null)
  const animationFrame = useRef(0)
  // In pixels from the top left corner of the canvas, unlike the box passed to `onSelectBox`.
  const [marquee, setMarquee] = useState<Box | null>(null)
  const [isPanning, setPanning] = useState(false)
  useWheelAndTouch(canvas, view)
  useEffect(() => () => cancelAnimationFrame(animationFrame.current), [])

  const isOnEmptyCanvas = (target: EventTarget) =>
    target instanceof Element &&
    !!canvas.current?.contains(target) &&
    !target.closest(
      '[data-mindmap-node-id], [data-mindmap-floating-toolbar], [data-sorna-mindmap-minimap], button, input',
    )

  // Takes the smaller coordinate as the origin, so dragging up or left works too. Pressing at 200
  // and moving to 120, with the canvas starting at 50, gives x = 70 and width = 80.
  const getSelectionBox = ({ startX, startY }: Gesture, { clientX, clientY }: PointerEvent): Box => {
    const box = canvas.current?.getBoundingClientRect()
    const [left, top] = [box?.left ?? 0, box?.top ?? 0]
    return {
      x: Math.min(startX, clientX) - left,
      y: Math.min(startY, clientY) - top,
      width: Math.abs(clientX - startX),
      height: Math.abs(clientY - startY),
    }
  }

  return {
    marquee,
    isPanning,
    handlers: {
      onPointerDown: (event: PointerEvent) => {
        // Touch is left to the native listeners below, which would otherwise move the map a second
        // time. Buttons above 1, such as the right one, do nothing.
        if (event.pointerType === 'touch' || event.button > 1 || !isOnEmptyCanvas(event.target)) return
        // Leaving the field saves its text.
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
        event.preventDefault()
        // Decided once per press: releasing the space bar during the drag doesn't turn panning
        // into selecting.
        const mode = event.button === 1 || isSpaceHeld.current ? 'pan' : 'select'
        const { clientX: startX, clientY: startY, pointerId } = event
        const { x, y } = view.get()
        gesture.current = { mode, pointerId, startX, startY, startPosition: { x, y } }
        // Moves and the release still arrive here when the pointer leaves the canvas.
        event.currentTarget.setPointerCapture(pointerId)
        setPanning(mode === 'pan')
      },
      onPointerMove: (event: PointerEvent) => {
        const activeGesture = gesture.current
        if (!activeGesture || activeGesture.pointerId !== event.pointerId) return
        if (activeGesture.mode === 'select') {
          setMarquee(getSelectionBox(activeGesture, event))
          return
        }
        const position = {
          x: activeGesture.startPosition.x + event.clientX - activeGesture.startX,
          y: activeGesture.startPosition.y + event.clientY - activeGesture.startY,
        }
        // Several moves between two frames render once, with the newest position. The view is read
        // inside the callback, so a zoom changed in the meantime is kept.
        cancelAnimationFrame(animationFrame.current)
        animationFrame.current = requestAnimationFrame(() => view.set({ ...view.get(), ...position, userSet: true }))
      },
      onPointerUp: (event: PointerEvent) => {
        const activeGesture = gesture.current
        if (!activeGesture || activeGesture.pointerId !== event.pointerId) return
        gesture.current = null
        setPanning(false)
        setMarquee(null)
        if (activeGesture.mode === 'pan') {
          // A frame still waiting would run after the final position is set and put an older one
          // back.
          cancelAnimationFrame(animationFrame.current)
          const position = {
            x: activeGesture.startPosition.x + event.clientX - activeGesture.startX,
            y: activeGesture.startPosition.y + event.clientY - activeGesture.startY,
          }
          view.set({ ...view.get(), ...position, userSet: true }, { persists: true })
          return
        }
        const selectionBox = getSelectionBox(activeGesture, event)
        // Both sides must be small for a click. A flat frame of 40 by 2 still selects.
        if (selectionBox.width <= minBoxSize && selectionBox.height <= minBoxSize) {
          onSelectBox(null)
          return
        }
        // Reverses `x + zoom * point`. With x = 100 and zoom = 2, a frame at 300 with a width of
        // 80 starts at 100 in the map and is 40 wide.
        const { x, y, zoom } = view.get()
        onSelectBox({
          x: (selectionBox.x - x) / zoom,
          y: (selectionBox.y - y) / zoom,
          width: selectionBox.width / zoom,
          height: selectionBox.height / zoom,
        })
      },
      onPointerCancel: () => {
        gesture.current = null
        setPanning(false)
        setMarquee(null)
      },
    },
  }
}

/** Uses native listeners, because React's can't prevent the page from scrolling. */
function useWheelAndTouch(canvas: RefObject<HTMLElement | null>, view: CanvasView): void {
  // `view` must stay the same object between renders. A new one would register the listeners again
  // and lose the touch in progress.
  useEffect(() => {
    const element = canvas.current
    if (!element) return
    const getPosition = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
      const { left, top } = element.getBoundingClientRect()
      return { x: clientX - left, y: clientY - top }
    }
    const isOnField = ({ target }: Event) => target instanceof Element && target.closest('input, textarea') !== null
    const zoom = (event: WheelEvent) => {
      if (isOnField(event)) return
      event.preventDefault()
      // Scrolling down gives a negative step. The limit of 100 keeps a fast wheel from jumping: a
      // delta of 20 gives -0.06, and 100 or more gives -0.3.
      const step = -Math.sign(event.deltaY) * Math.min(Math.abs(event.deltaY), 100) * 0.003
      view.zoomBy(step, getPosition(event))
    }
    let start: { distance: number; zoom: number; middle: { x: number; y: number }; x: number; y: number } | undefined
    const readTouches = ({ touches }: TouchEvent) => {
      const [one, two] = [touches[0], touches[1]]
      if (!one) return null
      // One finger counts as two at the same point. The distance is then 0 and the ratio below is
      // 1, so the map only moves.
      const [a, b] = [getPosition(one), getPosition(two ?? one)]
      return { middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }, distance: Math.hypot(a.x - b.x, a.y - b.y) }
    }
    const onTouchStart = (event: TouchEvent) => {
      const touch = readTouches(event)
      start = touch && !isOnField(event) ? { ...touch, ...view.get() } : undefined
    }
    const onTouchMove = (event: TouchEvent) => {
      const touch = readTouches(event)
      if (!touch || !start) return
      event.preventDefault()
      const ratio = start.distance > 0 && touch.distance > 0 ? touch.distance / start.distance : 1
      const nextZoom = clamp(start.zoom * ratio, minZoom, maxZoom)
      // Uses the limited zoom, so that the map doesn't drift at the limits. From zoom 1, x = 20
      // and a middle at 120, spreading the fingers to 1.5 times the distance gives x = 120 - 100 *
      // 1.5 = -30, and the same point is still drawn at 120.
      const scale = nextZoom / start.zoom
      // Keeps the point between the fingers in place.
      view.set({
        x: touch.middle.x - (start.middle.x - start.x) * scale,
        y: touch.middle.y - (start.middle.y - start.y) * scale,
        zoom: nextZoom,
        // Otherwise, the map would be fitted again after each new node. The position isn't saved.
        userSet: true,
      })
    }
    const controller = new AbortController()
    const { signal } = controller
    // `preventDefault` has no effect in passive listeners.
    element.addEventListener('wheel', zoom, { passive: false, signal })
    element.addEventListener('touchstart', onTouchStart, { passive: true, signal })
    element.addEventListener('touchmove', onTouchMove, { passive: false, signal })
    // Lifting one of two fingers starts again from the remaining one, so the map doesn't jump.
    // After the last finger, `start` becomes undefined.
    element.addEventListener('touchend', onTouchStart, { passive: true, signal })
    return () => controller.abort()
  }, [canvas, view])
}
