import { expect, it, onTestFinished } from 'vitest'
import { createMarkdownView, localTextSource } from './createView'

function open(text: string) {
  const view = createMarkdownView({
    parent: document.body,
    source: localTextSource(text),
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
  return { view, press }
}

it.each(['- one', '1. one', '- [ ] one', '- one\n- two'])('Enter twice ends a list: %j', (text) => {
  const { view, press } = open(text)
  view.dispatch({ selection: { anchor: text.length } })
  press('Enter', 13)
  press('Enter', 13)
  // With a blank line in between, the next words are no longer the last item's.
  expect(view.state.doc.toString()).toBe(`${text}\n\n`)
})

it('the key that opens the shortcut help hides nothing, and Tab indents once somebody is at work', () => {
  const { view, press } = open('a line')
  // Where "/" is Shift+7.
  press('/', 55, { ctrlKey: true, shiftKey: true })
  press('Tab', 9)
  expect(view.state.doc.toString()).toBe('a line')
  press('b', 66)
  press('Tab', 9)
  expect(view.state.doc.toString()).toMatch(/^\s+a line$/)
})
