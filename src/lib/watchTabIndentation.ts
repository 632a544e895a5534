import { isComposing } from './isComposing'

const writingKeys = new Set(['Enter', 'Backspace', 'Delete'])

/**
 * Decides whether Tab indents or moves the focus, so that keyboard users don't get trapped in an editor. Tab indents
 * after typing or clicking in the text, until Escape. Tab after Escape jumps behind the editor, past its checkboxes and
 * buttons. `notify` receives each change.
 */
export function watchTabIndentation(editor: HTMLElement, notify: (isIndenting: boolean) => void): () => void {
  const ownerDocument = editor.ownerDocument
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
    if (hasEscaped && event.key === 'Tab' && !event.shiftKey) focusBehind(editor)
    hasEscaped = event.key === 'Escape'
  }

  function handleFocusIn({ relatedTarget }: FocusEvent): void {
    if (isTabNavigation && !(relatedTarget instanceof Node && editor.contains(relatedTarget))) setIndenting(false)
  }

  // In the capture phase, since the editor may stop propagation.
  const abortController = new AbortController()
  const captureOptions = { capture: true, signal: abortController.signal }
  ownerDocument.addEventListener('keydown', trackLastInput, captureOptions)
  ownerDocument.addEventListener('pointerdown', trackLastInput, captureOptions)
  editor.addEventListener('keydown', handleKeyDown, captureOptions)
  editor.addEventListener('pointerdown', startIndenting, captureOptions)
  editor.addEventListener('beforeinput', startIndenting, captureOptions)
  editor.addEventListener('paste', startIndenting, captureOptions)
  editor.addEventListener('focusin', handleFocusIn, captureOptions)
  return () => abortController.abort()
}

/** Puts the focus on a temporary element behind the text. The browser's own Tab then moves on from there. */
function focusBehind(editor: HTMLElement): void {
  const focusTarget = editor.ownerDocument.createElement('span')
  focusTarget.tabIndex = -1
  focusTarget.style.position = 'absolute'
  editor.after(focusTarget)
  focusTarget.focus({ preventScroll: true })
  setTimeout(() => focusTarget.remove())
}
