/*
 * Turns pointer events on an image into draft operations, a crop rectangle, a text position or a
 * zoomed view. A press with a tool starts one of the first three. Moves extend a draft or crop,
 * and lifting the pointer passes a meaningful operation to `onDraw`, while a crop stays in state.
 * Gesture data sits in refs, so the handlers see changes before the next render; what the caller
 * displays is state. A second finger discards the stroke in progress and starts a pinch, which
 * blocks drawing until all fingers are lifted.
 */
import { type PointerEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { initialView, type PictureView, type Point, pinch } from '@/ui/pictureGestures'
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

export interface DrawingStyle {
  color: string
  /** In screen pixels, like all lengths here. */
  thickness: number
  mosaicWidth: number
  fontSize: number
}

interface DrawingOptions {
  /** The area around the image, which is centred in it. */
  stage: RefObject<HTMLElement | null>
  overlay: RefObject<HTMLCanvasElement | null>
  getCanvas(): HTMLCanvasElement | null
  tool: Tool | null
  drawingStyle: DrawingStyle
  /**
   * Blocks new strokes and text boxes; a stroke already begun goes on.
   */
  isBusy: boolean
  onDraw(operation: DraftOperation): void
  /** Applies the text being typed to the image. Returns false if there is none. */
  finishText(): boolean
}

const zoomBounds = { minScale: 0.5, maxScale: 4 }

/** Pointer handling on the image: one pointer draws, two fingers zoom and pan. */
export function useDrawing({
  stage,
  overlay,
  getCanvas,
  tool,
  drawingStyle,
  isBusy,
  onDraw,
  finishText,
}: DrawingOptions) {
  const [view, setView] = useState<PictureView>(initialView)
  const [isDrawing, setDrawing] = useState(false)
  const [crop, setCrop] = useState<Rect | null>(null)
  const [textPosition, setTextPosition] = useState<Point | null>(null)
  // Id of the pointer that draws, null if none does. Moves and releases of other pointers don't
  // touch the draft.
  const activePointer = useRef<number | null>(null)
  const draft = useRef<DraftOperation | null>(null)
  // Set only while a crop is being dragged; `draft` stays null then.
  const cropStart = useRef<Point | null>(null)
  // Last position of each finger on the screen, in client coordinates. Mouse and pen don't enter
  // it.
  const touches = useRef(new Map<number, Point>())
  const isPinching = useRef(false)
  const frame = useRef(0)

  const redraw = useCallback(() => {
    // Several calls before the next frame lead to one drawing. The draft is read when the frame
    // runs, so it is the latest.
    cancelAnimationFrame(frame.current)
    frame.current = requestAnimationFrame(() => {
      const canvas = getCanvas()
      if (canvas && overlay.current) redrawOverlayCanvas(canvas, overlay.current, draft.current)
    })
  }, [getCanvas, overlay])

  useEffect(() => () => cancelAnimationFrame(frame.current), [])

  // Leaves `textPosition` alone, so starting to zoom doesn't close the text box; `cancelDraft`
  // clears that too.
  const cancelDrawing = useCallback(() => {
    activePointer.current = null
    draft.current = null
    cropStart.current = null
    setDrawing(false)
    setCrop(null)
    redraw()
  }, [redraw])

  const cancelDraft = useCallback(() => {
    cancelDrawing()
    setTextPosition(null)
  }, [cancelDrawing])

  const toCanvasPoint = (event: { clientX: number; clientY: number }, canvas: HTMLCanvasElement) =>
    pointerToCanvasPoint(event, canvas.getBoundingClientRect(), canvas)

  const extendTo = (events: readonly { clientX: number; clientY: number }[], canvas: HTMLCanvasElement) => {
    const points = events.map((event) => toCanvasPoint(event, canvas))
    const last = points.at(-1)
    // The crop needs only the last point, while a draft gets all of them.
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
        // The first finger may already have begun a stroke or crop. It is dropped once, on
        // entering the pinch.
        if (!isPinching.current) cancelDrawing()
        isPinching.current = true
      }
      if (isPinching.current) return
    }
    const canvas = getCanvas()
    // `activePointer` stays set until the release, so a second pointer can't take over a stroke.
    if (!canvas || !tool || isBusy || activePointer.current !== null || !event.isPrimary || event.button !== 0) return
    event.preventDefault()
    const point = toCanvasPoint(event, canvas)
    // Text needs no dragging: `activePointer` stays null, so the moves and the release of this
    // click are ignored. If the click applies a text, it doesn't open a new box as well.
    if (tool === 'text') {
      // A click outside the text box applies its text.
      if (!finishText()) setTextPosition(point)
      return
    }
    activePointer.current = event.pointerId
    // With capture, moves and the release still arrive here if the pointer leaves the element.
    event.currentTarget.setPointerCapture?.(event.pointerId)
    setDrawing(true)
    if (tool === 'crop') {
      cropStart.current = point
      setCrop(null)
      return
    }
    // Uses the size at which the canvas is displayed when the stroke starts; later moves don't
    // change the line width.
    const toCanvasLength = (length: number) => screenToCanvasLength(length, canvas, canvas.getBoundingClientRect())
    draft.current = createDraftOperation(tool, point, {
      color: drawingStyle.color,
      lineWidth: toCanvasLength(drawingStyle.thickness),
      mosaicWidth: toCanvasLength(drawingStyle.mosaicWidth),
    })
    redraw()
  }

  const onPointerMove = (event: PointerEvent<HTMLElement>) => {
    const from = touches.current.get(event.pointerId)
    if (from) {
      const position = { x: event.clientX, y: event.clientY }
      touches.current.set(event.pointerId, position)
      // With three fingers, this is the earliest other one still down, as a map keeps its
      // insertion order.
      const other = [...touches.current].find(([id]) => id !== event.pointerId)?.[1]
      const stageRect = stage.current?.getBoundingClientRect()
      if (isPinching.current && other && stageRect) {
        const center = { x: stageRect.left + stageRect.width / 2, y: stageRect.top + stageRect.height / 2 }
        // An event moves one finger, so the other counts as still. The updater form adds up moves
        // that arrive before the next render.
        setView((before) => pinch(before, zoomBounds, { other, before: from, point: position }, center))
      }
    }
    const canvas = getCanvas()
    if (isPinching.current || !canvas || activePointer.current !== event.pointerId) return
    event.preventDefault()
    // Browsers may bundle several moves into one event; the single positions keep fast curves
    // round. The event itself serves if the list is missing or empty.
    const coalesced = event.nativeEvent.getCoalescedEvents?.() ?? []
    extendTo(coalesced.length > 0 ? coalesced : [event], canvas)
  }

  const endTouch = (event: PointerEvent<HTMLElement>): boolean => {
    // Read before the reset below, so that lifting the last finger of a pinch still counts as
    // pinching.
    const wasPinching = isPinching.current
    touches.current.delete(event.pointerId)
    if (touches.current.size === 0) isPinching.current = false
    return wasPinching
  }

  const onPointerUp = (event: PointerEvent<HTMLElement>) => {
    const canvas = getCanvas()
    // `endTouch` comes first because it must run even if nothing is being drawn. Otherwise the
    // finger would stay in `touches` and the next touch would start a pinch.
    if (endTouch(event) || !canvas || activePointer.current !== event.pointerId) return
    // The release may lie beyond the last move, so its point is added too.
    extendTo([event], canvas)
    const operation = draft.current
    activePointer.current = null
    draft.current = null
    cropStart.current = null
    setDrawing(false)
    redraw()
    if (operation && isOperationMeaningful(operation)) onDraw(operation)
  }

  const onPointerCancel = (event: PointerEvent<HTMLElement>) => {
    endTouch(event)
    if (activePointer.current === event.pointerId) cancelDraft()
  }

  return {
    view,
    setView,
    isDrawing,
    crop,
    setCrop,
    textPosition,
    setTextPosition,
    cancelDraft,
    redraw,
    handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel },
  }
}
