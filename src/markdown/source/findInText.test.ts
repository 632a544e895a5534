/*
 * Runs the search panel against real editors in jsdom by setting field values and dispatching DOM
 * events, then checks the document, the selection and the counter. Most cases share `openPanel`,
 * whose text has `word` at 4 to 8 and again at 14 to 18, inside `words`. The counter is updated by
 * a timer, so its checks poll, whereas selections and replacements are checked right after the
 * event. Each view is destroyed at the end, because they are all attached to the same body.
 */
import { findNext, openSearchPanel, replaceAll, SearchQuery, setSearchQuery } from '@codemirror/search'
import { expect, it, vi } from 'vitest'
import { startI18n } from '@/i18n'
import { createLocalTextSource, createMarkdownView } from './createView'

startI18n()
// jsdom has no layout.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList

// The marker itself contains many digits `1`, so an unfiltered search would stop inside it and a
// replacement would damage it.
it('ignores hidden text when finding and replacing', () => {
  const marker = '^blk_11111111-1111-4111-8111-111111111111'
  const source = createLocalTextSource(`1 one ${marker}\n\n1 two`)
  const view = createMarkdownView({
    parent: document.body,
    source,
    editable: true,
    isDark: false,
    placeholder: '',
    extensions: [],
  })
  openSearchPanel(view)
  // This query has no `test`, like those that CodeMirror creates itself, so the filter has to come
  // from the transaction extender.
  view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search: '1', replace: '2' })) })
  const places = [1, 2, 3].map(() => findNext(view) && view.state.doc.lineAt(view.state.selection.main.from).number)
  expect(places).toEqual([1, 3, 1])
  replaceAll(view)
  expect(view.state.doc.toString()).toBe(`2 one ${marker}\n\n2 two`)
  view.destroy()
})

function openPanel(editable = true) {
  const source = createLocalTextSource('one word, two words')
  const view = createMarkdownView({
    parent: document.body,
    source,
    editable,
    isDark: false,
    placeholder: '',
    extensions: [],
  })
  openSearchPanel(view)
  // Relies on the row for finding being placed before the one for replacing.
  const [find, replacement] = view.dom.querySelectorAll('input')
  if (!find || !replacement) throw new Error('The panel has no fields')
  return { view, find, replacement }
}

it('replaces one or all matches, and nothing without a query', () => {
  const { view, find, replacement } = openPanel()
  const enter = (ctrlKey: boolean) =>
    replacement.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey, bubbles: true }))
  replacement.value = 'line'
  // With an empty find field the query is invalid, so the command isn't run.
  enter(true)
  expect(view.state.doc.toString()).toBe('one word, two words')
  find.value = 'word'
  // Selects the match at 4 to 8, which the next Enter replaces.
  find.dispatchEvent(new Event('input'))
  enter(false)
  expect(view.state.doc.toString()).toBe('one line, two words')
  enter(true)
  expect(view.state.doc.toString()).toBe('one line, two lines')
  view.destroy()
})

it('shows the number of the current match, or that there is none', async () => {
  const { view, find } = openPanel()
  const counter = view.dom.querySelector('output')
  for (const [words, place] of [
    ['word', '1/2'],
    ['words', '1/1'],
    ['wordy', '0/0'],
  ] as const) {
    find.value = words
    find.dispatchEvent(new Event('input'))
    await vi.waitFor(() => expect(counter?.textContent).toBe(place))
  }
  // Unfinished compositions don't change the match.
  find.value = 'one'
  find.dispatchEvent(new InputEvent('input', { isComposing: true }))
  await vi.waitFor(() => expect(counter?.textContent).toBe('0/1'))
  // `words` at 14 is still selected because `wordy` had no match. The search for `one` therefore
  // starts there, finds nothing and wraps to the start.
  find.dispatchEvent(new CompositionEvent('compositionend'))
  await vi.waitFor(() => expect(counter?.textContent).toBe('1/1'))
  view.destroy()
})

it('places the caret after the match when closed, but keeps a selection by the user', () => {
  const { view, find } = openPanel()
  const pressEscape = (element: Element) =>
    element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }))
  const selected = () => [view.state.selection.main.from, view.state.selection.main.to]
  find.value = 'word'
  find.dispatchEvent(new Event('input'))
  expect(selected()).toEqual([4, 8])
  pressEscape(find)
  expect(selected()).toEqual([8, 8])
  expect(view.dom.querySelector('input')).toBeNull()

  // A selection with another user event than that of the search counts as the user's own, so
  // Escape leaves it alone.
  view.dispatch({ selection: { anchor: 0, head: 3 }, userEvent: 'select.pointer' })
  openSearchPanel(view)
  pressEscape(view.dom.querySelector('input') as Element)
  expect(selected()).toEqual([0, 3])
  openSearchPanel(view)
  // Selects 0 to 3 again, but this time as a match, so that closing moves the caret to 3.
  findNext(view)
  // Goes through the key binding of the editor, not the key handler of the panel.
  pressEscape(view.contentDOM)
  expect(selected()).toEqual([3, 3])
  view.destroy()
})

it('offers no replacement in read-only notes', () => {
  const { view, replacement } = openPanel(false)
  expect(replacement.closest('[hidden]')).not.toBeNull()
  view.destroy()
})

it('undoes a replacement from the panel, and then what is typed into its fields', () => {
  const { view, find, replacement } = openPanel()
  const press = (key: string, ctrlKey: boolean) =>
    replacement.dispatchEvent(new KeyboardEvent('keydown', { key, code: 'KeyZ', ctrlKey, bubbles: true }))
  // No input events are needed here, because replacing reads both fields directly.
  find.value = 'word'
  replacement.value = 'line'
  press('Enter', true)
  expect(view.state.doc.toString()).toBe('one line, two lines')
  press('z', true)
  expect(view.state.doc.toString()).toBe('one word, two words')
  press('Enter', true)
  // Stands for typing into the field, after which Ctrl+Z must no longer reach the editor.
  replacement.dispatchEvent(new Event('input', { bubbles: true }))
  press('z', true)
  expect(view.state.doc.toString()).toBe('one line, two lines')
  view.destroy()
})
