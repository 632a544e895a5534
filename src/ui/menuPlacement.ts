interface Size {
  width: number
  height: number
}

const margin = 8
const gap = 4

/** Moves a menu back into the window when it would run past the right or the bottom edge. */
export function placeMenu(requested: { x: number; y: number }, menu: Size, view: Size): { x: number; y: number } {
  return {
    x: Math.max(margin, Math.min(requested.x, view.width - menu.width - margin)),
    y: Math.max(margin, Math.min(requested.y, view.height - menu.height - margin)),
  }
}

/** The side on which a flyout opens, and its top edge relative to the entry it belongs to. */
export function placeFlyout(
  entry: { left: number; right: number; top: number },
  flyout: Size,
  view: Size,
): { side: 'left' | 'right'; top: number } {
  const roomRight = view.width - margin - entry.right - gap
  const roomLeft = entry.left - margin - gap
  const lowestTop = Math.max(margin, view.height - margin - flyout.height)
  return {
    side: roomRight >= flyout.width || roomRight >= roomLeft ? 'right' : 'left',
    top: Math.min(Math.max(entry.top, margin), lowestTop) - entry.top,
  }
}
