/*
 * Drives a real editor view through key events and transactions to check where typed text lands
 * after toolbar commands, and where the caret goes when Enter is pressed beside closing
 * delimiters. Each case opens its own view, imitates selecting and typing, and compares the
 * resulting document.
 */
import { undo } from '@codemirror/commands'
import { EditorSelection } from '@codemirror/state'
import { type EditorView, runScopeHandlers } from '@codemirror/view'
import { expect, it, onTestFinished } from 'vitest'
import { startI18n } from '@/i18n'
import { toggleBold, toggleItalic } from '../commands/formatting'
import { toolbarGroups } from '../shell/toolbarEntries'
import { createLocalTextSource, createMarkdownView } from './createView'
import { keepSelectedText } from './formattedSelection'

startI18n()
// jsdom has no layout.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList

function open(text = 'one two three'): EditorView {
  const source = createLocalTextSource(text)
  const base = { parent: document.body, editable: true, isDark: false, placeholder: '', extensions: [] }
  const view = createMarkdownView({ ...base, source })
  onTestFinished(() => view.destroy())
  return view
}

const select = (view: EditorView, from: number, to = from) =>
  view.dispatch({ selection: EditorSelection.single(from, to), userEvent: 'select' })

/**
 * The keydown has to come first: its handler may move the caret behind kept text, and the
 * replacement then uses the selection that this left behind.
 */
function type(view: EditorView, letter: string): void {
  view.contentDOM.dispatchEvent(new KeyboardEvent('keydown', { key: letter, bubbles: true }))
  view.dispatch(view.state.replaceSelection(letter), { userEvent: 'input.type' })
}

const commands = toolbarGroups
  .flat()
  .flatMap(({ name, action }) => (typeof action === 'function' ? [{ name, action }] : []))

it.each(commands)('no letter typed after "$name" removes text', ({ name, action }) => {
  // 4 to 7 selects "two", while 7 to 7 is a bare caret behind it.
  for (const from of [4, 7]) {
    const view = open()
    select(view, from, 7)
    action(view)
    if (name !== 'insertTable') keepSelectedText(view) // as each button does
    type(view, 'x')
    expect(view.state.doc.toString()).toMatch(/one.*two.*three/s)
    if (name === 'insertTable') expect(view.state.doc.toString()).toContain('| x | Column 2 |')
  }
})

it('only the press of a button keeps selected text, until something else is selected, formatted or undone', () => {
  const view = open()
  select(view, 4, 7)
  type(view, 'x')
  undo(view)
  type(view, 'y')
  expect(view.state.doc.toString()).toBe('one y three')
  // 4 to 5 is the "y" typed above. Once it is bold, the kept selection lets "s" land behind it,
  // still inside the asterisks.
  select(view, 4, 5)
  toggleBold(view)
  keepSelectedText(view)
  type(view, 's')
  expect(view.state.doc.toString()).toBe('one **ys** three')
  // Both presses must end the kept state, so that "no" replaces the selected letters. The first
  // pass turns "ys" into "no", which has the same length, so 6 to 8 fits the second pass, too.
  for (const press of [() => select(view, 6, 8), () => toggleItalic(view)]) {
    select(view, 6, 8)
    keepSelectedText(view)
    press()
    type(view, 'no')
    expect(view.state.doc.toString()).toMatch(/^one \*+no\*+ three$/)
  }
})

it.each([
  ['at the end of formats', '- ***two|*** three', '- ***two***\n- | three'],
  ['at the end of an underline', '**<u>two|</u>**', '**<u>two</u>**\n|'],
  ['within a format', '~~tw|o~~', '~~tw\n|o~~'],
  ['before a format', 'one |**two**', 'one \n|**two**'],
  ['before the end of a code block', '```\na\n|```', '```\na\n\n|```'],
])('Enter %s breaks no format', (_, before, after) => {
  // The bar marks the caret and isn't part of the text. The expectation puts it back at the final
  // caret position.
  const view = open(before.replace('|', ''))
  select(view, before.indexOf('|'))
  runScopeHandlers(view, new KeyboardEvent('keydown', { key: 'Enter' }), 'editor')
  const { doc, selection } = view.state
  expect(`${doc.sliceString(0, selection.main.head)}|${doc.sliceString(selection.main.head)}`).toBe(after)
})
