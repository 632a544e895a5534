import { type PointerEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { type PictureView, type Point, pinch, wholePicture } from '@/ui/pictureGestures'
import { redrawOverlayCanvas } from './canvas'
import {
  createDraftOperation,
  type DraftOperation,
  extendDraftOperation,
  isOperationMeaningful,
  normalizeCropRect,
  pointerToCanvasPoint,
  type Rect,
  screenToCanvasLength,
} from './operations'

export type Tool = DraftOperation['kind'] | 'text' | 'crop'

export interface Pens {
  color: string
  /** In screen pixels, like all lengths here. */
  thickness: number
  mosaicWidth: number
  fontSize: number
}

interface Drawing {
  /** The element that contains the image, with the same displayed size. */
  stage: RefObject<HTMLElement | null>
  overlay: RefObject<HTMLCanvasElement | null>
  picture(): HTMLCanvasElement | null
  tool: Tool | null
  pens: Pens
  isBusy: boolean
  onDraw(operation: DraftOperation): void
  /** Applies the text being typed to the image. Returns false if there is none. */
  finishText(): boolean
}

const zoomBounds = { smallest: 0.5, largest: 4 }

/** Pointer handling on the image: one pointer draws, two fingers zoom and pan. */
export function useDrawing({ stage, overlay, picture, tool, pens: drawingStyle, isBusy, onDraw, finishText }: Drawing) {
  const [view, setView] = useState<PictureView>(wholePicture)
  const [isDrawing, setDrawing] = useState(false)
  const [crop, setCrop] = useState<Rect | null>(null)
  const [textAt, setTextAt] = useState<Point | null>(null)
  const active = useRef<number | null>(null)
  const draft = useRef<DraftOperation | null>(null)
  const cropStart = useRef<Point | null>(null)
  const touches = useRef(new Map<number, Point>())
  const isPinching = useRef(false)
  const frame = useRef(0)

  const redraw = useCallback(() => {
    cancelAnimationFrame(frame.current)
    frame.current = requestAnimationFrame(() => {
      const canvas = picture()
      if (canvas && overlay.current) redrawOverlayCanvas(canvas, overlay.current, draft.current)
    })
  }, [picture, overlay])

  useEffect(() => () => cancelAnimationFrame(frame.current), [])

  const cancelDrawing = useCallback(() => {
    active.current = null
    draft.current = null
    cropStart.current = null
    setDrawing(false)
    setCrop(null)
    redraw()
  }, [redraw])

  const cancelDraft = useCallback(() => {
    cancelDrawing()
    setTextAt(null)
  }, [cancelDrawing])

  const pointOf = (event: { clientX: number; clientY: number }, canvas: HTMLCanvasElement) =>
    pointerToCanvasPoint(event, canvas.getBoundingClientRect(), canvas)

  const extendTo = (events: readonly { clientX: number; clientY: number }[], canvas: HTMLCanvasElement) => {
    const points = events.map((event) => pointOf(event, canvas))
    const last = points.at(-1)
    if (cropStart.current && last) setCrop(normalizeCropRect(cropStart.current, last, canvas, 1))
    if (!draft.current) return
    for (const point of points) extendDraftOperation(draft.current, point)
    redraw()
  }

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.pointerType === 'touch') {
      touches.current.set(event.pointerId, { x: event.clientX, y: event.clientY })
      event.currentTarget.setPointerCapture?.(event.pointerId)
      if (touches.current.size > 1) {
        event.preventDefault()
        if (!isPinching.current) cancelDrawing()
        isPinching.current = true
      }
      if (isPinching.current) return
    }
    const canvas = picture()
    if (!canvas || !tool || isBusy || active.current !== null || !event.isPrimary || event.button !== 0) return
    event.preventDefault()
    const point = pointOf(event, canvas)
    if (tool === 'text') {
      // A click outside the text box applies its text.
      if (!finishText()) setTextAt(point)
      return
    }
    active.current = event.pointerId
    event.currentTarget.setPointerCapture?.(event.pointerId)
    setDrawing(true)
    if (tool === 'crop') {
      cropStart.current = point
      setCrop(null)
      return
    }
    const lengthOf = (length: number) => screenToCanvasLength(length, canvas, canvas.getBoundingClientRect())
    draft.current = createDraftOperation(tool, point, {
      color: drawingStyle.color,
      lineWidth: lengthOf(drawingStyle.thickness),
      mosaicWidth: lengthOf(drawingStyle.mosaicWidth),
    })
    redraw()
  }

  const onPointerMove = (event: PointerEvent<HTMLElement>) => {
    const from = touches.current.get(event.pointerId)
    if (from) {
      const at = { x: event.clientX, y: event.clientY }
      touches.current.set(event.pointerId, at)
      const other = [...touches.current].find(([id]) => id !== event.pointerId)?.[1]
      const room = stage.current?.getBoundingClientRect()
      if (isPinching.current && other && room) {
        const middle = { x: room.left + room.width / 2, y: room.top + room.height / 2 }
        setView((before) => pinch(before, zoomBounds, { other, before: from, at }, middle))
      }
    }
    const canvas = picture()
    if (isPinching.current || !canvas || active.current !== event.pointerId) return
    event.preventDefault()
    const all = event.nativeEvent.getCoalescedEvents?.() ?? []
    extendTo(all.length > 0 ? all : [event], canvas)
  }

  const endTouch = (event: PointerEvent<HTMLElement>): boolean => {
    const wasPinching = isPinching.current
    touches.current.delete(event.pointerId)
    if (touches.current.size === 0) isPinching.current = false
    return wasPinching
  }

  const onPointerUp = (event: PointerEvent<HTMLElement>) => {
    const canvas = picture()
    if (endTouch(event) || !canvas || active.current !== event.pointerId) return
    extendTo([event], canvas)
    const done = draft.current
    active.current = null
    draft.current = null
    cropStart.current = null
    setDrawing(false)
    redraw()
    if (done && isOperationMeaningful(done)) onDraw(done)
  }

  const onPointerCancel = (event: PointerEvent<HTMLElement>) => {
    endTouch(event)
    if (active.current === event.pointerId) cancelDraft()
  }

  return {
    view,
    setView,
    isDrawing,
    crop,
    setCrop,
    textAt,
    setTextAt,
    cancelDraft,
    redraw,
    handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel },
  }
}
