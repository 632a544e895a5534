import { clamp } from '@/lib/clamp'

interface Size {
  width: number
  height: number
}

export type Side = 'top' | 'right' | 'bottom' | 'left'

const margin = 8
const gap = 4
const opposite = { top: 'bottom', right: 'left', bottom: 'top', left: 'right' } as const

/** Moves a menu into the window if it would cross an edge. */
export function placeMenu(requested: { x: number; y: number }, menu: Size, view: Size): { x: number; y: number } {
  return {
    x: clamp(requested.x, margin, view.width - menu.width - margin),
    y: clamp(requested.y, margin, view.height - menu.height - margin),
  }
}

/** Places a submenu beside its item, on the right unless only the left side has more space. */
export function placeFlyout(
  entry: { left: number; right: number; top: number },
  flyout: Size,
  view: Size,
): { x: number; y: number } {
  const spaceRight = view.width - margin - entry.right - gap
  const spaceLeft = entry.left - margin - gap
  const isRight = spaceRight >= flyout.width || spaceRight >= spaceLeft
  return {
    x: isRight ? entry.right + gap : entry.left - gap - flyout.width,
    y: clamp(entry.top, margin, view.height - margin - flyout.height),
  }
}

/** Places a tooltip at the given side of its element, or at the opposite side if there is no space. */
export function placeTooltip(
  anchor: { left: number; right: number; top: number; bottom: number },
  side: Side,
  size: Size,
  view: Size,
): { x: number; y: number } {
  const distance = 6
  const isRow = side === 'left' || side === 'right'
  const space = {
    top: anchor.top,
    left: anchor.left,
    bottom: view.height - anchor.bottom,
    right: view.width - anchor.right,
  }
  const needed = distance + margin + (isRow ? size.width : size.height)
  const finalSide = space[side] < needed && space[opposite[side]] >= needed ? opposite[side] : side
  const middle = {
    x: (anchor.left + anchor.right - size.width) / 2,
    y: (anchor.top + anchor.bottom - size.height) / 2,
  }
  const positions = {
    top: { ...middle, y: anchor.top - distance - size.height },
    bottom: { ...middle, y: anchor.bottom + distance },
    left: { ...middle, x: anchor.left - distance - size.width },
    right: { ...middle, x: anchor.right + distance },
  }
  return placeMenu(positions[finalSide], size, view)
}
