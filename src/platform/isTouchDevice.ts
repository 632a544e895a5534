/** A phone or a tablet: the page runs in a native shell, or fingers are the way to point. */
export function isTouchDevice(): boolean {
  if (['android', 'ios', 'harmony'].includes(document.documentElement.dataset.native ?? '')) return true
  if (window.matchMedia?.('(pointer: coarse)').matches) return true
  return /Android|iPhone|iPad|iPod|Mobile|HarmonyOS/i.test(navigator.userAgent)
}
