type CopiedText = typeof import('@/content/copiedText')

/** Loaded when a field gets the focus, because the paste handler must be synchronous. */
let copiedText: CopiedText | null = null

/** Converts HTML pasted into plain text fields, so that 10² doesn't become 102. */
export function installFieldPasteHandler(): void {
  document.addEventListener('focusin', ({ target }) => {
    if (copiedText || !isField(target)) return
    import('@/content/copiedText').then(
      (module) => {
        copiedText = module
      },
      () => {}, // If loading fails, the browser's default paste is used.
    )
  })
  document.addEventListener('paste', (event) => {
    const { target, clipboardData, defaultPrevented } = event
    const html = clipboardData?.getData('text/html') ?? ''
    if (defaultPrevented || !clipboardData || !isField(target) || !copiedText?.hasSuperscriptOrFormula(html)) return
    event.preventDefault()
    const text = copiedText.restoreMathInPlainText(clipboardData.getData('text/plain'), html)
    // Text inserted by this command can be undone.
    if (document.execCommand?.('insertText', false, text)) return
    target.setRangeText(text, target.selectionStart ?? 0, target.selectionEnd ?? 0, 'end')
    target.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }))
  })
}

function isField(target: EventTarget | null): target is HTMLInputElement | HTMLTextAreaElement {
  if (!(target instanceof HTMLElement) || !target.matches('textarea, input:is(:not([type]), [type="text"])'))
    return false
  const { readOnly, disabled } = target as HTMLInputElement
  return !readOnly && !disabled
}
