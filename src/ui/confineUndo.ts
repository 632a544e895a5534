/**
 * Prevents undo and redo outside of the focused field. Browsers have one undo history per page: without this, Ctrl+Z in
 * a field with nothing to undo would change the note behind it.
 */
export function confineUndoToFocusedField(): void {
  document.addEventListener(
    'beforeinput',
    (event) => {
      if (!event.inputType.startsWith('history') || event.target === document.activeElement) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
