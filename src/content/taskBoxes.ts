/** Adds a check box to each task that has none: neither converted Markdown nor stored rich text contains them. */
export function showTaskBoxes(body: HTMLElement): void {
  for (const task of body.querySelectorAll<HTMLElement>('li[data-type="taskItem"]')) {
    const existing = task.querySelector<HTMLInputElement>(':scope > label > input, :scope > input')
    const box = existing ?? body.ownerDocument.createElement('input')
    box.type = 'checkbox'
    box.toggleAttribute('checked', task.dataset.checked === 'true')
    if (existing) continue
    const text = body.ownerDocument.createElement('div')
    text.append(...task.childNodes)
    task.append(box, text)
  }
}
