/** Opens the file chooser, or a phone's camera; null when it is closed without a choice. */
export async function pickFile(accept = '', capture?: 'environment'): Promise<File | null> {
  return (await choose(accept, false, capture))[0] ?? null
}

/** Several at once; none when it is closed without a choice. */
export const pickFiles = (accept = '') => choose(accept, true)

function choose(accept: string, multiple: boolean, capture?: 'environment'): Promise<File[]> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple })
    // Even an empty one has phones open the camera in place of the gallery.
    if (capture) input.setAttribute('capture', capture)
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  })
}
