/** Editors take in what an input method has written a moment after it has ended. */
const settlingDelay = 60

/** Text that changes under an input method loses what it holds: then this waits until the word is there. */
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
