interface PressOutside {
  detail: { originalEvent: { pointerType: string } }
}

/** For `onPointerDownOutside`: a tap outside only closes the panel and doesn't activate anything there. */
export function swallowTapOutside({ detail }: PressOutside): void {
  if (detail.originalEvent.pointerType === 'touch') swallowTap()
}

/** Suppresses the click of the current tap. For `touchstart` handlers. */
export function swallowTap(): void {
  const done = new AbortController()
  const { signal } = done
  function end(event: TouchEvent): void {
    if (event.cancelable) event.preventDefault()
    done.abort()
  }
  window.addEventListener('touchend', end, { signal, capture: true, passive: false })
  // The touch has become a scroll.
  window.addEventListener('pointercancel', () => done.abort(), { signal })
}
