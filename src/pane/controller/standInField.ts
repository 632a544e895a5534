export type StandInField = ReturnType<typeof openStandIn>

/** Has the keyboard while there is no editor: whatever is typed, composed or pasted meanwhile waits in it. */
export function openStandIn() {
  const field = document.createElement('textarea')
  let isComposing = false
  let taken = ''
  field.className = 'pointer-events-none fixed top-0 left-0 size-px opacity-0'
  field.addEventListener('compositionstart', () => {
    isComposing = true
  })
  field.addEventListener('compositionend', () => {
    isComposing = false
  })
  field.addEventListener('keydown', ({ key }) => {
    if (key === 'Backspace' && !field.value) taken += '\b'
  })
  document.body.append(field)
  field.focus({ preventScroll: true })
  return {
    /** Nobody has put the keyboard elsewhere. */
    hasFocus: () => document.activeElement === field,
    isComposing: () => isComposing,
    /** What was typed. It begins with a "\b" for each letter taken away from what stood before. */
    read: () => taken + field.value,
    close: () => field.remove(),
  }
}
