import { expandPastes, openHiddenTextField } from '@/ui/hiddenTextField'

export type HiddenInput = ReturnType<typeof openHiddenInput>

/** Has the focus while no editor is mounted, and passes typed, composed and pasted text to `onTyped`. */
export function openHiddenInput(onTyped: (typed: string) => void) {
  const { element: field, isComposing, canLoseFocus } = openHiddenTextField()
  let deletions = ''
  /** Starts with one "\b" for each character deleted before the caret. For pastes, see `hiddenTextField.ts`. */
  const read = () => deletions + field.value
  const notify = () => isComposing() || onTyped(expandPastes(read()))
  field.addEventListener('compositionend', notify)
  field.addEventListener('input', notify)
  field.addEventListener('keydown', ({ key }) => {
    if (key !== 'Backspace' || field.value) return
    deletions += '\b'
    notify()
  })
  return {
    hasFocus: () => document.activeElement === field,
    canLoseFocus,
    read,
    close: () => field.remove(),
  }
}
