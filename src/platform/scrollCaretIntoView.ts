const margin = 24

/** Scrolls an editor's caret into view, for example after the keyboard has opened. Other fields scroll as a whole. */
export function scrollCaretIntoView(): void {
  const field = document.activeElement
  if (!(field instanceof HTMLElement) || field === document.body) return
  const selection = getSelection()
  const caret = field.isContentEditable && selection?.rangeCount ? getCaretRect(selection) : null
  const area = caret && findScrollArea(field)
  if (!area) {
    field.scrollIntoView({ behavior: 'smooth', block: 'nearest' })
    return
  }
  const hidden = caret.bottom + margin - area.getBoundingClientRect().bottom
  if (hidden > 0) area.scrollBy({ top: hidden, behavior: 'smooth' })
}

function getCaretRect(selection: Selection): DOMRect | undefined {
  const { focusNode } = selection
  const line = focusNode instanceof Element ? focusNode : focusNode?.parentElement
  // In an empty line, the range has no rectangle.
  return selection.getRangeAt(0).getClientRects()[0] ?? line?.getBoundingClientRect()
}

export function findScrollArea(field: Element): Element | null {
  for (let area = field.parentElement; area; area = area.parentElement) {
    if (area.scrollHeight > area.clientHeight && /auto|scroll/.test(getComputedStyle(area).overflowY)) return area
  }
  return null
}
