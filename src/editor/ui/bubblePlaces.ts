import { clamp } from '@/lib/clamp'
import { getVisibleHeight } from '@/platform/visibleHeight'
import { getLastTouchTime } from '../viewState/lastTouch'

/* Where the menus beside a selection stand. Everything is in viewport pixels. */

export interface Place {
  top: number
  left: number
}

type Box = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>

const maxTouchAge = 800

/** Above the selection; below it after a touch, where the finger's own menu leaves room. */
export function placeFloatingMenu(rect: Box, height = 40, width = 220): Place {
  const left = clamp(rect.left + rect.width / 2 - width / 2, 8, window.innerWidth - width - 10)
  if (Date.now() - getLastTouchTime() >= maxTouchAge) return { top: Math.max(8, rect.top - height - 4), left }
  const below = rect.bottom + 8
  const isTooLow = below + height > getVisibleHeight() - 16
  return { top: isTooLow ? Math.max(8, rect.top - height - 8) : below, left }
}

/** Over the picture; under it when there is no room above. */
export function placePictureBubble(rect: Box, view = { width: window.innerWidth, height: getVisibleHeight() }): Place {
  const above = rect.top - 48
  return {
    top: above >= 8 ? above : Math.min(Math.max(8, rect.bottom + 8), view.height - 48),
    left: clamp(rect.left + rect.width / 2 - 140, 8, view.width - 288),
  }
}
