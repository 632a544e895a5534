export type HiddenInput = ReturnType<typeof openHiddenInput>

/**
 * Has the keyboard while there is no editor: whatever is typed, composed or pasted meanwhile waits in it, and is told to
 * `onTyped`.
 */
export function openHiddenInput(onTyped: (typed: string) => void) {
  const field = document.createElement('textarea')
  let isComposing = false
  let taken = ''
  /** Starts with one "\b" for each character deleted before the caret. */
  const read = () => taken + field.value
  const tell = () => isComposing || onTyped(read())
  field.className = 'pointer-events-none fixed top-0 left-0 size-px opacity-0'
  field.addEventListener('compositionstart', () => {
    isComposing = true
  })
  field.addEventListener('compositionend', () => {
    isComposing = false
    tell()
  })
  field.addEventListener('input', tell)
  field.addEventListener('keydown', ({ key }) => {
    if (key !== 'Backspace' || field.value) return
    taken += '\b'
    tell()
  })
  document.body.append(field)
  field.focus({ preventScroll: true })
  return {
    /** The hidden field still has the focus. */
    hasFocus: () => document.activeElement === field,
    isComposing: () => isComposing,
    read,
    close: () => field.remove(),
  }
}
