/** What names a thing has one line, however many the page needs for it. */
export function joinLines(area: HTMLTextAreaElement): void {
  if (!area.value.includes('\n')) return
  const caret = area.selectionEnd
  area.value = area.value.replaceAll('\n', ' ')
  area.setSelectionRange(caret, caret)
}

/** For browsers that don't fit a field to its text by themselves. */
export function fitHeight(area: HTMLTextAreaElement): void {
  if (!window.CSS?.supports || CSS.supports('field-sizing', 'content')) return
  area.style.height = 'auto'
  area.style.height = `${area.scrollHeight}px`
}
