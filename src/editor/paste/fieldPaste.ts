type CopiedText = typeof import('@/content/copiedText')

/** Ready before anybody has pasted: what is pasted has to stand there at once. */
let copiedText: CopiedText | null = null

/** Tasks, moments, comments and maps take the text of a page alone. Its 10² is no 102 there, either. */
export function installFieldPasteHandler(): void {
  document.addEventListener('focusin', ({ target }) => {
    if (copiedText || !isField(target)) return
    import('@/content/copiedText').then(
      (module) => {
        copiedText = module
      },
      () => {}, // Fields then take the text as it comes.
    )
  })
  document.addEventListener('paste', (event) => {
    const { target, clipboardData, defaultPrevented } = event
    const html = clipboardData?.getData('text/html') ?? ''
    if (defaultPrevented || !clipboardData || !isField(target) || !copiedText?.hasSuperscriptOrFormula(html)) return
    event.preventDefault()
    const text = copiedText.restoreMathInPlainText(clipboardData.getData('text/plain'), html)
    // By this command it can be undone.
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
