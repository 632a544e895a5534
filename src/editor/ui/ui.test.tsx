/*
 * These tests render the note editor and the tag bar inside the app's provider and drive them as a
 * user would, finding controls by accessible name. Editor tests mount a small document, take the
 * live editor from the DOM, move the caret or type, then compare button states, menu options or
 * the resulting outline. Some dispatch a transaction of their own, which stands for another user's
 * edit arriving while a menu is open. Tag bar tests replace the API calls with spies and watch
 * which changes are reported to the parent.
 */
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { NoteTag, Tag } from '@/api/records'
import { changeLanguage } from '@/i18n'
import { subscribeToasts, type Toast } from '@/shell/feedback'
import { AppProvider } from '@/shell/store'
import { NoteTagBar } from '../NoteTagBar'
import { RichTextNoteEditor } from '../RichTextNoteEditor'
import { block, doc, type openEditor, outline, p, select, testNote, type } from '../testEditor'

// Only the prompt is replaced, and it answers null at once, so no clicked button waits for input.
// The rest of the module stays real, including the toasts read in the last test.
vi.mock('@/shell/feedback', async (original) => ({
  ...(await original<object>()),
  showPromptDialog: async () => null,
}))

beforeEach(() => changeLanguage('en'))
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

/**
 * Tiptap keeps its editor on the ProseMirror element, which is how it is reached here. The focus
 * command sets the caret at once but focuses the DOM in a later animation frame, so tests that
 * depend on real focus wait for `hasFocus`.
 */
function open(content = doc(p('text'))) {
  render(<RichTextNoteEditor note={testNote(content)} editable onUpdate={() => {}} />, { wrapper: AppProvider })
  const surface = document.querySelector('.ProseMirror') as HTMLElement & {
    editor: ReturnType<typeof openEditor>['editor']
  }
  act(() => void surface.editor.commands.focus('end'))
  return surface.editor
}

describe('the toolbar', () => {
  it('always shows the formats at the caret', () => {
    const editor = open(doc(block('heading', { type: 'text', text: 'head' }), p('text')))
    const isPressed = (name: string) => screen.getByRole('button', { name }).getAttribute('aria-pressed') === 'true'
    expect([isPressed('Heading 1'), isPressed('Bold')]).toEqual([false, false])
    act(() => select(editor, 'head'))
    expect(isPressed('Heading 1')).toBe(true)
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Undo' }).disabled).toBe(true)
    fireEvent.click(screen.getByRole('button', { name: 'Bold' }))
    expect(isPressed('Bold')).toBe(true)
    // The first typed text notifies the toolbar immediately, as no typing timer is running yet. A
    // second one within 300 ms would be held back until the timer ends.
    act(() => type(editor, '!'))
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Undo' }).disabled).toBe(false)
  })
})

it.each(['Formatting', 'Selection tools'])('no letter typed after a command removes text: %s', async (name) => {
  const editor = open(doc(p('one two three')))
  vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 0, left: 0, right: 0 })
  await waitFor(() => expect(editor.view.hasFocus()).toBe(true))
  // Queried anew each time, because resetting the content can make the toolbar render other
  // elements.
  const buttons = () => [...document.querySelectorAll<HTMLElement>(`[aria-label="${name}"] button`)]
  const select = (isSelected: boolean) =>
    act(() => {
      editor.commands.setContent(doc(p('one two three')))
      editor.view.focus()
      // In 'one two three', 5 to 8 covers 'two', and 8 alone is the caret right behind it.
      editor.commands.setTextSelection({ from: isSelected ? 5 : 8, to: 8 })
    })
  select(true)
  const count = buttons().length
  const removed: string[] = []
  for (let index = 0; index < count; index += 1) {
    for (const isSelected of name === 'Formatting' ? [true, false] : [true]) {
      // Every round starts from fresh content, since the previous click may have changed the
      // document.
      select(isSelected)
      const button = buttons()[index] as HTMLElement
      fireEvent.click(button)
      act(() => type(editor, 'x'))
      // Had a command left 'two' selected, the x would replace it and give 'one x three'. The s
      // flag lets the words stand in different blocks, so a command that splits the line still
      // passes.
      if (!/one.*two.*three/s.test(editor.getText())) removed.push(`${button.ariaLabel}: ${outline(editor)}`)
    }
  }
  // Without this, a label that matches no buttons would skip the loop and pass with nothing
  // tested.
  expect(count).toBeGreaterThan(15)
  expect(removed).toEqual([])
})

describe('the command menu', () => {
  // An empty array means that no menu is open or that it offers nothing.
  const options = () => screen.queryAllByRole('option').map(({ textContent }) => textContent)
  const enter = () => fireEvent.keyDown(document.activeElement ?? document.body, { key: 'Enter' })

  it('replaces the typed query with the chosen block, even if it has moved', () => {
    const editor = open(doc(p('first'), p('text')))
    act(() => type(editor, ' /tab'))
    expect(options()).toEqual([expect.stringContaining('Table')])
    // Another user edits above.
    act(() => editor.view.dispatch(editor.state.tr.insertText('the ', 1)))
    // The query '/tab' stood at 13 to 17, and the four characters inserted above moved it to 17 to
    // 21. Deleting the old range would take 'ext ' out of 'text ' and leave the query behind.
    act(() => void enter())
    expect(outline(editor)).toMatch(/^paragraph\("the first"\), paragraph\("text "\), table\(/)
    expect(options()).toEqual([])
  })

  // In the last two cases the slash stands at the start of a code block or behind a space, so only
  // the code itself keeps the menu closed.
  it.each([
    ['after a letter', 'a/', p('')],
    ['after the first space', '/h ', p('')],
    ['for a second slash', '//', p('')],
    ['in code', '/', block('codeBlock')],
    ['in code within a line', '/', { ...p(), content: [{ type: 'text', text: 'x ', marks: [{ type: 'code' }] }] }],
  ])('does not open %s', (_name, text, content) => {
    const editor = open(doc(content))
    act(() => type(editor, text))
    expect(options()).toEqual([])
    expect(editor.getText()).toContain(text)
  })
})

it('the menu of a hovered link still applies to it after others have edited above', async () => {
  const link = { type: 'text', text: 'there', marks: [{ type: 'link', attrs: { href: 'https://example.com' } }] }
  const editor = open(doc(p('first'), block('paragraph', link, { type: 'text', text: ' and on' })))
  vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 0, left: 0, right: 0 })
  // The delayed focus from `open` has to arrive first, or it could come after the blur below and
  // undo it.
  await waitFor(() => expect(editor.view.hasFocus()).toBe(true))
  act(() => editor.view.dom.blur())
  fireEvent.mouseOver(editor.view.dom.querySelector('a') as Element)
  const tools = await screen.findByRole('toolbar', { name: 'Link tools' })
  // Eleven characters move the link from 8–13 to 19–24. The old range now lies within the first
  // paragraph, where there is no link to remove.
  act(() => editor.view.dispatch(editor.state.tr.insertText('what comes ', 1)))
  fireEvent.click(within(tools).getByRole('button', { name: 'Remove Link' }))
  expect(outline(editor)).toBe('paragraph("what comes first"), paragraph("there and on")')
})

it('the menu of a link in a footnote does not change links in the text', async () => {
  const link = { type: 'text', text: 'there', marks: [{ type: 'link', attrs: { href: 'https://example.com' } }] }
  // The footnote's text is Markdown in an attribute, so its link is no mark in the document that a
  // command could change.
  const attrs = { identifier: '1', content: 'See [the plan](https://example.com/plan)' }
  const editor = open(doc({ type: 'footnoteDefinition', attrs }, block('paragraph', link)))
  fireEvent.mouseOver(await screen.findByText('the plan'))
  const tools = await screen.findByRole('toolbar', { name: 'Link tools' })
  // Opening is the one action offered; a button for editing or removing would make the lists
  // differ.
  expect(within(tools).getAllByRole('button')).toEqual([within(tools).getByRole('button', { name: /open/i })])
  expect(editor.getText()).toContain('there')
})

describe('the tag bar', () => {
  const work: Tag = { id: 't1', name: 'work', color: '#58a6ff' }
  let toasts: Toast[] = []

  // `onTagsChange` is a bare spy, so reported tags don't flow back into the props. The bar keeps
  // the `noteTags` given here until a test calls `rerender`.
  function draw(noteTags: NoteTag[] = []) {
    const onTagsChange = vi.fn()
    vi.spyOn(api, 'getTags').mockResolvedValue([work])
    const view = render(<NoteTagBar noteId="n1" noteTags={noteTags} onTagsChange={onTagsChange} />, {
      wrapper: AppProvider,
    })
    const add = (name: string) => {
      fireEvent.change(screen.getByRole('combobox'), { target: { value: name } })
      fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Enter' })
    }
    return { ...view, onTagsChange, add }
  }

  it('creates tags typed in quick succession, and ignores one that the note already has', async () => {
    const home = { ...work, id: 't2', name: 'home' }
    // The answers are handed out in call order: the first creation gets 'work', the second 'home'.
    const create = vi.spyOn(api, 'createTag').mockResolvedValueOnce(work).mockResolvedValueOnce(home)
    const put = vi.spyOn(api, 'addTagToNote').mockResolvedValue({ success: true })
    const { add, onTagsChange, rerender } = draw()
    add(' work ')
    // Added without waiting for the first, so both requests are under way together.
    add('home')
    await waitFor(() => expect(onTagsChange).toHaveBeenCalledTimes(2))
    expect(onTagsChange).toHaveBeenCalledWith([work])
    expect(create.mock.calls).toEqual([[{ name: 'work', noteId: 'n1' }], [{ name: 'home', noteId: 'n1' }]])
    rerender(<NoteTagBar noteId="n1" noteTags={[work, home]} />)
    // Differs from 'work' only in case, so it counts as already there and the number of calls
    // stays at two.
    add('WORK')
    expect(put).toHaveBeenCalledTimes(2)
  })

  it('does not offer to create a tag that exists', async () => {
    draw([work])
    const field = screen.getByRole('combobox')
    act(() => field.focus())
    const offersFor = (value: string) => {
      fireEvent.change(field, { target: { value } })
      return screen.queryAllByRole('option').map(({ textContent }) => textContent)
    }
    // Spaces at the end and case are ignored: 'Work ' equals the existing tag and offers nothing,
    // while 'wor ' is a new name and is offered trimmed.
    expect(['Work ', 'wor '].map(offersFor)).toEqual([[], ['Create tag "wor"']])
  })

  it('reports an error and keeps the tags; a response for another note changes nothing', async () => {
    const stop = subscribeToasts((next) => {
      toasts = next
    })
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const remove = vi.spyOn(api, 'removeTagFromNote').mockRejectedValueOnce(new Error('away'))
    const { onTagsChange, rerender } = draw([work])
    // Backspace in the empty field removes a tag.
    const press = () => fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Backspace' })
    press()
    await waitFor(() => expect(toasts.at(-1)).toMatchObject({ type: 'error', message: 'Failed to remove the tag' }))

    remove.mockResolvedValueOnce({ success: true })
    press()
    // The switch to the other note happens in the same turn as the key press, before the resolved
    // promise can be handled. The answer for n1 thus arrives while n2 is shown.
    rerender(<NoteTagBar noteId="n2" noteTags={[]} onTagsChange={onTagsChange} />)
    await waitFor(() => expect(api.getTags).toHaveBeenCalled())
    // Covers both removals: the failed one must not report a change, nor the one that succeeded
    // too late.
    expect(onTagsChange).not.toHaveBeenCalled()
    stop()
  })
})
