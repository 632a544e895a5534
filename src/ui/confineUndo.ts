/**
 * Browsers have one history for the whole page: once a field has nothing left to undo, Ctrl+Z there would go on in the note
 * behind it, or in its title. Undoing is for the place that one writes in.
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
