/** The page runs in a phone app, or its main pointer is a finger. */
export function isTouchDevice(): boolean {
  if (['android', 'ios', 'harmony'].includes(document.documentElement.dataset.native ?? '')) return true
  if (window.matchMedia?.('(pointer: coarse)').matches) return true
  return /Android|iPhone|iPad|iPod|Mobile|HarmonyOS/i.test(navigator.userAgent)
}
