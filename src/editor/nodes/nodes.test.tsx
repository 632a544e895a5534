/*
 * Tests the editor's nodes in real Tiptap editors, most of them mounted with React and driven by
 * simulated keys and clicks. Node views and focus changes arrive asynchronously, so the tests wait
 * for a visible effect before they send the next key. Most checks then read the document or the
 * selection from the editor's state. Numbers passed to commands are ProseMirror positions: 0 lies
 * before the first block, and 1 at the start of its content.
 */
import { act, fireEvent, render } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { Editor, type EditorOptions } from '@tiptap/core'
import { EditorContent } from '@tiptap/react'
import { StarterKit } from '@tiptap/starter-kit'
import type { ComponentProps } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { api } from '@/api'
import { startI18n } from '@/i18n'
import { codeBlock, footnoteDefinition, footnoteReference, mathBlock, mathInline, video } from '.'
import { ChoiceList } from './code/ChoiceList'
import { MermaidZoomViewer } from './code/MermaidZoomViewer'
import { footnoteNumberOf } from './footnotes/footnoteNumbers'
import { onInPlaceDraft, saveInPlaceDraft } from './useEditInPlace'

startI18n()

function openEditor(options: Partial<EditorOptions>): Editor {
  const editor = new Editor(options)
  // A focused view still accesses the document in a timer.
  onTestFinished(() => editor.destroy())
  return editor
}

/**
 * The cast only bridges the types of the core `Editor` and of `EditorContent`; it has no effect at
 * run time.
 */
const show = (editor: Editor) =>
  render(<EditorContent editor={editor as ComponentProps<typeof EditorContent>['editor']} />)

it('numbers footnotes by their first reference, and again when one moves', () => {
  const reference = (identifier: string) => ({ type: 'footnoteReference', attrs: { identifier } })
  const paragraph = (...content: object[]) => ({ type: 'paragraph', content })
  const editor = openEditor({
    extensions: [StarterKit, footnoteReference, footnoteDefinition],
    content: { type: 'doc', content: [paragraph(reference('b'), reference('a'), reference('b')), paragraph()] },
  })
  const numbers = () => ['a', 'b', 'c'].map((identifier) => footnoteNumberOf(editor.state, identifier))
  // `b` comes first and gets 1, `a` gets 2, and the second `b` uses up no number. 0 means that no
  // reference exists.
  expect(numbers()).toEqual([2, 1, 0])
  // Moves all references without changing their order, so the numbers must stay.
  editor.commands.insertContentAt(1, 'typed')
  expect(numbers()).toEqual([2, 1, 0])
  editor.commands.insertContentAt(1, reference('a'))
  expect(numbers()).toEqual([1, 2, 0])
  // Position 1 holds the `a` inserted just before. It becomes `c`, which leaves the order c, b, a.
  editor.view.dispatch(editor.state.tr.setNodeAttribute(1, 'identifier', 'c'))
  expect(numbers()).toEqual([3, 2, 1])
  editor.commands.setContent({ type: 'doc', content: [paragraph(reference('c'))] })
  expect(numbers()).toEqual([0, 0, 1])
})

it('shows the current title of a note linked in a footnote', async () => {
  const answer = { note: { id: 'n', title: 'Plum jam' }, block: null }
  vi.spyOn(api, 'resolveNoteLink').mockResolvedValue(answer as never)
  const attrs = { identifier: '1', content: 'see [[note:0a1b2c3d-1111-4222-8333-444455556666]]' }
  const editor = openEditor({
    extensions: [StarterKit, footnoteDefinition],
    content: { type: 'doc', content: [{ type: 'footnoteDefinition', attrs }] },
  })
  const { container } = show(editor)
  await vi.waitFor(() => expect(container.querySelector('.footnote-def-content')?.textContent).toBe('see Plum jam'))
  // The title is only displayed. The stored content must keep the link itself, or opening a note
  // would change it.
  expect(editor.getJSON().content?.[0]?.attrs).toEqual(attrs)
})

it('chooses a language without the mouse', async () => {
  const choices = ['auto', 'css', 'java', 'javascript', 'scss'].map((id) => ({ id, label: id }))
  const onChoose = vi.fn()
  const filter = { placeholder: 'Search', nothingFound: 'No match' }
  render(<ChoiceList label="Languages" choices={choices} current="java" onChoose={onChoose} filter={filter} />)
  // The highlight starts at the current choice, `java`, so one step down reaches `javascript`.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  // The filter ignores case and leaves `css` and `scss`; ArrowUp ends on the latter.
  await userEvent.keyboard('CSS{ArrowUp}{Enter}')
  // No label contains this letter, so Enter has nothing to choose and must not call `onChoose`.
  await userEvent.keyboard('x{Enter}')
  expect(onChoose.mock.calls).toEqual([['javascript'], ['scss']])
})

it('keeps keys from the text behind an enlarged diagram, and returns the focus to it', async () => {
  const text = render(<textarea />).container.querySelector('textarea')
  text?.focus()
  // Selects the whole page first, so that the check for zero ranges below proves that the viewer
  // cleared the selection.
  getSelection()?.selectAllChildren(document.body)
  const { getByRole, unmount } = render(<MermaidZoomViewer svg="" onClose={() => {}} />)
  expect(getByRole('dialog').contains(document.activeElement)).toBe(true)
  expect(getSelection()?.rangeCount).toBe(0)
  unmount()
  await vi.waitFor(() => expect(document.activeElement).toBe(text))
})

it('places the caret in a new code block before its toolbar is rendered', async () => {
  // The starter kit's own code block is switched off, as both would register under the same name.
  const editor = openEditor({ extensions: [StarterKit.configure({ codeBlock: false }), codeBlock] })
  const { container } = show(editor)
  await vi.waitFor(() => expect(container.querySelector('p')).not.toBeNull())
  editor.commands.setNode('codeBlock')
  // The element that holds the code's text. It must be in the page right after the command,
  // because a caret can't be placed in a detached element.
  const text = editor.view.domAtPos(1).node
  expect(text.isConnected).toBe(true)
  editor.commands.focus()
  // Once React has rendered the frame, the same element sits inside it, and the caret must have
  // survived the move.
  await vi.waitFor(() => expect(text.parentElement?.className).toBe('code-block-pre'))
  expect(document.getSelection()?.anchorNode).toBe(text)
})

it('keeps a draft of an edited formula, saves it on blur, and moves the caret after it', async () => {
  const formula = { type: 'mathInline', attrs: { latex: 'a' } }
  const editor = openEditor({
    extensions: [StarterKit, mathInline],
    content: { type: 'doc', content: [{ type: 'paragraph', content: [formula, { type: 'text', text: ' end' }] }] },
  })
  const { container } = show(editor)
  const edit = async (keys: string) => {
    // A single event with `detail: 2` passes for a double-click. While the node view isn't there
    // yet, `fireEvent` throws on null and `waitFor` tries again.
    await vi.waitFor(() => fireEvent.click(container.querySelector('.math-node > *') as Element, { detail: 2 }))
    await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'))
    await userEvent.keyboard(keys)
  }
  const latex = () => editor.state.doc.nodeAt(1)?.attrs.latex
  const kept: string[] = []
  // Collects the formula from each document that the draft listener receives.
  onInPlaceDraft(editor, (document) => kept.push(document.nodeAt(1)?.attrs.latex))
  const dispatch = vi.spyOn(editor.view, 'dispatch')
  // The result is `b` and not `ab`: typing replaces the old text when the box opens.
  await edit('b{Enter}')
  expect(latex()).toBe('b')
  // Saving must change the document in one transaction, which makes it one step to undo.
  expect(dispatch.mock.calls.filter(([transaction]) => transaction.docChanged)).toHaveLength(1)
  // The formula occupies positions 1 to 2, so 2 is directly after it.
  await vi.waitFor(() => expect(editor.state.selection.from).toBe(2))
  expect(editor.state.selection.empty).toBe(true)
  expect(kept).toEqual([])
  await edit('c')
  await vi.waitFor(() => expect(kept).toEqual(['c']))
  await userEvent.keyboard('{Escape}')
  // Escape discards `c`. The listener then hears `b` again, so that whoever stored the draft
  // doesn't keep the discarded text.
  expect([latex(), kept]).toEqual(['b', ['c', 'b']])
})

it('keeps the formula editor open during remote changes, and merges those of the formula', async () => {
  const formula = { type: 'mathInline', attrs: { latex: 'a' } }
  const editor = openEditor({
    extensions: [StarterKit, mathInline],
    content: { type: 'doc', content: [{ type: 'paragraph', content: [formula] }] },
  })
  const { container } = show(editor)
  const latex = () => editor.state.doc.nodeAt(1)?.attrs.latex
  const edit = async (keys: string) => {
    await vi.waitFor(() => fireEvent.click(container.querySelector('.math-node > *') as Element, { detail: 2 }))
    await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'))
    await userEvent.keyboard(keys)
  }
  await edit('b + ')
  // Writes the draft into the document while the box stays open. The document gets the trimmed `b
  // +`, but the box keeps its trailing space, as the later `a b + c` shows.
  saveInPlaceDraft(editor)
  expect(latex()).toBe('b +')
  await userEvent.keyboard('c')
  // Stands for another user's change, which puts `a ` in front while the box already holds `b +
  // c`. Saving must contain both.
  act(() => editor.view.dispatch(editor.state.tr.setNodeAttribute(1, 'latex', 'a b +')))
  await userEvent.keyboard('{Enter}')
  expect(latex()).toBe('a b + c')
  await edit('d')
  saveInPlaceDraft(editor)
  expect(latex()).toBe('d')
  // Escape must also take back a draft that was already written, and return to the text from
  // before this edit.
  await userEvent.keyboard('{Escape}')
  expect(latex()).toBe('a b + c')
})

it('continues to undo and redo in the note when an undo has opened an empty formula', async () => {
  // Returning true skips ProseMirror's own scrolling, which measures the layout.
  const editorProps = { handleScrollToSelection: () => true }
  const editor = openEditor({ extensions: [StarterKit, mathInline], content: '<p>end</p>', editorProps })
  show(editor)
  const isOpen = () => vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'))
  editor.commands.insertContentAt(1, { type: 'mathInline', attrs: { latex: '' } })
  act(() => void editor.commands.setNodeSelection(1))
  await isOpen()
  await userEvent.keyboard('a{Enter}')
  const latex = () => editor.state.doc.nodeAt(1)?.attrs.latex
  expect(latex()).toBe('a')
  // Undoes only the text `a`. The formula is empty again, and selecting it opens its box.
  act(() => void editor.chain().undo().setNodeSelection(1).run())
  await isOpen()
  // Nothing was typed in the box, so the key must reach the note's history and undo the insertion.
  // Position 1 then holds plain text, which has no `latex`.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(latex()).toBeUndefined()
  // The first redo inserts the empty formula, the second fills it.
  act(() => void (editor.commands.redo() && editor.commands.redo()))
  expect(latex()).toBe('a')
})

it.each([
  ['by the redo key', () => userEvent.keyboard('{Control>}y{/Control}')],
  ['by the save key', () => userEvent.keyboard('{Control>}s{/Control}')],
  ['by Escape', () => userEvent.keyboard('{Escape}')],
  ['by a click elsewhere', () => act(() => (document.activeElement as HTMLElement).blur())],
])('redoes the text after an undone formula if its empty box is closed %s', async (_, close) => {
  // Without the trailing node, the document holds nothing but what the test puts there.
  const editor = openEditor({
    extensions: [StarterKit.configure({ trailingNode: false }), mathBlock],
    editorProps: { handleScrollToSelection: () => true },
  })
  show(editor)
  const isOpen = () => vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'))
  act(() => void editor.commands.setContent({ type: 'doc', content: [{ type: 'mathBlock', attrs: { latex: '' } }] }))
  act(() => void editor.commands.setNodeSelection(0))
  await isOpen()
  // In a block, Enter alone starts a new line, so saving needs the modifier key.
  await userEvent.keyboard('a{Control>}{Enter}{/Control}')
  await vi.waitFor(() => expect(editor.state.selection.empty).toBe(true))
  act(() => void editor.commands.insertContent('after'))
  const written = editor.getJSON()
  // Takes back the inserted text, then the formula's content, which leaves the node empty and
  // opens its box.
  act(() => void (editor.commands.undo() && editor.commands.undo()))
  await isOpen()
  await close()
  await vi.waitFor(() => expect(document.activeElement).toBe(editor.view.dom))
  act(() => {
    // Redoes until nothing is left. A document change made by closing the box would have emptied
    // the redo history, and the result would differ from `written`.
    while (editor.commands.redo());
  })
  expect(editor.getJSON()).toEqual(written)
})

it('removes an undone, empty formula with the edit after which it cannot be redone', async () => {
  const editor = openEditor({
    extensions: [StarterKit.configure({ trailingNode: false }), mathBlock],
    content: '<p>text</p><p>end</p>',
    editorProps: { handleScrollToSelection: () => true },
  })
  show(editor)
  const isOpen = () => vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'))
  // `<p>text</p>` takes up 6 positions, four letters and two boundaries, so 6 lies between the
  // paragraphs.
  act(() => void editor.commands.insertContentAt(6, { type: 'mathBlock', attrs: { latex: '' } }))
  act(() => void editor.commands.setNodeSelection(6))
  await isOpen()
  await userEvent.keyboard('a{Control>}{Enter}{/Control}')
  await vi.waitFor(() => expect(editor.state.selection.empty).toBe(true))
  act(() => void editor.chain().undo().setNodeSelection(6).run())
  await isOpen()
  act(() => (document.activeElement as HTMLElement).blur())
  // The empty formula stays after the blur, because a redo could still fill it.
  expect(editor.state.doc.child(1).type.name).toBe('mathBlock')
  act(() => void editor.commands.setTextSelection(1))
  // A new edit clears the redo history, so the formula can't be filled any more and goes with the
  // same edit.
  act(() => void editor.commands.insertContentAt(5, ' and more'))
  expect(editor.state.doc.toString()).toBe('doc(paragraph("text and more"), paragraph("end"))')
  // One undo must revert both the typed text and the removal.
  act(() => void editor.commands.undo())
  expect(editor.state.doc.child(1).type.name).toBe('mathBlock')
  // Waits until the restored formula is rendered again before the next edit has to remove it.
  await vi.waitFor(() => expect(document.querySelector('.math-node')).not.toBeNull())
  act(() => void editor.commands.insertContentAt(5, '!'))
  expect(editor.state.doc.toString()).toBe('doc(paragraph("text!"), paragraph("end"))')
})

it('moves the caret after the reference when a footnote is saved', async () => {
  const reference = { type: 'footnoteReference', attrs: { identifier: '1' } }
  const editor = openEditor({
    extensions: [StarterKit.configure({ trailingNode: false }), footnoteReference, footnoteDefinition],
    content: {
      type: 'doc',
      content: [
        { type: 'paragraph', content: [{ type: 'text', text: 'one' }, reference] },
        { type: 'footnoteDefinition', attrs: { identifier: '1', content: '' } },
      ],
    },
  })
  const { container } = show(editor)
  await vi.waitFor(() => fireEvent.click(container.querySelector('.footnote-def') as Element, { detail: 2 }))
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'))
  await userEvent.keyboard('note{Control>}{Enter}{/Control}')
  // `one` fills positions 1 to 4 and the reference 4 to 5, so the caret is right after the
  // reference and not in the definition that was edited.
  await vi.waitFor(() => expect(editor.state.selection.from).toBe(5))
  expect(editor.state.doc.lastChild?.attrs.content).toBe('note')
})

it('does not handle keys and slider events of a video player', async () => {
  const file = { type: 'video', attrs: { src: 'https://example.com/a.mp4', kind: 'file' } }
  const editor = openEditor({ extensions: [StarterKit, video], content: { type: 'doc', content: [file] } })
  const { container } = show(editor)
  // Failing inside the callback makes `waitFor` try again until the player exists, and gives a
  // non-null result.
  const player = await vi.waitFor(() => container.querySelector('video') ?? expect.fail('no player yet'))
  editor.commands.setNodeSelection(0)
  // With a node selected, ProseMirror would replace it by the typed character, here a space, if
  // the key press reached it.
  fireEvent.keyPress(player, { key: ' ', charCode: 32 })
  expect(editor.state.doc.firstChild?.type.name).toBe('video')
  fireEvent.mouseDown(player)
  // `fireEvent` returns false when the default was prevented: a drag that starts in the player
  // must not drag the node.
  expect(fireEvent.dragStart(player.closest('[draggable]') as Element)).toBe(false)
})
