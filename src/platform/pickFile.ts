/** Opens the file dialog, or a phone's camera. null: cancelled. */
export async function pickFile(accept = '', capture?: 'environment'): Promise<File | null> {
  return (await openFileDialog(accept, false, capture))[0] ?? null
}

/** [] if cancelled. */
export const pickFiles = (accept = '') => openFileDialog(accept, true)

function openFileDialog(accept: string, multiple: boolean, capture?: 'environment'): Promise<File[]> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple })
    // Only if needed: even an empty attribute opens the camera instead of the gallery.
    if (capture) input.setAttribute('capture', capture)
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  })
}
