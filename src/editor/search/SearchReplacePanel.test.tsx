/*
 * Tests the search panel inside the whole note editor, as a user would operate it: with keys,
 * clicks and the app's search event. `open` renders a note that contains "word" three times, at
 * positions 5, 11 and 23. The tests then read the counter, the focus and the selection, which show
 * how panel and editor state work together.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { changeLanguage } from '@/i18n'
import { announce } from '@/lib/events'
import { AppProvider } from '@/shell/store'
import { RichTextNoteEditor } from '../RichTextNoteEditor'
import { doc, type openEditor, p, select, testNote } from '../testEditor'

beforeEach(async () => {
  // The tests find buttons and fields by their English names.
  await changeLanguage('en')
  // jsdom has no layout.
  Element.prototype.scrollIntoView = () => {}
  Element.prototype.checkVisibility = () => true
})
afterEach(cleanup)

function open(editable: boolean) {
  const note = testNote(doc(p('one word'), p('word two'), p('a word')))
  render(<RichTextNoteEditor note={note} editable={editable} onUpdate={() => {}} />, { wrapper: AppProvider })
  const surface = document.querySelector('.ProseMirror') as HTMLElement & {
    editor: ReturnType<typeof openEditor>['editor']
  }
  return surface.editor
}

/**
 * Null while the panel is closed, because it renders nothing then.
 */
const field = () => screen.queryByRole<HTMLInputElement>('textbox', { name: 'Find' })

it('searches for the selected text, and ignores Enter that ends an IME composition', () => {
  const editor = open(true)
  act(() => {
    editor.view.dom.focus()
    select(editor, 'word', true)
  })
  fireEvent.keyDown(editor.view.dom, { key: 'f', ctrlKey: true })
  expect(field()?.value).toBe('word')
  // The last "word" was selected, and the search starts there instead of at the top.
  screen.getByText('3/3')
  fireEvent.keyDown(field() as HTMLElement, { key: 'Enter', isComposing: true })
  screen.getByText('3/3')
  fireEvent.keyDown(field() as HTMLElement, { key: 'Enter', shiftKey: true })
  screen.getByText('2/3')
  act(() => void editor.commands.insertContentAt(1, 'word '))
  // The new match lies before the active one, which keeps its place in the text: its number rises
  // from 2 to 3.
  screen.getByText('3/4')
  fireEvent.click(screen.getByRole('button', { name: 'Regular expression' }))
  fireEvent.change(field() as HTMLElement, { target: { value: '(' } })
  screen.getByText('!')
  act(() => field()?.focus())
  fireEvent.keyDown(field() as HTMLElement, { key: 'Escape' })
  expect(field()).toBeNull()
  expect(document.querySelector('.search-match')).toBeNull()
})

it('finds the first match after the caret, and places the caret there when it closes', () => {
  const editor = open(true)
  const enter = () => fireEvent.keyDown(field() as HTMLElement, { key: 'Enter' })
  act(() => void editor.commands.setTextSelection(10))
  // The focus is on a button next to the text.
  act(() => editor.view.dom.blur())
  fireEvent.keyDown(document.body, { key: 'f', ctrlKey: true })
  fireEvent.change(field() as HTMLElement, { target: { value: 'word' } })
  // The match at 11 is the first one at or after the caret at 10.
  screen.getByText('2/3')
  fireEvent.keyDown(field() as HTMLElement, { key: 'F3' })
  screen.getByText('3/3')
  // The search is closed while the caret is in the text.
  act(() => {
    editor.view.dom.focus()
    editor.commands.setTextSelection(2)
  })
  fireEvent.keyDown(editor.view.dom, { key: 'Escape' })
  // The caret was in the text, so closing leaves it at 2 instead of moving it to the active match.
  expect([field(), editor.state.selection.from]).toEqual([null, 2])

  // The previous query: none of its matches has been shown yet.
  act(() => void editor.commands.setTextSelection(1))
  act(() => announce('sorna:open-search'))
  enter()
  // The first Enter shows the match that is already active instead of going on to 2/3.
  screen.getByText('1/3')
  fireEvent.click(screen.getByRole('button', { name: 'Replace…' }))
  const replacement = screen.getByLabelText('Replace with')
  expect(document.activeElement).toBe(replacement)
  // `fireEvent.click` doesn't move the focus, and the panel focuses its field only if no input has
  // the focus.
  act(() => replacement.blur())
  fireEvent.click(screen.getByRole('button', { name: 'Replace all' }))
  expect(editor.getText()).not.toContain('word')
  expect(document.activeElement).toBe(field())
  fireEvent.keyDown(field() as HTMLElement, { key: 'Escape' })
  expect(editor.view.hasFocus()).toBe(true)
  // Replacing moved the caret to the end of the active match, 9. Deleting the text from 5 to 9
  // then took it to 5.
  expect(editor.state.selection.from).toBe(5)
})

it('offers no replacement in a read-only note', () => {
  const editor = open(false)
  act(() => announce('sorna:open-search'))
  fireEvent.change(field() as HTMLElement, { target: { value: 'two' } })
  screen.getByText('1/1')
  expect(screen.queryByRole('button', { name: /Replace/ })).toBeNull()
  // In a read-only note, keys scroll the text.
  fireEvent.click(screen.getByRole('button', { name: 'Close (Esc)' }))
  expect(document.activeElement).toBe(editor.view.dom)
})
