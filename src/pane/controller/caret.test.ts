/*
 * Checks that typing continues at the same place when a note is converted between Markdown and
 * rich text under the user's hands. Each case mounts an editor with the caret at "‸", captures the
 * caret, types while no editor is ready, and then mounts one of the other format. Editors must be
 * registered, since `captureCaret` and the typing buffer find them through that registry.
 */
import { Selection } from '@tiptap/pm/state'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import type { Note } from '@/api/records'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { type MountedEditor, registerEditor } from '@/editor/focusedEditor'
import { openEditor } from '@/editor/testEditor'
import { createLocalTextSource, createMarkdownView } from '@/markdown/source/createView'
import { captureCaret } from './caret'

// Editors scroll to the caret, but jsdom has no layout.
beforeAll(() => {
  const getBoundingClientRect = () => new DOMRect()
  Object.assign(Range.prototype, { getBoundingClientRect, getClientRects: () => [getBoundingClientRect()] })
})

type Format = 'markdown' | 'tiptap-json'

/**
 * `leave` also runs when the test finishes, so it gets called twice for an editor that the test
 * has already removed.
 */
function enter(editor: Partial<MountedEditor>, root: HTMLElement): () => void {
  const leave = registerEditor(editor, { ...editor, root, noteId: 'n1' } as MountedEditor)
  onTestFinished(leave)
  return leave
}

/** The editor's text with "‸" at the caret. */
function open(format: Format, text: string, isWritable = true) {
  if (format === 'markdown') {
    const shown = { parent: document.body, editable: isWritable, isDark: false, placeholder: '', extensions: [] }
    const view = createMarkdownView({ ...shown, source: createLocalTextSource(text.replace('‸', '')) })
    onTestFinished(() => view.destroy())
    // Text without the mark gives -1, which becomes 0: the caret is at the start.
    view.dispatch({ selection: { anchor: Math.max(0, text.indexOf('‸')) } })
    const leave = enter({ kind: 'markdown', view }, view.contentDOM)
    return { root: view.contentDOM, leave, read: () => view.state.doc.toString() }
  }
  // The mark is removed only after the conversion, because Markdown can't express an empty
  // paragraph and the caret's place would vanish.
  const { content } = buildConvertedNoteContent(text, '', 'tiptap-json', 'markdown')
  const { editor } = openEditor(content, isWritable)
  const { view } = editor
  document.body.append(view.dom)
  view.state.doc.descendants((node, position) => {
    // In "one tw‸o" the text node starts at position 1 and the mark has index 6, so positions 7 to
    // 8 are deleted and the caret is put at 7.
    const at = position + (node.text?.indexOf('‸') ?? -1)
    if (!node.text?.includes('‸')) return
    const transaction = view.state.tr.delete(at, at + 1)
    view.dispatch(transaction.setSelection(Selection.near(transaction.doc.resolve(at))))
  })
  const putCaret = (position: number) => void editor.commands.setTextSelection(position)
  const leave = enter({ kind: 'tiptap', view, putCaret }, view.dom)
  // Both formats are read back as Markdown, so one expected text serves both directions.
  const read = () => buildConvertedNoteContent(JSON.stringify(view.state.doc), '', 'markdown', 'tiptap-json').content
  return { root: view.dom, leave, read }
}

const other = (format: Format): Format => (format === 'markdown' ? 'tiptap-json' : 'markdown')

/**
 * Each place has a name, the text with the caret, the keys and the expected Markdown. A string of
 * keys is typed character by character.
 */
const places = [
  ['in a word', 'one tw‸o\n\nthree', 'X', 'one twXo\n\nthree'],
  ['between two words', 'one ‸two', 'X ', 'one X two'],
  ['after a space', 'one ‸\n\ntwo', 'X', 'one X\n\ntwo'],
  ['at the start of a line', 'one\n\n‸two', 'X', 'one\n\nXtwo'],
  ['in a new paragraph', 'one\n\n‸\n\ntwo', 'X', 'one\n\nX\n\ntwo'],
  ['in a new list item', '1. one\n2. ‸\n\ntwo', 'X', '1. one\n2. X\n\ntwo'],
  ['below a table', '| one |\n| --- |\n| two |\n\n‸\n\nthree', 'X', '| one |\n| --- |\n| two |\n\nX\n\nthree'],
  ['below a footnote', 'one\n\ntwo[^1]\n\n[^1]: note\n\n‸', 'X', 'one\n\ntwo[^1]\n\n[^1]: note\n\nX'],
  ['with Backspace and Enter', 'one two‸', ['Backspace', 'Backspace', 'X', 'Enter', 'Y'], 'one tX\n\nY'],
] as const

it.each((['markdown', 'tiptap-json'] as const).flatMap((format) => places.map((place) => [format, ...place] as const)))(
  'after a conversion from %s, typing continues %s',
  async (format, _, text, keys, expected) => {
    const note = { id: 'n1', contentFormat: format, content: '' } as Note
    const session = { noteId: 'n1', note, isShown: true, isAttached: true, flags: { isConverting: false } }
    const before = open(format, text)
    before.root.focus()
    const writeOn = captureCaret(session)
    // Changed before `writeOn` runs, since the buffer waits for an editor that fits the note's
    // current format.
    note.contentFormat = other(format)
    writeOn?.()
    for (const key of keys) {
      const field = document.activeElement as HTMLTextAreaElement
      field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
      // Synthetic key events don't edit a field, so characters and line breaks are added by hand.
      // Backspace adds nothing and has to be picked up from its keydown event.
      if (key !== 'Backspace') field.value += key === 'Enter' ? '\n' : key
    }
    before.leave()
    const saved = buildConvertedNoteContent(before.read(), '', 'markdown', 'markdown').content
    // Stands for the read-only mirror in another pane. It is registered first, so the focus check
    // below fails unless it is skipped.
    open(other(format), saved, false)
    const { root, read } = open(other(format), saved)
    await vi.waitFor(() => expect(document.activeElement).toBe(root))
    // Runs of line breaks count as one, so the number of blank lines between blocks isn't
    // compared.
    expect(read().trim().replace(/\n+/g, '\n')).toBe(expected.replace(/\n+/g, '\n'))
  },
)
