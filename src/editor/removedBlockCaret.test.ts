/*
 * Runs whole remote documents through `applyRemoteDocument` while the caret or a selection is in a
 * block that they remove, join or split. A test opens an editor, selects by text, receives one or
 * more later states of the note, and only then types or presses keys. The order matters, because
 * the place to keep is read from the selection as it was before the remote change. A typed `!`,
 * `x` or `y` marks where the caret ended up, and is looked for in the outline or the plain text.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { expect, it } from 'vitest'
import { applyRemoteDocument } from './applyRemoteDocument'
import { block, doc, openEditor, outline, p, press, select, type } from './testEditor'

/**
 * The id defaults to the text. A second argument separates them, so `named('ataken', 'a')` is
 * still block `a`, now holding the joined text.
 */
const named = (text: string, id = text) => p(text, { blockId: id })
const [a, taken, b] = [named('a'), named('taken'), named('b')]

/**
 * `content` is the complete new note, not a change: a block that is left out counts as removed.
 */
function receive(editor: Editor, ...content: JSONContent[]): void {
  editor.view.dispatch(applyRemoteDocument(editor.state, editor.schema.nodeFromJSON(doc(...content))))
}

/** An editor with the caret in a paragraph that another user has just cut. */
function openWithout(before: JSONContent[], after: JSONContent[]): Editor {
  const { editor } = openEditor(doc(...before))
  select(editor, 'tak')
  receive(editor, ...after)
  return editor
}

it('the caret follows its paragraph to where it is pasted, despite other remote changes', () => {
  // An empty paragraph with an id of its own must not attract the caret, even though it stands
  // where `taken` was. The next state removes it and edits `a`, so the waiting position has to be
  // mapped through both changes before `taken` returns at the end. The caret is then back at
  // offset 3, between `tak` and `en`.
  const editor = openWithout([a, taken, b], [a, named('', 'left'), b])
  receive(editor, named('a, too', 'a'), b)
  receive(editor, named('a, too', 'a'), b, taken)
  type(editor, '!')
  expect(outline(editor)).toBe('paragraph("a, too"), paragraph("b"), paragraph("tak!en")')
})

it('but not if the user has moved it or continued typing', () => {
  const editor = openWithout([a, taken, b], [a, b])
  // Selecting replaces the waiting caret, so the return of `taken` no longer moves it and `!`
  // lands after `b`.
  select(editor, 'b')
  receive(editor, a, b, taken)
  type(editor, '!')
  expect(outline(editor)).toBe('paragraph("a"), paragraph("b!"), paragraph("taken")')
})

const item = (text: string) => ({ ...block('listItem', named(text)), attrs: { blockId: `item ${text}` } })
/**
 * The fixed list id makes both states the same list with one item fewer, not two different lists.
 */
const list = (...texts: string[]) => ({ ...block('bulletList', ...texts.map(item)), attrs: { blockId: 'list' } })
const table = (...texts: string[]) => ({
  ...block('table', ...texts.map((text) => block('tableRow', block('tableCell', named(text))))),
  attrs: { blockId: 'table' },
})

// The new text gets whatever its surroundings need: an item with a paragraph in a list, but a
// paragraph after the table where a row was, since no text fits between rows. A note with a single
// empty paragraph takes the caret directly. In the last case `taken over` starts with `tak`, the
// text before the caret, so it counts as the successor and the caret goes to offset 3 in it.
it.each<[string, JSONContent[], JSONContent[], string]>([
  ['between two paragraphs', [a, taken, b], [a, b], 'paragraph("a"), paragraph("xy"), paragraph("b")'],
  ['at the end', [a, taken], [a], 'paragraph("a"), paragraph("xy")'],
  [
    'in a list',
    [list('a', 'taken', 'b')],
    [list('a', 'b')],
    'bulletList(listItem(paragraph("a")), listItem(paragraph("xy")), listItem(paragraph("b")))',
  ],
  [
    'in a table',
    [table('a', 'taken'), b],
    [table('a'), b],
    'table(tableRow(tableCell(paragraph("a")))), paragraph("xy"), paragraph("b")',
  ],
  ['in a note that is empty now', [taken], [named('', 'left')], 'paragraph("xy")'],
  [
    'and its text exists under another id',
    [a, taken, b],
    [a, named('taken over', 'new'), b],
    'paragraph("a"), paragraph("takxyen over"), paragraph("b")',
  ],
])('text typed where a paragraph was removed %s', (_, before, after, expected) => {
  const editor = openWithout(before, after)
  type(editor, 'xy')
  expect(outline(editor)).toBe(expected)
})

// Offsets count from the start of the caret's old paragraph. Appending `taken` to `a` shifts
// offset 3 to 4. Splitting after `ta` turns offset 5 into 3 in the new block `ken`, while a caret
// at 2 stays in the first part even when the split comes after `tak`.
it.each<[string, string, JSONContent[], JSONContent[], string]>([
  ['appended to the one above', 'tak', [a, taken, b], [named('ataken', 'a'), b], 'atak!en / b'],
  ['joined with the one below', 'taken', [a, taken, b], [a, named('takenb', 'taken')], 'a / taken!b'],
  ['split before the caret', 'taken', [taken, b], [named('ta', 'taken'), named('ken', 'n'), b], 'ta / ken! / b'],
  ['split after the caret', 'ta', [taken, b], [named('tak', 'taken'), named('en', 'n'), b], 'ta!k / en / b'],
  ['continued at its end', 'taken', [taken, b], [named('taken, too', 'taken'), b], 'taken, too! / b'],
])('the caret keeps its position in the text when its paragraph is %s', (_, text, before, after, expected) => {
  const { editor } = openEditor(doc(...before))
  select(editor, text)
  receive(editor, ...after)
  type(editor, '!')
  expect(editor.getText({ blockSeparator: ' / ' })).toBe(expected)
})

/**
 * Items are identified by their index, so a joined or split list keeps its first item and only
 * gains or loses later ones.
 */
const sameList = (...items: JSONContent[][]) =>
  block(
    'bulletList',
    ...items.map((lines, index) => ({ ...block('listItem', ...lines), attrs: { blockId: `${index}` } })),
  )

it.each<[string, JSONContent[], JSONContent[][]]>([
  ['joined with the one above', [a, taken, b], [[named('a, too taken!', 'a'), b]]],
  [
    'joined and split again',
    [a, taken, b],
    [
      [named('ataken!', 'a'), b],
      [a, named('taken!', 'taken'), b],
    ],
  ],
  ['split', [taken, b], [[named('ta', 'taken'), named('ken!', 'new'), b]]],
  ['joined with the item above', [sameList([a], [taken])], [[sameList([named('ataken!', 'a')])]]],
  ['split into items', [sameList([taken])], [[sameList([named('ta', 'taken')], [named('ken!', 'new')])]]],
])('typing can be undone after its paragraph was %s', (_, before, states) => {
  const { editor } = openEditor(doc(...before))
  select(editor, 'taken')
  type(editor, '!')
  for (const state of states) receive(editor, ...state)
  // Taken after the remote changes, so undo has to remove just the `!`, wherever it is now, and
  // leave the join or split of the other user in place.
  const text = editor.getText()
  expect(text).toContain('ken!')
  editor.commands.undo()
  expect(editor.getText()).toBe(text.replace('!', ''))
  editor.commands.redo()
  expect(editor.getText()).toBe(text)
})

it('the selection is kept when its paragraph is joined with the one above, or other selected ones are deleted', () => {
  const { editor } = openEditor(doc(a, taken, b))
  // `textContent` drops paragraph borders, so a selection across `a` and `taken` reads `ataken`.
  const selected = () => editor.state.doc.cut(editor.state.selection.from, editor.state.selection.to).textContent
  select(editor, 'ken', true)
  receive(editor, named('ataken', 'a'), b)
  expect(selected()).toBe('ken')
  receive(editor, a, taken, b)
  expect(selected()).toBe('ken')
  editor.commands.setTextSelection({ from: 1, to: editor.state.doc.content.size - 1 })
  receive(editor, a, taken)
  expect(selected()).toBe('ataken')
})

it('keys pressed there do not change adjacent blocks, and undo returns there', () => {
  const editor = openWithout([a, taken, b], [a, b])
  // `true` means that the key was handled. Otherwise the default action could join or delete the
  // neighbours.
  for (const key of ['Backspace', 'Delete']) expect(press(editor, key)).toBe(true)
  expect(outline(editor)).toBe('paragraph("a"), paragraph("b")')
  press(editor, 'Enter')
  type(editor, 'x')
  expect(outline(editor)).toBe('paragraph("a"), paragraph("x"), paragraph("b")')
  // `y` must start a paragraph between `a` and `b` again. A caret that undo had put into a
  // neighbour would add it to that text.
  editor.commands.undo()
  type(editor, 'y')
  expect(outline(editor)).toBe('paragraph("a"), paragraph("y"), paragraph("b")')
})
