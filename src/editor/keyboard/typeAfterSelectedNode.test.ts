/*
 * Checks that typing, inserting or pressing a key next to a selected block adds content beside it
 * instead of replacing it or its neighbour. Each test opens an editor on a small document, sets a
 * selection by position, acts, and mostly compares a textual outline of the resulting nodes. The
 * later tests cover the exceptions: deleting a selected block, and selected text that survives
 * typing only after it was explicitly kept.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { expect, it } from 'vitest'
import { insertDivider, insertEmptyMathBlock, insertTableOfSize } from '../commands/insertBlocks'
import type { EditorSession } from '../editorSession'
import { block, doc, openEditor, outline, p, press } from '../testEditor'
import { keepSelectedText } from './formattedSelection'

const formula = { type: 'mathBlock', attrs: { latex: 'x' } }
const footnote = { type: 'footnoteDefinition', attrs: { identifier: '1', content: 'words' } }
const video = { type: 'video', attrs: { src: 'https://a.b/c.mp4', kind: 'file' } }
const inline = { type: 'mathInline', attrs: { latex: 'y' } }

/** Types like the browser: runs the input rules first, then inserts the character. */
function type(editor: Editor, text: string): void {
  // The view state is read anew for each letter, since the one before may have moved the selection
  // or triggered an input rule. With "ab" on a selected block, "a" meets the node selection, but
  // "b" should already meet a caret behind "a".
  for (const letter of text) {
    const { view } = editor
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(letter, from, to)
    // The first handler that returns true has dealt with the letter. The plain insertion is
    // dispatched only if none does, and it is built at that moment from the current state.
    if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, letter, insert))) view.dispatch(insert())
  }
}

// Each row holds a title, the content, the position of the node to select and the expected
// outline. Blocks that open the note are at 0; the inline formula is at 1, because its paragraph's
// opening takes up position 0.
it.each<[string, JSONContent[], number, string]>([
  ['a formula at the end of the note', [formula], 0, 'mathBlock, paragraph("ab")'],
  ['a footnote before a video', [footnote, video], 0, 'footnoteDefinition, paragraph("ab"), video'],
  ['a video before an empty line', [video, p()], 0, 'video, paragraph("ab")'],
  ['a video before other text', [video, p('c')], 0, 'video, paragraph("ab"), paragraph("c")'],
  ['an inline formula', [block('paragraph', inline)], 1, 'paragraph(mathInline, "ab")'],
])('text typed while %s is selected is added after it', (_, content, position, expected) => {
  const { editor } = openEditor(doc(...content))
  editor.commands.setNodeSelection(position)
  type(editor, 'ab')
  expect(outline(editor)).toBe(expected)
})

it.each([
  ['$$', 'mathBlock'],
  ['![[note:01234567-89ab-cdef-0123-456789abcdef#blk:a]] ', 'blockEmbed'],
])('typing %s above a footnote does not replace the footnote, nor does the next character', (typed, name) => {
  const { editor } = openEditor(doc(p(), footnote))
  editor.commands.setTextSelection(1)
  // The extra "x" shows where the caret ended up: it must land in a new paragraph between the
  // inserted block and the footnote.
  type(editor, `${typed}x`)
  expect(outline(editor)).toBe(`${name}, paragraph("x"), footnoteDefinition`)
})

it.each([
  ['a divider', insertDivider, 'horizontalRule, paragraph("x"), mathBlock'],
  ['a formula', insertEmptyMathBlock, 'mathBlock, paragraph("x"), mathBlock'],
])('inserting %s above a formula does not replace the formula', (_, insert, expected) => {
  const { editor, session } = openEditor(doc(p(), formula))
  editor.commands.setTextSelection(1)
  insert(session)
  type(editor, 'x')
  expect(outline(editor)).toBe(expected)
})

it.each([
  ['a divider', insertDivider, 'horizontalRule'],
  ['a formula', insertEmptyMathBlock, 'mathBlock'],
  ['a table', (session: EditorSession) => insertTableOfSize(session, 1, 1), 'table'],
])('inserting %s keeps the selected text', (_, insert, name) => {
  const { editor, session } = openEditor(doc(p('one'), p('two')))
  // Positions 1 to 4 span exactly "one" in the first paragraph.
  editor.commands.setTextSelection({ from: 1, to: 4 })
  insert(session)
  expect(outline(editor)).toMatch(`paragraph("one"), ${name}`)
  editor.commands.selectAll()
  insert(session)
  // With everything selected, only the survival of both texts in their order is checked, not where
  // the new block goes.
  expect(outline(editor)).toMatch(/"one".*"two"/)
})

it('inserts a formula above a divider that begins the note', () => {
  const { editor, session } = openEditor(doc({ type: 'horizontalRule' }))
  // A divider holds no text, so a gap cursor at position 0 stands for the place above it.
  editor.view.dispatch(editor.state.tr.setSelection(new GapCursor(editor.state.doc.resolve(0))))
  insertEmptyMathBlock(session)
  expect(outline(editor)).toBe('mathBlock, paragraph, horizontalRule')
})

it('a letter typed after Backspace behind a table keeps the table', () => {
  const cell = { type: 'tableCell', content: [p('a')] }
  const { editor } = openEditor(doc({ type: 'table', content: [{ type: 'tableRow', content: [cell] }] }, p('b')))
  // The last paragraph is 3 positions long, so the document size minus 2 is the caret position
  // just before "b", directly behind the table.
  editor.commands.setTextSelection(editor.state.doc.content.size - 2)
  press(editor, 'Backspace')
  type(editor, 'x')
  expect(outline(editor)).toMatch(/^table.*"a".*, paragraph\("x"\), paragraph\("b"\)$/)
})

it('a table inserted while a block is selected is added after it', () => {
  const { editor, session } = openEditor(doc(footnote))
  editor.commands.setNodeSelection(0)
  insertTableOfSize(session, 1, 1)
  expect(outline(editor)).toMatch(/^footnoteDefinition, table/)
})

const send = (editor: Editor, event: Event) => editor.view.dom.dispatchEvent(event)

// The rows reach the document by different routes, a DOM event and editor commands, yet all must
// give the same structure.
it.each<[string, (editor: Editor) => unknown]>([
  [
    'dictated text',
    (editor) => send(editor, new InputEvent('beforeinput', { inputType: 'insertText', data: 'x', cancelable: true })),
  ],
  ['a line break', (editor) => editor.commands.setHardBreak()],
  ['a command', (editor) => editor.commands.insertContent('x')],
  ['an image', (editor) => editor.commands.insertContent({ type: 'image', attrs: { src: '/a.png' } })],
])('%s inserted on a selected block is added after it, and does not replace the next one', (_, write) => {
  const { editor } = openEditor(doc({ type: 'horizontalRule' }, formula))
  editor.commands.setNodeSelection(0)
  write(editor)
  expect(outline(editor)).toMatch(/^horizontalRule, paragraph\((?:"x"|hardBreak|image)\), mathBlock$/)
  // A single undo must remove both the added paragraph and its content.
  editor.commands.undo()
  expect(outline(editor)).toBe('horizontalRule, mathBlock')
})

it('a selected block is changed only by deleting, moving or editing it', () => {
  const { editor } = openEditor(doc(formula, p('a')))
  editor.commands.setNodeSelection(0)
  editor.commands.updateAttributes('mathBlock', { latex: 'z' })
  expect(outline(editor)).toBe('mathBlock, paragraph("a")')
  // Phones may send this key first.
  press(editor, 'Unidentified', { keyCode: 229 })
  // Backspace removes the formula only if it is still selected, so this also proves that the key
  // before it left the selection alone.
  press(editor, 'Backspace')
  expect(outline(editor)).toBe('paragraph("a")')
})

it('only the press of a toolbar button keeps selected text, until something else is selected or formatted', () => {
  const { editor } = openEditor(doc(p('one two')))
  const selectTwo = () => editor.commands.setTextSelection({ from: 5, to: 8 })
  selectTwo()
  type(editor, 'a')
  editor.commands.undo()
  // Undo brings back "two" along with its selection, so typing replaces it. Had the text been
  // kept, the result would be "one twotwo".
  type(editor, 'two')
  expect(editor.getText()).toBe('one two')
  selectTwo()
  editor.commands.toggleBold()
  keepSelectedText(editor.view)
  // Once the text is kept, Enter splits behind the bold word instead of deleting it, and the next
  // letter starts the new paragraph without bold.
  press(editor, 'Enter')
  type(editor, 'a')
  expect(outline(editor)).toBe('paragraph("one ", bold("two")), paragraph("a")')
  // Selecting again and formatting each end the protection. "new" is as long as "two", so
  // positions 5 to 8 still cover the last word in the second round.
  for (const replace of [selectTwo, () => editor.commands.toggleItalic()]) {
    selectTwo()
    keepSelectedText(editor.view)
    replace()
    type(editor, 'new')
    expect(editor.getText()).toMatch(/^one new\n/)
  }
})

it('colours that a browser extension changes in the page are no edits', async () => {
  const marks = [{ type: 'textStyle', attrs: { color: '#ff0000' } }]
  const { editor } = openEditor(doc(block('paragraph', { type: 'text', text: 'red', marks })))
  const word = editor.view.dom.querySelector('span') as HTMLElement
  word.style.color = 'pink'
  // DOM mutations are reported asynchronously, so the wait gives the editor time to react to the
  // changed style before the check.
  await new Promise((resolve) => setTimeout(resolve, 50))
  // The browser writes #ff0000 as rgb(255, 0, 0). Pink here would mean that the page's change had
  // been read into the document.
  expect(editor.getHTML()).toContain('rgb(255, 0, 0)')
})
