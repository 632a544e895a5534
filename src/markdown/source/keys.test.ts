/*
 * Sends keydown events to the content element of a real editor and compares the text or selection
 * that results. The cases cover ending lists, read-only notes, inserting a line with Ctrl+Enter,
 * and the different meanings of Tab in plain lines, list items and tables. Every case opens its
 * own view, which is destroyed when the test finishes.
 */
import { expect, it, onTestFinished } from 'vitest'
import { createLocalTextSource, createMarkdownView } from './createView'

function open(text: string, editable = true) {
  const view = createMarkdownView({
    parent: document.body,
    source: createLocalTextSource(text),
    editable,
    isDark: false,
    placeholder: '',
    extensions: [],
  })
  onTestFinished(() => view.destroy())
  // The key code is passed along because CodeMirror also uses it to look up bindings, for example
  // when Shift changes the character.
  const press = (key: string, keyCode: number, modifiers: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key, keyCode, bubbles: true, cancelable: true, ...modifiers })
    view.contentDOM.dispatchEvent(event)
  }
  return { view, press }
}

it.each(['- one', '1. one', '- [ ] one', '- one\n- two'])('Enter twice ends a list: %j', (text) => {
  const { view, press } = open(text)
  view.dispatch({ selection: { anchor: text.length } })
  // The first Enter starts an empty item, and the second replaces its list marker with a line
  // break.
  press('Enter', 13)
  press('Enter', 13)
  // The empty line separates the following text from the last item.
  expect(view.state.doc.toString()).toBe(`${text}\n\n`)
})

it.each([
  ['Enter', 13, '- one'],
  ['Enter', 13, '- one\n- '],
  ['Backspace', 8, '- one\n- '],
])('%s leaves a read-only list unchanged', (key, keyCode, text) => {
  const { view, press } = open(text, false)
  view.dispatch({ selection: { anchor: text.length } })
  press(key, keyCode)
  expect(view.state.doc.toString()).toBe(text)
})

it('Ctrl+Enter keeps the selected lines', () => {
  const { view, press } = open('\none\ntwo\nthree')
  // Position 6 is inside "two", so the new line appears below "two", although the selection starts
  // on the empty first line.
  view.dispatch({ selection: { anchor: 0, head: 6 } })
  press('Enter', 13, { ctrlKey: true })
  expect(view.state.doc.toString()).toBe('\none\ntwo\n\nthree')
})

it('the key for the shortcut help creates no comment, and Tab indents after typing', () => {
  const { view, press } = open('a line')
  // On keyboards where "/" is Shift+7.
  press('/', 55, { ctrlKey: true, shiftKey: true })
  press('Tab', 9)
  expect(view.state.doc.toString()).toBe('a line')
  // The event inserts no letter here; its keydown alone makes the next Tab indent.
  press('b', 66)
  press('Tab', 9)
  expect(view.state.doc.toString()).toMatch(/^\s+a line$/)
})

// The indentation follows the width of the parent's marker, four columns for "10. ", and a new
// child list starts at 1. Children and further paragraphs of the item move along with it.
it.each([
  ['- a\n- b|', '- a\n  - b'],
  ['1. a\n2. b|\n3. c', '1. a\n   1. b\n3. c'],
  ['10. a\n11. b|', '10. a\n    1. b'],
  ['1. a\n   1. b\n2. c|', '1. a\n   1. b\n   2. c'],
  ['- a\n- [ ] b|\n  - c\n- d', '- a\n  - [ ] b\n    - c\n- d'],
  ['> 1. a\n> 2. b|\n>\n>    c\n\n3. d', '> 1. a\n>    1. b\n>\n>       c\n\n3. d'],
  ['- a\n  > quoted\n- b|', '- a\n  > quoted\n  - b'],
  ['```\n- a\n- b|\n```', '```\n- a\n  - b\n```'],
])('Tab makes a list item a child of the one above, and Shift+Tab takes it back: %j', (marked, indented) => {
  const text = marked.replace('|', '')
  const { view, press } = open(text)
  // Lets Tab reach the editor's bindings without typing first, unlike in the test above.
  view.setTabFocusMode(false)
  view.dispatch({ selection: { anchor: marked.indexOf('|') } })
  press('Tab', 9)
  expect(view.state.doc.toString()).toBe(indented)
  press('Tab', 9, { shiftKey: true })
  expect(view.state.doc.toString()).toBe(text)
})

it.each([
  ['| a | b |\n| - | - |\n|  | c \\| d |', ['b', '', 'c \\| d']],
  ['> a | b\n> --- | ---\n> c | d ^blk_0f0f0f0f-0000-4000-8000-0123456789ab', ['b', 'c', 'd']],
  ['- list\n  | a | b |\n  | - | - |\n  | c |', ['b', 'c']],
])('Tab selects the next cell of a table, and Shift+Tab the previous one: %j', (text, cells) => {
  const { view, press } = open(text)
  view.setTabFocusMode(false)
  view.dispatch({ selection: { anchor: text.indexOf('a') } })
  const selectCells = (count: number, shiftKey: boolean) =>
    Array.from({ length: count }, () => {
      press('Tab', 9, { shiftKey })
      return view.state.sliceDoc(view.state.selection.main.from, view.state.selection.main.to)
    })
  // The extra press shows that Tab stays in the last cell. Going back then skips that cell and
  // ends at "a".
  expect(selectCells(cells.length + 1, false)).toEqual([...cells, cells.at(-1)])
  expect(selectCells(cells.length, true)).toEqual([...cells.slice(0, -1).reverse(), 'a'])
  expect(view.state.doc.toString()).toBe(text)
})

// The caret is marked by a broken bar, since a normal one would be part of the table.
it.each(['a | b¦', '```\n| a | b¦ |\n| - | - |\n```', '| a |\n| - |\n\nb¦'])(
  'Tab indents beside tables: %j',
  (marked) => {
    const { view, press } = open(marked.replace('¦', ''))
    view.setTabFocusMode(false)
    view.dispatch({ selection: { anchor: marked.indexOf('¦') } })
    press('Tab', 9)
    expect(view.state.doc.lineAt(view.state.selection.main.head).text).toMatch(/^ {2}\S/)
  },
)
