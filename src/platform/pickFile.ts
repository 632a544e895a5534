/** Opens the file dialog, or a phone's camera. null: cancelled. */
export async function pickFile(accept = '', capture?: 'environment'): Promise<File | null> {
  return (await openFileDialog(accept, false, capture))[0] ?? null
}

/** [] if cancelled. */
export const pickFiles = (accept = '') => openFileDialog(accept, true)

/** Older browsers report no cancelled dialog: its field stays on the page until the next dialog. */
let openField: HTMLInputElement | null = null

function openFileDialog(accept: string, multiple: boolean, capture?: 'environment'): Promise<File[]> {
  // Firefox would open another dialog for the second click of a double click.
  if (window.event instanceof UIEvent && window.event.detail > 1) return Promise.resolve([])
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple, hidden: true })
    // Only if needed: even an empty attribute opens the camera instead of the gallery.
    if (capture) input.setAttribute('capture', capture)
    const finish = () => {
      input.remove()
      resolve([...(input.files ?? [])])
    }
    input.onchange = finish
    input.oncancel = finish
    // Menus and dialogs would take it for a click outside of them.
    input.onclick = (event) => event.stopPropagation()
    openField?.remove()
    openField = input
    // Safari discards a field that isn't on the page while its dialog is open, and the chosen files with it.
    document.body.append(input)
    input.click()
  })
}
