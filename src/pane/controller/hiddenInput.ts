export type HiddenInput = ReturnType<typeof openHiddenInput>

/** Has the focus while no editor is mounted, and passes typed, composed and pasted text to `onTyped`. */
export function openHiddenInput(onTyped: (typed: string) => void) {
  const field = document.createElement('textarea')
  let isComposing = false
  let deletions = ''
  /** Starts with one "\b" for each character deleted before the caret. */
  const read = () => deletions + field.value
  const notify = () => isComposing || onTyped(read())
  field.className = 'pointer-events-none fixed top-0 left-0 size-px opacity-0'
  field.addEventListener('compositionstart', () => {
    isComposing = true
  })
  field.addEventListener('compositionend', () => {
    isComposing = false
    notify()
  })
  field.addEventListener('input', notify)
  field.addEventListener('keydown', ({ key }) => {
    if (key !== 'Backspace' || field.value) return
    deletions += '\b'
    notify()
  })
  document.body.append(field)
  field.focus({ preventScroll: true })
  return {
    hasFocus: () => document.activeElement === field,
    isComposing: () => isComposing,
    read,
    close: () => field.remove(),
  }
}
