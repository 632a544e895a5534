/*
 * Measures the rectangle around a set of boxes and derives the viewport that shows it in the
 * middle of a canvas. The width and height of the bounds are at least 1 for any box, because the
 * zoom is calculated by dividing by them.
 */
import { clamp } from '@/lib/clamp'
import type { MindMapViewport } from '../document'

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

export interface Bounds {
  minX: number
  minY: number
  maxX: number
  maxY: number
  width: number
  height: number
}

export interface Size {
  width: number
  height: number
}

export interface FitOptions {
  padding?: number
  minZoom?: number
  maxZoom?: number
}

export function getLayoutBounds(boxes: readonly Box[], padding = 0): Bounds {
  if (boxes.length === 0) {
    return { minX: -padding, minY: -padding, maxX: padding, maxY: padding, width: 2 * padding, height: 2 * padding }
  }
  let [minX, minY, maxX, maxY] = [
    Number.POSITIVE_INFINITY,
    Number.POSITIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
  ]
  for (const { x, y, width, height } of boxes) {
    minX = Math.min(minX, x)
    minY = Math.min(minY, y)
    maxX = Math.max(maxX, x + width)
    maxY = Math.max(maxY, y + height)
  }
  minX -= padding
  minY -= padding
  maxX += padding
  maxY += padding
  return { minX, minY, maxX, maxY, width: Math.max(1, maxX - minX), height: Math.max(1, maxY - minY) }
}

/** Centers the bounds. Large maps may exceed the canvas to stay readable. */
export function fitViewportToBounds(
  { minX, minY, width, height }: Bounds,
  canvas: Size,
  { padding = 120, minZoom = 0.6, maxZoom = 1 }: FitOptions = {},
): MindMapViewport {
  const withoutPadding = (length: number) => Math.max(1, length - 2 * padding)
  // The tighter direction decides. For bounds of 1520 x 560 on a canvas of 1000 x 800 with the
  // default padding, the zooms are 760 / 1520 = 0.5 and 560 / 560 = 1. The result 0.5 is then
  // raised to 0.6.
  const fittingZoom = Math.min(withoutPadding(canvas.width) / width, withoutPadding(canvas.height) / height)
  const zoom = clamp(fittingZoom, minZoom, maxZoom)
  return {
    x: (canvas.width - width * zoom) / 2 - minX * zoom,
    y: (canvas.height - height * zoom) / 2 - minY * zoom,
    zoom,
    userSet: false,
  }
}
