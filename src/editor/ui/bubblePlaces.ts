import { clamp } from '@/lib/clamp'
import { getVisibleHeight } from '@/platform/visibleHeight'
import { getLastTouchTime } from '../viewState/lastTouch'

/* Where the menus beside a selection stand. Everything is in viewport pixels. */

export interface Place {
  top: number
  left: number
}

type Box = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>

const wasJustTouched = () => Date.now() - getLastTouchTime() < 800

/** Above the selection; below it after a touch, where the finger's own menu leaves room. */
export function placeFloatingMenu(rect: Box, height = 40, width = 220): Place {
  const left = clamp(rect.left + rect.width / 2 - width / 2, 8, window.innerWidth - width - 10)
  if (!wasJustTouched()) return { top: Math.max(8, rect.top - height - 4), left }
  const below = rect.bottom + 8
  const isTooLow = below + height > getVisibleHeight() - 16
  return { top: isTooLow ? Math.max(8, rect.top - height - 8) : below, left }
}

/** Room for all tools of a picture, also with the wider buttons of touch screens. */
export const pictureToolsWidth = 390

/** Over the picture; under it when there is no room above. */
export function placePictureBubble(rect: Box, view = { width: window.innerWidth, height: getVisibleHeight() }): Place {
  const above = rect.top - 48
  return {
    top: above >= 8 ? above : Math.min(Math.max(8, rect.bottom + 8), view.height - 48),
    left: clamp(rect.left + (rect.width - pictureToolsWidth) / 2, 8, view.width - pictureToolsWidth - 8),
  }
}

/**
 * Over the table, else under it, so that no row is covered; after a touch the other way round. Where a table fills the
 * view, the tools stand at the edge that is farther from the cell.
 */
export function placeTableTools(
  cell: Box,
  table: Pick<Box, 'top' | 'bottom'>,
  view: Pick<Box, 'top' | 'bottom'>,
  width: number,
): Place {
  const height = 40
  const { left } = placeFloatingMenu(cell, height, width)
  const above = table.top - height - 8
  const below = table.bottom + 8
  const places = [above >= view.top && above, below + height <= view.bottom && below]
  if (wasJustTouched()) places.reverse()
  const free = places.find((place) => place !== false)
  if (free !== undefined) return { top: free, left }
  const isCellHigh = cell.top + cell.bottom < view.top + view.bottom
  return { top: isCellHigh ? view.bottom - height - 8 : view.top + 8, left }
}
