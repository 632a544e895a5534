import { clamp } from '@/lib/clamp'

/* What fingers, mouse and wheel make of a picture that fills the window. Points and lengths are CSS pixels. */

export interface Point {
  x: number
  y: number
}

/** How a picture is shown: its scale, and how far its middle lies from the window's. */
export interface PictureView extends Point {
  scale: number
}

export interface ZoomRules {
  smallest: number
  largest: number
  /** What one notch of the wheel makes of the scale. */
  wheel(scale: number, direction: 1 | -1): number
  /** The wheel zooms only with Ctrl held, and moves the picture otherwise. */
  wheelNeedsCtrl?: boolean
}

export const wholePicture: PictureView = { scale: 1, x: 0, y: 0 }

/** For the pictures of a note in the editor. */
export const noteZoom: ZoomRules = {
  smallest: 0.1,
  largest: 5,
  wheel: (scale, direction) => scale + direction * 0.1,
}

/** What lies at `around`, measured from the window's middle, stays where it is. */
export function zoomTo(
  view: PictureView,
  wanted: number,
  rules: Pick<ZoomRules, 'smallest' | 'largest'>,
  around: Point = { x: 0, y: 0 },
): PictureView {
  const scale = clamp(wanted, rules.smallest, rules.largest)
  const ratio = scale / view.scale
  return { scale, x: around.x - (around.x - view.x) * ratio, y: around.y - (around.y - view.y) * ratio }
}

/** -1 without pictures; the first and the last are the ends. */
export function stepGalleryIndex(index: number, step: number, count: number): number {
  return count <= 0 ? -1 : clamp(index + step, 0, count - 1)
}

/** A swipe to the left asks for the next picture (1), one to the right for the one before (-1). */
export function detectHorizontalSwipe(start: Point, end: Point, minDistance = 48): 1 | 0 | -1 {
  const dx = end.x - start.x
  if (Math.abs(dx) < minDistance || Math.abs(dx) <= Math.abs(end.y - start.y) * 1.15) return 0
  return dx < 0 ? 1 : -1
}

export const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

/** One of two fingers went from `before` to `at`: what lay between them stays there. `middle` is the picture's place. */
export function pinch(
  view: PictureView,
  zoom: Pick<ZoomRules, 'smallest' | 'largest'>,
  { other, before, at }: { other: Point; before: Point; at: Point },
  middle: Point,
): PictureView {
  const ratio = distance(other, at) / (distance(other, before) || 1)
  const around = { x: (other.x + before.x) / 2 - middle.x, y: (other.y + before.y) / 2 - middle.y }
  const next = zoomTo(view, view.scale * ratio, zoom, around)
  return { ...next, x: next.x + (at.x - before.x) / 2, y: next.y + (at.y - before.y) / 2 }
}
