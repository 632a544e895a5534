/** Milliseconds after `compositionend` until editors have read the composed text. */
const settlingDelay = 60

/** Runs `run` now, or after the current IME composition: a change of the text would lose the composed characters. */
export function afterComposition(
  view: { readonly composing: boolean; readonly dom: HTMLElement },
  run: () => void,
): void {
  if (!view.composing) {
    run()
    return
  }
  const later = () => setTimeout(() => afterComposition(view, run), settlingDelay)
  view.dom.addEventListener('compositionend', later, { once: true })
}
