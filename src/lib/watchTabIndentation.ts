import { isComposing } from './isComposing'

const writingKeys = new Set(['Enter', 'Backspace', 'Delete'])

/**
 * Decides whether Tab indents or moves the focus, so that keyboard users don't get trapped in an editor. Tab indents
 * after typing or clicking in the text, until Escape. Tab after Escape jumps behind the editor, past its checkboxes and
 * buttons. `notify` receives each change.
 */
export function watchTabIndentation(text: HTMLElement, notify: (isIndenting: boolean) => void): () => void {
  const ownerDocument = text.ownerDocument
  let isIndenting = false
  /** The last input on the page was Tab: the focus came by keyboard. */
  let isTabNavigation = false
  let hasEscaped = false

  function setIndenting(next: boolean): void {
    if (next !== isIndenting) notify(next)
    isIndenting = next
  }

  const startIndenting = () => setIndenting(true)

  function trackLastInput(event: Event): void {
    isTabNavigation = event instanceof KeyboardEvent && event.key === 'Tab'
  }

  function handleKeyDown(event: KeyboardEvent): void {
    const isWriting = writingKeys.has(event.key) || (event.key.length === 1 && !event.ctrlKey && !event.metaKey)
    if (isComposing(event) || isWriting) startIndenting()
    else if (event.key === 'Escape') setIndenting(false)
    if (hasEscaped && event.key === 'Tab' && !event.shiftKey) focusBehind(text)
    hasEscaped = event.key === 'Escape'
  }

  function handleFocusIn({ relatedTarget }: FocusEvent): void {
    if (isTabNavigation && !(relatedTarget instanceof Node && text.contains(relatedTarget))) setIndenting(false)
  }

  // In the capture phase, since the editor may stop propagation.
  const abortController = new AbortController()
  const captureOptions = { capture: true, signal: abortController.signal }
  ownerDocument.addEventListener('keydown', trackLastInput, captureOptions)
  ownerDocument.addEventListener('pointerdown', trackLastInput, captureOptions)
  text.addEventListener('keydown', handleKeyDown, captureOptions)
  text.addEventListener('pointerdown', startIndenting, captureOptions)
  text.addEventListener('beforeinput', startIndenting, captureOptions)
  text.addEventListener('paste', startIndenting, captureOptions)
  text.addEventListener('focusin', handleFocusIn, captureOptions)
  return () => abortController.abort()
}

/** Puts the focus on a temporary element behind the text. The browser's own Tab then moves on from there. */
function focusBehind(text: HTMLElement): void {
  const focusTarget = text.ownerDocument.createElement('span')
  focusTarget.tabIndex = -1
  focusTarget.style.position = 'absolute'
  text.after(focusTarget)
  focusTarget.focus({ preventScroll: true })
  setTimeout(() => focusTarget.remove())
}
