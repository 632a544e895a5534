/*
 * Tests saving and analysis in the large editor, the swap between editors, and the plain-text
 * viewer. Timers are faked, so `wait` steps through the delays of saving, analysis and size
 * checks. `open` renders a note and collects its updates, and `show` passes in a new note object,
 * as happens after a save.
 */
import { undo } from '@codemirror/commands'
import { closeSearchPanel, openSearchPanel } from '@codemirror/search'
import { EditorView } from '@codemirror/view'
import { act, cleanup, render, screen } from '@testing-library/react'
import { createRef } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { EditorHandle, EditorUpdate } from '@/editor/saveContract'
import { startI18n } from '@/i18n'
import { AppProvider } from '@/shell/store'
import { LargeRichTextSafeViewer } from './LargeRichTextSafeViewer'
import { MarkdownEditorBySize } from './MarkdownEditorBySize'

startI18n()
// jsdom has no layout.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList
beforeEach(() => {
  vi.useFakeTimers()
})
// Unmounting comes first, so that timers created by the fake functions are also cleared by them.
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const noteOf = (content: string, changes = {}) =>
  ({ id: 'n1', title: 'Long', version: 1, contentFormat: 'markdown', content, ...changes }) as Note

/**
 * Looks the view up at each call, because the editor may have been replaced in between.
 */
const shownView = () => EditorView.findFromDOM(document.querySelector('.cm-editor') as HTMLElement) as EditorView
const wait = (time: number) => act(() => vi.advanceTimersByTime(time))
/**
 * Leaves the caret behind the inserted text, as real typing does.
 */
const typeAt = (from: number, insert: string) =>
  act(() => shownView().dispatch({ changes: { from, insert }, selection: { anchor: from + insert.length } }))

function open(content: string) {
  const updates: EditorUpdate[] = []
  const ref = createRef<EditorHandle>()
  const onHeadingsChange = vi.fn()
  const draw = (note: Note) => (
    <MarkdownEditorBySize
      ref={ref}
      note={note}
      onHeadingsChange={onHeadingsChange}
      editable
      isGuest
      onUpdate={(update) => void updates.push(update)}
    />
  )
  const { rerender } = render(draw(noteOf(content)), { wrapper: AppProvider })
  return { updates, ref, onHeadingsChange, show: (note: Note) => rerender(draw(note)) }
}

it('saves a very large note after a pause, including its analyzed search text', () => {
  const { updates, ref, onHeadingsChange } = open(`# Title\n\n${'**word** '.repeat(100_000)}`)
  // Longer than the 300 milliseconds before the first analysis.
  wait(400)
  expect(onHeadingsChange).toHaveBeenLastCalledWith([{ id: 'large-md-h-0', level: 1, text: 'Title', pos: 0 }])

  typeAt(7, ' one')
  // Stops just short of the save delay of 1200, which the next wait passes. The analysis after 450
  // is done by then, so the search text can come from it.
  wait(1100)
  expect(updates).toEqual([])
  wait(200)
  expect(updates).toHaveLength(1)
  expect(updates[0]?.content?.slice(0, 16)).toBe('# Title one\n\n**w')
  expect(updates[0]?.contentText?.slice(0, 17)).toBe('Title one\n\nword w')

  typeAt(11, '!')
  // Drops the `!`, so neither the elapsed delay nor the explicit flush may add a second update.
  act(() => ref.current?.discardPending())
  wait(2000)
  act(() => void ref.current?.flushSave())
  expect(updates).toHaveLength(1)
})

it('saves text typed into a very large note before its first paint', () => {
  const { updates, ref } = open('long '.repeat(200_000))
  // No time has passed since rendering, so work scheduled with `afterPaint` hasn't run yet.
  typeAt(0, 'so ')
  expect(ref.current?.getSnapshot()?.content?.slice(0, 7)).toBe('so long')
  // Unmounting has to save the typed text. The wait below shows that no remaining timer saves it
  // again.
  cleanup()
  expect(updates.map(({ content }) => content?.slice(0, 7))).toEqual(['so long'])
  wait(1000)
  expect(updates).toHaveLength(1)
})

const isLarge = () => document.querySelector('[data-large-markdown-source]') !== null

// Growing from 3900 to 4100 lines isn't far enough beyond the limit for a swap, and a large note
// that shrinks to 100 lines doesn't go back to the normal editor.
it.each([
  ['grows past the limit', 3900, 4100],
  ['shrinks below it', 4100, 100],
])('an open note that %s keeps its editor', (_what, before, after) => {
  const { show } = open('line\n'.repeat(before))
  const [wasLarge, view] = [isLarge(), shownView()]
  show(noteOf('line\n'.repeat(after), { version: 2 }))
  // Leaves time for two checks, 2500 milliseconds apart.
  wait(6000)
  expect(isLarge()).toBe(wasLarge)
  expect(shownView()).toBe(view)
})

it('replaces the editor of a note that became too long, keeping caret and undo history', () => {
  const { updates, show } = open('small')
  typeAt(5, ` and ${'long '.repeat(80_000)}`)
  wait(600)
  const content = updates[0]?.content as string
  show(noteOf(content, { version: 2 }))
  // Ends before the check at 2500, which therefore comes 500 after the next letters are typed,
  // when the note passed in doesn't contain them yet.
  wait(2000)
  typeAt(5, 'er')
  wait(600)
  // The last letters aren't saved yet, so the editor isn't replaced.
  expect(isLarge()).toBe(false)
  openSearchPanel(shownView())
  // The note now includes the typed letters, so only the open search still prevents the swap.
  show(noteOf(updates[1]?.content as string, { version: 3 }))
  wait(6000)
  // The editor isn't replaced while its search is open.
  expect(isLarge()).toBe(false)
  closeSearchPanel(shownView())
  // Focus has to move to the new editor too, as checked below.
  shownView().focus()
  wait(3000)
  expect(isLarge()).toBe(true)
  expect(document.activeElement).toBe(shownView().contentDOM)
  // `er` was typed at 5, which left the caret at 7.
  expect(shownView().state.selection.main.head).toBe(7)
  expect(shownView().state.doc.sliceString(0, 11)).toBe('smaller and')
  // Undoes `er`, which was typed in the previous editor, so this works only if the history was
  // carried over.
  act(() => void undo(shownView()))
  expect(shownView().state.doc.sliceString(0, 9)).toBe('small and')
})

it('shows huge rich text as plain text, scrolled to the search match', () => {
  const ref = createRef<EditorHandle>()
  // `İ` gets longer when lowercased, so a match found in lowercased text would be selected one
  // character too far on.
  const note = noteOf('{}', { contentFormat: 'tiptap-json', contentText: 'one\nİstanbul (Two)\nthree' })
  const { rerender } = render(<LargeRichTextSafeViewer ref={ref} note={note} searchQuery="(two)" />)
  const area = screen.getByRole<HTMLTextAreaElement>('textbox', { name: /只读|read-only/i })
  expect(area.value.slice(area.selectionStart, area.selectionEnd)).toBe('(Two)')
  expect(ref.current?.appendMarkdown?.('x')).toBe(false)
  // An empty plain text is replaced by the notice, in the same textarea.
  rerender(<LargeRichTextSafeViewer note={{ ...note, contentText: '' }} />)
  expect(area.value).toMatch(/导出|export/)
})
