import { isComposing } from './isComposing'

const writingKeys = new Set(['Enter', 'Backspace', 'Delete'])

/**
 * Decides whether Tab indents or moves the focus, so that keyboard users don't get trapped in an editor. Tab indents
 * after typing or clicking in the text, until Escape. Tab after Escape jumps behind the editor, past its checkboxes and
 * buttons. `notify` receives each change.
 */
export function watchTabIndentation(text: HTMLElement, notify: (isIndenting: boolean) => void): () => void {
  const page = text.ownerDocument
  let isIndenting = false
  /** The last input on the page was Tab: the focus came by keyboard. */
  let isWalking = false
  let hasEscaped = false

  function set(next: boolean): void {
    if (next !== isIndenting) notify(next)
    isIndenting = next
  }

  const work = () => set(true)

  function watch(event: Event): void {
    isWalking = event instanceof KeyboardEvent && event.key === 'Tab'
  }

  function press(event: KeyboardEvent): void {
    const isWriting = writingKeys.has(event.key) || (event.key.length === 1 && !event.ctrlKey && !event.metaKey)
    if (isComposing(event) || isWriting) work()
    else if (event.key === 'Escape') set(false)
    if (hasEscaped && event.key === 'Tab' && !event.shiftKey) standBehind(text)
    hasEscaped = event.key === 'Escape'
  }

  function enter({ relatedTarget }: FocusEvent): void {
    if (isWalking && !(relatedTarget instanceof Node && text.contains(relatedTarget))) set(false)
  }

  // In the capture phase, since the editor may stop propagation.
  const listening = new AbortController()
  const first = { capture: true, signal: listening.signal }
  page.addEventListener('keydown', watch, first)
  page.addEventListener('pointerdown', watch, first)
  text.addEventListener('keydown', press, first)
  text.addEventListener('pointerdown', work, first)
  text.addEventListener('beforeinput', work, first)
  text.addEventListener('paste', work, first)
  text.addEventListener('focusin', enter, first)
  return () => listening.abort()
}

/** Puts the focus on a temporary element behind the text. The browser's own Tab then moves on from there. */
function standBehind(text: HTMLElement): void {
  const place = text.ownerDocument.createElement('span')
  place.tabIndex = -1
  place.style.position = 'absolute'
  text.after(place)
  place.focus({ preventScroll: true })
  setTimeout(() => place.remove())
}
