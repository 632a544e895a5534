/*
 * Checks that a paste is left to the browser until a focused field has loaded the conversion code,
 * and is converted after that.
 */
import { expect, it } from 'vitest'
import { installFieldPasteHandler } from './fieldPaste'

// Focus starts an asynchronous import, so the paste is repeated until it is handled. Each try
// replaces only the "x", at offsets 3 to 4.
it('superscripts of a web page stay readable in plain fields, and pasting works before the code is loaded', async () => {
  installFieldPasteHandler()
  const field = document.createElement('textarea')
  document.body.append(field)
  field.value = 'a [x]'
  const paste = () => {
    field.setSelectionRange(3, 4)
    const data: Record<string, string> = { 'text/html': '<p>10<sup>2</sup></p>', 'text/plain': '102' }
    const clipboardData = { getData: (type: string) => data[type] ?? '' }
    const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData })
    field.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect(paste()).toBe(false)
  field.focus()
  await expect.poll(paste).toBe(true)
  expect(field.value).toBe('a [10²]')
})
