/** The height of the page in px. In the phone app, the page and its fixed elements end above the keyboard. */
export function getPageHeight(): number {
  const style = getComputedStyle(document.documentElement)
  return window.innerHeight - (Number.parseFloat(style.getPropertyValue('--keyboard-cover')) || 0)
}

/** The visible height in px. Some browsers lay the keyboard over the page, and only shrink `visualViewport`. */
export function getVisibleHeight(): number {
  const { visualViewport } = window
  const page = getPageHeight()
  return visualViewport?.scale === 1 ? Math.min(page, visualViewport.offsetTop + visualViewport.height) : page
}
