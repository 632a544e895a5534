/* When a script focuses a rich text, browsers move the caret to its start. The editor restores its own position. */

const caretRestorers = new WeakMap<Element, () => void>()

/** Call for the element of an editor's text. */
export function registerCaretRestorer(element: Element, restoreCaret: () => void): void {
  caretRestorers.set(element, restoreCaret)
}

/** Focuses an element that had the focus before, without scrolling, and with the caret where it was. */
export function focusAgain(element: HTMLElement): void {
  element.focus({ preventScroll: true })
  caretRestorers.get(element)?.()
}
