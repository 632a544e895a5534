/**
 * Browsers change the number in a focused field when the user scrolls over it. A read-only field keeps its number, and
 * the page scrolls. Call once at start.
 */
export function ignoreWheelOnNumbers(): void {
  const keepNumber = ({ target }: WheelEvent) => {
    const isNumber = target instanceof HTMLInputElement && target.type === 'number'
    if (!isNumber || target.readOnly || target !== document.activeElement) return
    target.readOnly = true
    requestAnimationFrame(() => {
      target.readOnly = false
    })
  }
  window.addEventListener('wheel', keepNumber, { capture: true, passive: true })
}
