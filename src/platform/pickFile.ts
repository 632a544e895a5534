/** Opens the file chooser; null when it is closed without a choice. */
export async function pickFile(accept = ''): Promise<File | null> {
  return (await choose(accept, false))[0] ?? null
}

/** Several at once; none when it is closed without a choice. */
export function pickFiles(accept = ''): Promise<File[]> {
  return choose(accept, true)
}

function choose(accept: string, multiple: boolean): Promise<File[]> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple })
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  })
}
