import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { clamp } from '@/lib/clamp'
import type { Box } from '../layout/bounds'
import { type CanvasView, maxZoom, minZoom } from './view'

interface Gesture {
  mode: 'pan' | 'select'
  pointerId: number
  startX: number
  startY: number
  from: { x: number; y: number }
}

interface CanvasGestures {
  canvas: RefObject<HTMLElement | null>
  view: CanvasView
  isSpaceHeld: RefObject<boolean>
  /** Called after drawing a selection frame on the empty canvas, in map units, or with `null` after a click. */
  onFrame(frame: Box | null): void
}

/** Frames smaller than this are clicks. */
const minFrame = 3

/** Panning, zooming and drawing a selection frame. Events on nodes and the toolbar aren't handled here. */
export function useCanvasGestures({ canvas, view, isSpaceHeld, onFrame }: CanvasGestures) {
  const gesture = useRef<Gesture>(null)
  const frame = useRef(0)
  const [marquee, setMarquee] = useState<Box | null>(null)
  const [isPanning, setPanning] = useState(false)
  useWheelAndTouch(canvas, view)
  useEffect(() => () => cancelAnimationFrame(frame.current), [])

  const isOnEmptyCanvas = (target: EventTarget) =>
    target instanceof Element &&
    !!canvas.current?.contains(target) &&
    !target.closest(
      '[data-mindmap-node-id], [data-mindmap-floating-toolbar], [data-sorna-mindmap-minimap], button, input',
    )

  const frameTo = ({ startX, startY }: Gesture, { clientX, clientY }: PointerEvent): Box => {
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
        if (event.pointerType === 'touch' || event.button > 1 || !isOnEmptyCanvas(event.target)) return
        // Leaving the field saves its text.
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
        event.preventDefault()
        const mode = event.button === 1 || isSpaceHeld.current ? 'pan' : 'select'
        const { clientX: startX, clientY: startY, pointerId } = event
        const { x, y } = view.get()
        gesture.current = { mode, pointerId, startX, startY, from: { x, y } }
        event.currentTarget.setPointerCapture(pointerId)
        setPanning(mode === 'pan')
      },
      onPointerMove: (event: PointerEvent) => {
        const now = gesture.current
        if (!now || now.pointerId !== event.pointerId) return
        if (now.mode === 'select') {
          setMarquee(frameTo(now, event))
          return
        }
        const place = { x: now.from.x + event.clientX - now.startX, y: now.from.y + event.clientY - now.startY }
        cancelAnimationFrame(frame.current)
        frame.current = requestAnimationFrame(() => view.set({ ...view.get(), ...place, userSet: true }))
      },
      onPointerUp: (event: PointerEvent) => {
        const now = gesture.current
        if (!now || now.pointerId !== event.pointerId) return
        gesture.current = null
        setPanning(false)
        setMarquee(null)
        if (now.mode === 'pan') {
          cancelAnimationFrame(frame.current)
          const place = { x: now.from.x + event.clientX - now.startX, y: now.from.y + event.clientY - now.startY }
          view.set({ ...view.get(), ...place, userSet: true }, { persists: true })
          return
        }
        const drawn = frameTo(now, event)
        if (drawn.width <= minFrame && drawn.height <= minFrame) {
          onFrame(null)
          return
        }
        const { x, y, zoom } = view.get()
        onFrame({
          x: (drawn.x - x) / zoom,
          y: (drawn.y - y) / zoom,
          width: drawn.width / zoom,
          height: drawn.height / zoom,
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
  useEffect(() => {
    const element = canvas.current
    if (!element) return
    const placeOf = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
      const { left, top } = element.getBoundingClientRect()
      return { x: clientX - left, y: clientY - top }
    }
    const isField = ({ target }: Event) => target instanceof Element && target.closest('input, textarea') !== null
    const zoom = (event: WheelEvent) => {
      if (isField(event)) return
      event.preventDefault()
      const step = -Math.sign(event.deltaY) * Math.min(Math.abs(event.deltaY), 100) * 0.003
      view.zoomBy(step, placeOf(event))
    }
    let start: { distance: number; zoom: number; middle: { x: number; y: number }; x: number; y: number } | undefined
    const touched = ({ touches }: TouchEvent) => {
      const [one, two] = [touches[0], touches[1]]
      if (!one) return null
      const [a, b] = [placeOf(one), placeOf(two ?? one)]
      return { middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }, distance: Math.hypot(a.x - b.x, a.y - b.y) }
    }
    const begin = (event: TouchEvent) => {
      const now = touched(event)
      start = now && !isField(event) ? { ...now, ...view.get() } : undefined
    }
    const move = (event: TouchEvent) => {
      const now = touched(event)
      if (!now || !start) return
      event.preventDefault()
      const ratio = start.distance > 0 && now.distance > 0 ? now.distance / start.distance : 1
      const zoomed = clamp(start.zoom * ratio, minZoom, maxZoom)
      const scale = zoomed / start.zoom
      // Keeps the point between the fingers in place.
      view.set({
        x: now.middle.x - (start.middle.x - start.x) * scale,
        y: now.middle.y - (start.middle.y - start.y) * scale,
        zoom: zoomed,
        // Only while the map is open. Otherwise, it would be fitted again after each new node.
        userSet: true,
      })
    }
    const listening = new AbortController()
    const { signal } = listening
    element.addEventListener('wheel', zoom, { passive: false, signal })
    element.addEventListener('touchstart', begin, { passive: true, signal })
    element.addEventListener('touchmove', move, { passive: false, signal })
    element.addEventListener('touchend', begin, { passive: true, signal })
    return () => listening.abort()
  }, [canvas, view])
}
