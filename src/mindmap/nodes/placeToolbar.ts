import { clamp } from '@/lib/clamp'
import type { Box, Size } from '../layout/bounds'

const edge = 8
const gap = 4
const rowStep = 8

/**
 * Finds a place for the toolbar of a node, in pixels of the canvas: completely inside, not over any node, and as near as
 * possible to its place below the node. Returns `null` if there is none.
 */
export function placeToolbar(
  node: Box,
  nodes: readonly Box[],
  bar: Size,
  canvas: Size,
): { x: number; y: number } | null {
  const within = (value: number, room: number) => Math.round(clamp(value, edge, room - edge))
  const wanted = {
    x: within(node.x + (node.width - bar.width) / 2, canvas.width - bar.width),
    y: within(node.y + node.height + gap, canvas.height - bar.height),
  }
  const visible = nodes.filter(
    ({ x, y, width, height }) => x + width > 0 && y + height > 0 && x < canvas.width && y < canvas.height,
  )
  // Directly beside the node, it is clear which node it belongs to.
  const middle = within(node.y + (node.height - bar.height) / 2, canvas.height - bar.height)
  const beside = [
    wanted,
    { x: Math.round(node.x + node.width + gap), y: middle },
    { x: Math.round(node.x - gap - bar.width), y: middle },
  ]
  const isInside = ({ x }: { x: number }) => x >= edge && x + bar.width <= canvas.width - edge

  function isFree({ x, y }: { x: number; y: number }): boolean {
    return !visible.some(
      (box) => box.x < x + bar.width && box.x + box.width > x && box.y < y + bar.height && box.y + box.height > y,
    )
  }

  const nearest = beside.find((place) => isInside(place) && isFree(place))
  if (nearest) return nearest

  let best = { ...wanted, distance: Number.POSITIVE_INFINITY }

  function tryRow(y: number): void {
    const away = 1.5 * Math.abs(y - wanted.y)
    if (away >= best.distance || y < edge || y + bar.height > canvas.height - edge) return
    const taken = visible
      .filter((box) => box.y < y + bar.height + gap && box.y + box.height > y - gap)
      .map((box) => [box.x - gap - bar.width, box.x + box.width + gap] as const)
    for (const x of [wanted.x, ...taken.flat()]) {
      const distance = away + Math.abs(x - wanted.x)
      if (!isInside({ x }) || distance >= best.distance || taken.some(([from, to]) => x > from && x < to)) continue
      best = { x: Math.round(x), y, distance }
    }
  }

  tryRow(wanted.y)
  // Above the node, then at increasing distances.
  tryRow(Math.round(node.y - gap - bar.height))
  for (let away = rowStep; away < canvas.height && 1.5 * away < best.distance; away += rowStep) {
    tryRow(wanted.y + away)
    tryRow(wanted.y - away)
  }
  return best.distance === Number.POSITIVE_INFINITY ? null : { x: best.x, y: best.y }
}
