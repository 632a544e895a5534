/*
 * Pastes the same footnote at three places of a note and checks when it gets a new number.
 */
import { expect, it, onTestFinished } from 'vitest'
import { createMarkdownView, localTextSource } from './createView'

Range.prototype.getClientRects = () => [] as unknown as DOMRectList

const own = 'One[^1]\n\n[^1]: mine\n\n```\ncode\n```\n\nend'

// Behind the text, `[^1]` is taken, so the pasted one becomes `[^2]`. If the paste replaces the
// whole note, no conflict remains, and within the code block the text is inserted as it is.
it.each([
  ['behind the text', own.length, own.length, `${own}a[^2]\n\n[^2]: x`],
  ['in place of it', 0, own.length, 'a[^1]\n\n[^1]: x'],
  ['into code', own.indexOf('code'), own.indexOf('code') + 4, own.replace('code', 'a[^1]\n\n[^1]: x')],
])('footnotes pasted %s', (_, anchor, head, expected) => {
  const view = createMarkdownView({
    parent: document.body,
    source: localTextSource(own),
    editable: true,
    isDark: false,
    placeholder: '',
    extensions: [],
  })
  onTestFinished(() => view.destroy())
  view.dispatch({ selection: { anchor, head } })
  const event = new Event('paste', { bubbles: true, cancelable: true })
  // Offers plain text alone; `getData` returns it for whichever type is asked.
  const clipboardData = { files: [], types: ['text/plain'], getData: () => 'a[^1]\n\n[^1]: x' }
  view.contentDOM.dispatchEvent(Object.assign(event, { clipboardData }))
  expect(view.state.doc.toString()).toBe(expected)
})
