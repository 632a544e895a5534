import { isComposing } from './isComposing'

const writingKeys = new Set(['Enter', 'Backspace', 'Delete'])

/**
 * Who walks through a page by Tab also has to get out of a text in which Tab indents. It does so only for those who are at
 * work there: once something was typed or clicked in the text, and until Escape. `tell` hears of each change. Tab after
 * Escape leaves the text with all its ticks and buttons; who came by Tab walks through them.
 */
export function watchTabIndentation(text: HTMLElement, tell: (isIndenting: boolean) => void): () => void {
  const page = text.ownerDocument
  let isIndenting = false
  /** The last thing that happened on the page was this key. */
  let isWalking = false
  let hasEscaped = false

  function set(next: boolean): void {
    if (next !== isIndenting) tell(next)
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

  // The text may keep its events from everybody who comes later.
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

/** The browser goes on from there, once the key is through. */
function standBehind(text: HTMLElement): void {
  const place = text.ownerDocument.createElement('span')
  place.tabIndex = -1
  place.style.position = 'absolute'
  text.after(place)
  place.focus({ preventScroll: true })
  setTimeout(() => place.remove())
}
