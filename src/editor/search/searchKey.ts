import { getShortcutKey } from '@/lib/shortcutKey'
import { isDesktopApp } from '@/platform/desktopBridge'
import { getMountedEditors, isSearchCommandTarget } from '../focusedEditor'

/** The element with title, toolbars and text of a note. */
const noteFrame = '[data-note-editor]'
const keyHandlingElements = 'input, textarea, select, [contenteditable="true"], [role="dialog"], [role="menu"]'

/** Ctrl+F or Cmd+F opens the note's search, unless the focus is in a dialog or in a field outside the note. */
export function onSearchKey(editor: object, text: HTMLElement, open: () => void): () => void {
  function onKeyDown(event: KeyboardEvent): void {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey || getShortcutKey(event) !== 'f') return
    if (event.defaultPrevented || !isSearchTarget(editor, text)) return
    event.preventDefault()
    open()
  }
  window.addEventListener('keydown', onKeyDown)
  return () => window.removeEventListener('keydown', onKeyDown)
}

/** With two open notes, the one that contains the focus is searched, otherwise the one focused last. */
function isSearchTarget(editor: object, text: HTMLElement): boolean {
  const { activeElement } = document
  const frame = activeElement?.closest(noteFrame)
  if (!frame && activeElement?.closest(keyHandlingElements)) return false
  const container = frame ?? activeElement?.closest(`:has(${noteFrame})`)
  if (!container?.contains(text)) return false
  const isOnlyOne = getMountedEditors().filter(({ root }) => container.contains(root)).length === 1
  // In a preview, the browser's own search is used. The desktop app has none.
  return (isOnlyOne || isSearchCommandTarget(editor)) && (text.checkVisibility() || isDesktopApp())
}
