interface PointerDownOutsideEvent {
  detail: { originalEvent: { pointerType: string } }
}

/** For `onPointerDownOutside`: a tap outside only closes the panel and doesn't activate anything there. */
export function swallowTapOutside({ detail }: PointerDownOutsideEvent): void {
  if (detail.originalEvent.pointerType === 'touch') swallowTap()
}

/** Suppresses the click of the current tap. For `touchstart` handlers. */
export function swallowTap(): void {
  const abortController = new AbortController()
  const { signal } = abortController
  function suppressClick(event: TouchEvent): void {
    if (event.cancelable) event.preventDefault()
    abortController.abort()
  }
  window.addEventListener('touchend', suppressClick, { signal, capture: true, passive: false })
  // The touch has become a scroll.
  window.addEventListener('pointercancel', () => abortController.abort(), { signal })
}
