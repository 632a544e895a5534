/*
 * Searches in two stages. First it tries three fixed places: below the node, then right and left
 * of it. If all are taken, it scans rows at growing distance from the preferred one and keeps the
 * cheapest free place in `best`, which also ends the scan early.
 */
import { clamp } from '@/lib/clamp'
import type { Box, Size } from '../layout/bounds'

const canvasMargin = 8
const gap = 4
const rowStep = 8

/**
 * Finds the toolbar's position on the canvas: completely inside, not over any node, and as close as possible to the
 * preferred one below its node. Returns `null` if there is none.
 */
export function placeToolbar(
  node: Box,
  nodes: readonly Box[],
  bar: Size,
  canvas: Size,
): { x: number; y: number } | null {
  const clampToCanvas = (value: number, length: number) => Math.round(clamp(value, canvasMargin, length - canvasMargin))
  const preferred = {
    x: clampToCanvas(node.x + (node.width - bar.width) / 2, canvas.width - bar.width),
    y: clampToCanvas(node.y + node.height + gap, canvas.height - bar.height),
  }
  const visible = nodes.filter(
    ({ x, y, width, height }) => x + width > 0 && y + height > 0 && x < canvas.width && y < canvas.height,
  )
  // Directly beside the node, it is clear which node it belongs to.
  const middleY = clampToCanvas(node.y + (node.height - bar.height) / 2, canvas.height - bar.height)
  const candidates = [
    preferred,
    { x: Math.round(node.x + node.width + gap), y: middleY },
    { x: Math.round(node.x - gap - bar.width), y: middleY },
  ]
  // Checks only x: the candidates' y is already clamped, and `tryRow` checks its own.
  const isInside = ({ x }: { x: number }) => x >= canvasMargin && x + bar.width <= canvas.width - canvasMargin

  function isFree({ x, y }: { x: number; y: number }): boolean {
    return !visible.some(
      (box) => box.x < x + bar.width && box.x + box.width > x && box.y < y + bar.height && box.y + box.height > y,
    )
  }

  const nearest = candidates.find((place) => isInside(place) && isFree(place))
  if (nearest) return nearest

  let best = { ...preferred, distance: Number.POSITIVE_INFINITY }

  function tryRow(y: number): void {
    // Vertical distance weighs more: a row 8 away costs 12, so moving 10 sideways wins.
    const rowDistance = 1.5 * Math.abs(y - preferred.y)
    if (rowDistance >= best.distance || y < canvasMargin || y + bar.height > canvas.height - canvasMargin) return
    // Turns each box near this row into a range of forbidden left edges. A box at 400 with width
    // 120 blocks a bar of 320 between 76 and 524. The ends themselves are allowed, so the nearest
    // free x is either the preferred one or one of these ends.
    const blocked = visible
      .filter((box) => box.y < y + bar.height + gap && box.y + box.height > y - gap)
      .map((box) => [box.x - gap - bar.width, box.x + box.width + gap] as const)
    for (const x of [preferred.x, ...blocked.flat()]) {
      const distance = rowDistance + Math.abs(x - preferred.x)
      if (!isInside({ x }) || distance >= best.distance || blocked.some(([from, to]) => x > from && x < to)) continue
      best = { x: Math.round(x), y, distance }
    }
  }

  tryRow(preferred.y)
  // Above the node, then at increasing distances.
  tryRow(Math.round(node.y - gap - bar.height))
  // Stops once a row's vertical cost alone reaches the best distance.
  for (let offset = rowStep; offset < canvas.height && 1.5 * offset < best.distance; offset += rowStep) {
    tryRow(preferred.y + offset)
    tryRow(preferred.y - offset)
  }
  return best.distance === Number.POSITIVE_INFINITY ? null : { x: best.x, y: best.y }
}
