import { expect, it, onTestFinished } from 'vitest'
import { createMarkdownView, localTextSource } from './createView'

it('the key that opens the shortcut help hides nothing, and Tab indents once somebody is at work', () => {
  const view = createMarkdownView({
    parent: document.body,
    source: localTextSource('a line'),
    editable: true,
    isDark: false,
    placeholder: '',
    extensions: [],
  })
  onTestFinished(() => view.destroy())
  const press = (key: string, keyCode: number, modifiers: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key, keyCode, bubbles: true, cancelable: true, ...modifiers })
    view.contentDOM.dispatchEvent(event)
  }
  // Where "/" is Shift+7.
  press('/', 55, { ctrlKey: true, shiftKey: true })
  press('Tab', 9)
  expect(view.state.doc.toString()).toBe('a line')
  press('b', 66)
  press('Tab', 9)
  expect(view.state.doc.toString()).toMatch(/^\s+a line$/)
})
