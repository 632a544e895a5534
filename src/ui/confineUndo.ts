/** Browsers have one undo history per page: Ctrl+Z in a field with nothing to undo would change the note behind it. */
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
