/*
 * Runs whole sequences of typing, pasting and key presses against one editor view and compares the
 * final Markdown. The steps are functions that take the view, so each one continues from the text
 * and caret that the previous one left. Together they check how addresses end up in links and
 * where writing continues afterwards.
 */
import { deleteCharForward } from '@codemirror/commands'
import { type EditorView, runScopeHandlers } from '@codemirror/view'
import { expect, it, onTestFinished } from 'vitest'
import { insertLinkTemplate } from '../commands/insertion'
import { createLocalTextSource, createMarkdownView } from './createView'

// jsdom has no layout.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList

/**
 * Sends one transaction per character, because the link filters decide anew after each one.
 */
const write = (text: string) => (view: EditorView) => {
  for (const letter of text) view.dispatch(view.state.replaceSelection(letter), { userEvent: 'input.type' })
}

/**
 * A plain event with a handmade clipboard stands in for a real paste, offering nothing but plain
 * text.
 */
const paste = (text: string) => (view: EditorView) => {
  const event = new Event('paste', { bubbles: true, cancelable: true })
  const clipboardData = {
    files: [],
    types: ['text/plain'],
    getData: (type: string) => (type === 'text/plain' ? text : ''),
  }
  view.contentDOM.dispatchEvent(Object.assign(event, { clipboardData }))
}

/**
 * After a completed link the caret is behind the parenthesis, so -1 moves it back to the end of
 * the address.
 */
const moveCaret = (distance: number) => (view: EditorView) =>
  view.dispatch({ selection: { anchor: view.state.selection.main.head + distance } })

const enter = (view: EditorView) => runScopeHandlers(view, new KeyboardEvent('keydown', { key: 'Enter' }), 'editor')

// In "a.org, too" the comma first becomes part of the address; the space after it moves both
// behind the link. A full-width comma does so at once. Deleting the closing parenthesis ends this
// handling, so later text stays where it is typed.
it.each([
  [
    'an address pasted over a word',
    'see this',
    [paste('https://a.org/x'), write(' too')],
    'see [this](https://a.org/x) too',
  ],
  ['a word pasted over a word', 'see this', [paste('that'), write('!')], 'see that!'],
  ['a host', 'this', [insertLinkTemplate, write('a.org'), enter, write('!')], '[this](https://a.org)!'],
  ['a whole address', 'this', [insertLinkTemplate, write('http://a.org')], '[this](http://a.org)'],
  [
    'a pasted address',
    'this',
    [insertLinkTemplate, paste(' https://a.org/计划\n'), write(' too')],
    '[this](https://a.org/计划) too',
  ],
  ['a pasted address without a scheme', '', [insertLinkTemplate, paste('a.org'), write(' too')], '<https://a.org> too'],
  ['a space behind an address', 'this', [insertLinkTemplate, write('a.org, too')], '[this](https://a.org), too'],
  [
    'Chinese behind an address',
    'this',
    [insertLinkTemplate, write('http://a.org，再见')],
    '[this](http://a.org)，再见',
  ],
  [
    'a title added later',
    'this',
    [insertLinkTemplate, paste('https://a.org'), moveCaret(-1), write(' "A"')],
    '[this](https://a.org "A")',
  ],
  [
    'a link without its end',
    'this',
    [insertLinkTemplate, deleteCharForward, write('a.org too')],
    '[this](https://a.org too',
  ],
  ['no text', '', [insertLinkTemplate, write('mailto:a@b.org'), enter, write('!')], '<mailto:a@b.org>!'],
  [
    'an archived page',
    'this',
    [insertLinkTemplate, write('a.org/https://b.org')],
    '[this](https://a.org/https://b.org)',
  ],
  ['a line break behind an address', '', [write('(https://a.org'), enter, write(')')], '(https://a.org\n)'],
])('links: %s', (_, text, steps, expected) => {
  const source = createLocalTextSource(text)
  const view = createMarkdownView({
    parent: document.body,
    source,
    editable: true,
    isDark: false,
    placeholder: '',
    extensions: [],
  })
  onTestFinished(() => view.destroy())
  // Selects the last word: 4 to 8 in "see this", 0 to 4 in "this", and just a caret in an empty
  // text.
  view.dispatch({ selection: { anchor: Math.max(0, text.lastIndexOf(' ') + 1), head: text.length } })
  for (const step of steps) step(view)
  expect(view.state.doc.toString()).toBe(expected)
})
