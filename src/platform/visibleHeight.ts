/** How high the page is: in the phone app it ends where the keyboard begins. A fixed element's `bottom` counts from there. */
export function getPageHeight(): number {
  const style = getComputedStyle(document.documentElement)
  return window.innerHeight - (Number.parseFloat(style.getPropertyValue('--keyboard-cover')) || 0)
}

/** How far down the window can be seen. Some browsers lay their keyboard over the page, and tell of it by what remains. */
export function getVisibleHeight(): number {
  const { visualViewport } = window
  const page = getPageHeight()
  return visualViewport?.scale === 1 ? Math.min(page, visualViewport.offsetTop + visualViewport.height) : page
}
