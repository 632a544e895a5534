import { clamp } from '@/lib/clamp'

/* Calculations for zooming and moving a full-screen image. Points and lengths are in CSS pixels. */

export interface Point {
  x: number
  y: number
}

/** Scale of an image, and offset of its centre from that of the window. */
export interface PictureView extends Point {
  scale: number
}

export interface ZoomRules {
  minScale: number
  maxScale: number
  /** Returns the scale after one step of the wheel. */
  wheel(scale: number, direction: 1 | -1): number
  /** The wheel zooms only with Ctrl, and moves the image otherwise. */
  wheelNeedsCtrl?: boolean
}

export const initialView: PictureView = { scale: 1, x: 0, y: 0 }

export const noteZoom: ZoomRules = {
  minScale: 0.1,
  maxScale: 5,
  wheel: (scale, direction) => scale + direction * 0.1,
}

/** Changes the scale. The point `around`, relative to the centre of the window, stays in place. */
export function zoomTo(
  view: PictureView,
  targetScale: number,
  rules: Pick<ZoomRules, 'minScale' | 'maxScale'>,
  around: Point = { x: 0, y: 0 },
): PictureView {
  const scale = clamp(targetScale, rules.minScale, rules.maxScale)
  const ratio = scale / view.scale
  return { scale, x: around.x - (around.x - view.x) * ratio, y: around.y - (around.y - view.y) * ratio }
}

/** Stops at the first and last image. -1 if there are none. */
export function stepGalleryIndex(index: number, step: number, count: number): number {
  return count <= 0 ? -1 : clamp(index + step, 0, count - 1)
}

/** 1 (next) for a swipe to the left, -1 (previous) to the right, 0 if it isn't a swipe. */
export function detectHorizontalSwipe(start: Point, end: Point, minDistance = 48): 1 | 0 | -1 {
  const dx = end.x - start.x
  if (Math.abs(dx) < minDistance || Math.abs(dx) <= Math.abs(end.y - start.y) * 1.15) return 0
  return dx < 0 ? 1 : -1
}

export const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

/** One finger has moved from `before` to `point`, the other is at `other`. The image point between them stays. */
export function pinch(
  view: PictureView,
  zoom: Pick<ZoomRules, 'minScale' | 'maxScale'>,
  { other, before, point }: { other: Point; before: Point; point: Point },
  windowCenter: Point,
): PictureView {
  const ratio = distance(other, point) / (distance(other, before) || 1)
  const around = { x: (other.x + before.x) / 2 - windowCenter.x, y: (other.y + before.y) / 2 - windowCenter.y }
  const next = zoomTo(view, view.scale * ratio, zoom, around)
  return { ...next, x: next.x + (point.x - before.x) / 2, y: next.y + (point.y - before.y) / 2 }
}
