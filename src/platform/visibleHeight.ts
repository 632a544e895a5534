/** How far down the window can be seen: a phone's keyboard covers the rest. */
export function getVisibleHeight(): number {
  const style = getComputedStyle(document.documentElement)
  const keyboard = Number.parseFloat(style.getPropertyValue('--keyboard-cover')) || 0
  const { visualViewport, innerHeight } = window
  // Browsers tell of their keyboard by what remains.
  const seen = visualViewport?.scale === 1 ? visualViewport.offsetTop + visualViewport.height : innerHeight
  return Math.min(innerHeight - keyboard, seen)
}
