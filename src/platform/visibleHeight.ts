/** The height of the page in px. In the phone app it ends above the keyboard, and so does `bottom: 0` of fixed elements. */
export function getPageHeight(): number {
  const style = getComputedStyle(document.documentElement)
  return window.innerHeight - (Number.parseFloat(style.getPropertyValue('--keyboard-cover')) || 0)
}

/** The visible height of the window in px. Some browsers lay the keyboard over the page and only shrink `visualViewport`. */
export function getVisibleHeight(): number {
  const { visualViewport } = window
  const page = getPageHeight()
  return visualViewport?.scale === 1 ? Math.min(page, visualViewport.offsetTop + visualViewport.height) : page
}
