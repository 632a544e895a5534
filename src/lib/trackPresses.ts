/**
 * Call before work whose result opens by itself. Returns a function that tells whether the user has pressed a key or
 * button since, and may be writing elsewhere. Presses during a dialog don't count, since the work may ask something.
 */
export function trackPresses(): () => boolean {
  const pressed = new AbortController()
  const record = () => {
    if (!document.querySelector('[aria-modal="true"]')) pressed.abort()
  }
  for (const type of ['keydown', 'pointerdown']) {
    window.addEventListener(type, record, { capture: true, signal: pressed.signal })
  }
  return () => pressed.signal.aborted
}
