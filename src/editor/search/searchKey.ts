import { isDesktopApp } from '@/platform/desktopBridge'
import { isSearchCommandTarget, mountedEditors } from '../focusedEditor'

/** The element with title, toolbars and text of a note. */
const noteFrame = '[data-note-editor]'
const ownKeys = 'input, textarea, select, [contenteditable="true"], [role="dialog"], [role="menu"]'

/** Ctrl+F or Cmd+F opens the note's search, unless the focus is in a dialog or in a field outside the note. */
export function followSearchKey(editor: object, text: HTMLElement, open: () => void): () => void {
  function answer(event: KeyboardEvent): void {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey || event.key.toLowerCase() !== 'f') return
    if (event.defaultPrevented || !isMeant(editor, text)) return
    event.preventDefault()
    open()
  }
  window.addEventListener('keydown', answer)
  return () => window.removeEventListener('keydown', answer)
}

/** With two open notes, the one that contains the focus is searched, otherwise the one focused last. */
function isMeant(editor: object, text: HTMLElement): boolean {
  const { activeElement } = document
  const frame = activeElement?.closest(noteFrame)
  if (!frame && activeElement?.closest(ownKeys)) return false
  const around = frame ?? activeElement?.closest(`:has(${noteFrame})`)
  if (!around?.contains(text)) return false
  const isOnlyOne = mountedEditors().filter(({ root }) => around.contains(root)).length === 1
  // In a preview, the browser's own search is used. The desktop app has none.
  return (isOnlyOne || isSearchCommandTarget(editor)) && (text.checkVisibility() || isDesktopApp())
}
