/*
 * Defines the edit operations as plain data, together with their undo history and the conversion
 * from screen to image coordinates. A drag creates a draft from its first point, extends it with
 * further points and is then checked for being large enough to keep. History functions return new
 * objects and reuse the operation objects themselves, which lets a composition recognise by
 * identity what it has already drawn.
 */
import { clamp } from '@/lib/clamp'
import { distance, type Point } from '@/ui/pictureGestures'

/* Coordinates and lengths of an operation are in pixels of the image after all previous operations. */

export interface Rect extends Point {
  width: number
  height: number
}

export interface MosaicOperation {
  kind: 'mosaic'
  points: Point[]
  lineWidth: number
  blockSize: number
}

interface ShapeOperation {
  kind: 'arrow' | 'rectangle' | 'ellipse'
  start: Point
  end: Point
  color: string
  lineWidth: number
}

export type EditOperation =
  | { kind: 'rotate'; degrees: 90 | -90 }
  | { kind: 'flip'; axis: 'horizontal' | 'vertical' }
  | { kind: 'crop'; rect: Rect }
  | { kind: 'pen'; points: Point[]; color: string; lineWidth: number }
  | MosaicOperation
  | ShapeOperation
  | { kind: 'text'; point: Point; text: string; color: string; fontSize: number }

/**
 * Selects the variants with a line width: pen, mosaic, arrow, rectangle and ellipse. Text, crop,
 * rotation and flip are not drafts.
 */
export type DraftOperation = Extract<EditOperation, { lineWidth: number }>

interface EditHistory {
  readonly operations: EditOperation[]
  /** Undone operations, most recently undone last. */
  readonly redoStack: EditOperation[]
}

export const createEditHistory = (): EditHistory => ({ operations: [], redoStack: [] })

export function pushEditOperation({ operations }: EditHistory, operation: EditOperation): EditHistory {
  // A new operation drops the undone ones, because their coordinates refer to an image that no
  // longer comes about.
  return { operations: [...operations, operation], redoStack: [] }
}

export function undoEditOperation(history: EditHistory): EditHistory {
  const last = history.operations.at(-1)
  // With nothing to undo, the same object is returned, so a state setter sees no change.
  if (!last) return history
  return { operations: history.operations.slice(0, -1), redoStack: [...history.redoStack, last] }
}

export function redoEditOperation(history: EditHistory): EditHistory {
  const next = history.redoStack.at(-1)
  if (!next) return history
  return { operations: [...history.operations, next], redoStack: history.redoStack.slice(0, -1) }
}

export function createDraftOperation(
  kind: DraftOperation['kind'],
  point: Point,
  { color, lineWidth, mosaicWidth }: { color: string; lineWidth: number; mosaicWidth: number },
): DraftOperation {
  if (kind === 'pen') return { kind, points: [point], color, lineWidth }
  // Both ends share one point object at first. That works because extending replaces `end` and
  // doesn't write to its coordinates.
  if (kind !== 'mosaic') return { kind, start: point, end: point, color, lineWidth }
  // A block is a third of the stroke width, but at least 8 pixels: width 72 gives 24, while width
  // 18 gives 8 instead of 6.
  return { kind, points: [point], lineWidth: mosaicWidth, blockSize: Math.max(8, Math.round(mosaicWidth / 3)) }
}

/** Modifies the draft in place: a stroke may have thousands of points. */
export function extendDraftOperation(draft: DraftOperation, point: Point): DraftOperation {
  // Shapes need just their latest end point. Strokes collect points and skip those less than half
  // a pixel from the last one.
  if (!('points' in draft)) draft.end = point
  else if (distance(draft.points.at(-1) ?? point, point) >= 0.5) draft.points.push(point)
  return draft
}

/**
 * A tap counts as a pen or mosaic stroke, but a shape needs at least 2 pixels between its ends.
 */
export function isOperationMeaningful(draft: DraftOperation): boolean {
  return 'points' in draft ? draft.points.length > 0 : distance(draft.start, draft.end) >= 2
}

interface Size {
  width: number
  height: number
}

/** Returns null if the rectangle is smaller than `minimum` pixels. */
export function normalizeCropRect(a: Point, b: Point, { width, height }: Size, minimum = 2): Rect | null {
  // Both corners are limited to the image before the size is measured, so a selection mostly
  // outside can still turn out too small.
  const x = clamp(Math.min(a.x, b.x), 0, width)
  const y = clamp(Math.min(a.y, b.y), 0, height)
  const right = clamp(Math.max(a.x, b.x), 0, width)
  const bottom = clamp(Math.max(a.y, b.y), 0, height)
  return right - x < minimum || bottom - y < minimum ? null : { x, y, width: right - x, height: bottom - y }
}

/** Clips the rectangle to the image. */
export function clipRect({ x, y, width, height }: Rect, picture: Size): Rect {
  const left = clamp(x, 0, picture.width)
  const top = clamp(y, 0, picture.height)
  // Width and height are limited by what is left beyond the corner, and are at least 1 so that the
  // new canvas has pixels.
  return {
    x: left,
    y: top,
    width: clamp(width, 1, picture.width - left),
    height: clamp(height, 1, picture.height - top),
  }
}

type DisplayedRect = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>

/** Converts viewport coordinates to image pixels. */
export function pointerToCanvasPoint(
  { clientX, clientY }: { clientX: number; clientY: number },
  shown: DisplayedRect,
  { width, height }: Size,
): Point {
  return {
    x: clamp((clientX - shown.left) * (shown.width ? width / shown.width : 1), 0, width),
    y: clamp((clientY - shown.top) * (shown.height ? height / shown.height : 1), 0, height),
  }
}

/** Converts a length in screen pixels to image pixels. */
export function screenToCanvasLength(length: number, { width, height }: Size, shown: DisplayedRect): number {
  // If the two directions are scaled differently, the larger factor wins. A side displayed with
  // size 0 counts as unscaled.
  return length * Math.max(shown.width ? width / shown.width : 1, shown.height ? height / shown.height : 1)
}
