interface PressOutside {
  detail: { originalEvent: { pointerType: string } }
}

/** For `onPointerDownOutside`: a tap beside a panel only closes it, and opens nothing that lies there. */
export function swallowTapOutside({ detail }: PressOutside): void {
  if (detail.originalEvent.pointerType === 'touch') swallowTap()
}

/** The same for whoever hears of the finger itself. */
export function swallowTap(): void {
  const done = new AbortController()
  const { signal } = done
  function end(event: TouchEvent): void {
    if (event.cancelable) event.preventDefault()
    done.abort()
  }
  window.addEventListener('touchend', end, { signal, capture: true, passive: false })
  // The finger scrolls instead.
  window.addEventListener('pointercancel', () => done.abort(), { signal })
}
