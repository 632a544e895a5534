export type HiddenInput = ReturnType<typeof openHiddenInput>

/**
 * Has the keyboard while there is no editor: whatever is typed, composed or pasted meanwhile waits in it, and is told to
 * `onTyped`.
 */
export function openHiddenInput(onTyped: (typed: string) => void) {
  const field = document.createElement('textarea')
  let isComposing = false
  let taken = ''
  /** It begins with a "\b" for each letter taken away from what stood before. */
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
    /** Nobody has put the keyboard elsewhere. */
    hasFocus: () => document.activeElement === field,
    isComposing: () => isComposing,
    read,
    close: () => field.remove(),
  }
}
