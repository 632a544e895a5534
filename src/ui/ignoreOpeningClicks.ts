import type { MouseEvent } from 'react'

/** Elements in which a series of clicks has begun. */
const clicked = new WeakSet<EventTarget>()

/**
 * For dialogs, panels and whatever else a click opens below the pointer: ignores the rest of a double click that began
 * before they were there, and leaves the focus where it is. Spread it over the outermost element.
 */
export const ignoreOpeningClicks = { onMouseDownCapture: ignoreOpeningClick, onClickCapture: ignoreOpeningClick }

/** `detail` counts the clicks of a series. It is 0 for clicks by keyboard. */
function ignoreOpeningClick(event: MouseEvent): void {
  if (event.detail === 1) clicked.add(event.currentTarget)
  if (event.detail < 2 || clicked.has(event.currentTarget)) return
  event.preventDefault()
  event.stopPropagation()
}
