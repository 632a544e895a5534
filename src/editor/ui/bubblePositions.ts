import { clamp } from '@/lib/clamp'
import { getVisibleHeight } from '@/platform/visibleHeight'
import { getLastTouchTime } from '../viewState/lastTouch'

/* Positions of the menus next to a selection, in viewport pixels. */

export interface Point {
  top: number
  left: number
}

type Box = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>

const wasJustTouched = () => Date.now() - getLastTouchTime() < 800

/** Above the selection; below it after a touch, because the system's own menu is above. */
export function placeFloatingMenu(rect: Box, height = 40, width = 220): Point {
  const left = clamp(rect.left + rect.width / 2 - width / 2, 8, window.innerWidth - width - 10)
  if (!wasJustTouched()) return { top: Math.max(8, rect.top - height - 4), left }
  const below = rect.bottom + 8
  const isTooLow = below + height > getVisibleHeight() - 16
  return { top: isTooLow ? Math.max(8, rect.top - height - 8) : below, left }
}

/** Width of the image toolbar in pixels, with the wider buttons of touch screens. */
export const pictureToolsWidth = 390

/** Above the image, or below it if there is no space above. */
export function placePictureBubble(rect: Box, view = { width: window.innerWidth, height: getVisibleHeight() }): Point {
  const above = rect.top - 48
  return {
    top: above >= 8 ? above : Math.min(Math.max(8, rect.bottom + 8), view.height - 48),
    left: clamp(rect.left + (rect.width - pictureToolsWidth) / 2, 8, view.width - pictureToolsWidth - 8),
  }
}

/** Above the table, else below it; after a touch, below first. Without space, at the edge farther from the cell. */
export function placeTableTools(
  cell: Box,
  table: Pick<Box, 'top' | 'bottom'>,
  view: Pick<Box, 'top' | 'bottom'>,
  width: number,
): Point {
  const height = 40
  const { left } = placeFloatingMenu(cell, height, width)
  const above = table.top - height - 8
  const below = table.bottom + 8
  const candidates = [above >= view.top && above, below + height <= view.bottom && below]
  if (wasJustTouched()) candidates.reverse()
  const available = candidates.find((place) => place !== false)
  if (available !== undefined) return { top: available, left }
  const isCellInUpperHalf = cell.top + cell.bottom < view.top + view.bottom
  return { top: isCellInUpperHalf ? view.bottom - height - 8 : view.top + 8, left }
}
