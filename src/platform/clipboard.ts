import { focusAgain } from '@/lib/focusAgain'

/** Use this for all copying of text. Never throws. false: nothing was copied. */
export async function copyTextToClipboard(value: unknown): Promise<boolean> {
  if (value === null || value === undefined) return false
  const text = String(value)
  try {
    if (navigator.clipboard?.writeText) {
      await navigator.clipboard.writeText(text)
      return true
    }
  } catch {
    // Refused. The fallback below may still work.
  }
  return copyBySelection(text)
}

function copyBySelection(text: string): boolean {
  if (typeof document === 'undefined') return false
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  Object.assign(field.style, {
    position: 'fixed',
    top: '0',
    left: '0',
    width: '1px',
    height: '1px',
    padding: '0',
    border: 'none',
    outline: 'none',
    boxShadow: 'none',
    background: 'transparent',
    opacity: '0',
  })
  const previousFocus = document.activeElement
  try {
    // Inside an open dialog, whose focus trap would take the focus from a field elsewhere.
    const dialog = previousFocus?.closest('[role="dialog"]')
    ;(dialog ?? document.body).append(field)
    field.focus({ preventScroll: true })
    field.select()
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    field.remove()
    if (previousFocus instanceof HTMLElement) focusAgain(previousFocus)
  }
}
