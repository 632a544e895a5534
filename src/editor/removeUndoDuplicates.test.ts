/*
 * Checks that undo and redo neither insert a line twice nor lose text after others have restored
 * or edited it. The usual course is a local change, `save()`, `receive()` with the blocks as
 * others have left them, then undo and a look at `readText()`, which joins the lines with slashes.
 * `closeHistory` between two local changes makes them separate undo steps. The documents have an
 * extra block at each end, which `readText()` leaves out and which shifts positions: the first
 * given block starts at 7.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { beforeEach, expect, it } from 'vitest'
import { clearCut, restoreCutIds } from './cutLines'
import { block, openSharedEditor, press, pWithId, select, type } from './testEditor'

// The record of cut lines lives outside the editor, so a cut in one test would otherwise reach the
// next.
beforeEach(clearCut)

const item = (text: string) => ({ ...block('listItem', pWithId(text)), attrs: { blockId: `item ${text}` } })
const list = (...texts: string[]) => block('bulletList', ...texts.map(item))
const row = (...texts: string[]) => block('tableRow', ...texts.map((text) => block('tableCell', pWithId(text))))
/**
 * The fixed id makes a received table count as the same block as the local one.
 */
const table = (...rows: JSONContent[]) => ({ ...block('table', ...rows), attrs: { blockId: 'table' } })

/**
 * Collects the start and end of each matching text, then uses the first start and the last end, so
 * one line and a span of lines work alike.
 */
function remove(editor: Editor, first: string, last = first): void {
  const places: number[] = []
  editor.state.doc.descendants((node, position) => {
    if (node.isText && (node.text === first || node.text === last)) places.push(position, position + node.nodeSize)
  })
  const [from = 0, to = 0] = [places[0], places.at(-1)]
  // One position more on each side takes in the paragraph's own tokens: for `b` in `abc`, the text
  // at 11 to 12 gives the range 10 to 13.
  editor.commands.deleteRange({ from: from - 1, to: to + 1 })
}

/** Extends the selection to the start of the next line. */
function selectLineBreak({ commands, state: { selection } }: Editor): void {
  // The 2 positions are the closing token of this paragraph and the opening token of the next.
  commands.setTextSelection({ from: selection.from, to: selection.to + 2 })
}

const abc = [pWithId('a'), pWithId('b'), pWithId('c')]
/**
 * What others have made of line `b`: a new text under the same id.
 */
const later = pWithId('b, later', 'b')

// Each case gives its name, the blocks before, the deletion, the blocks as others return them and
// the text after undo. In the case of the moved paragraph, `a` comes back before `c`, but `b,
// later` stays at the end, where others have put it.
it.each<[string, JSONContent[], (editor: Editor) => unknown, JSONContent[], string]>([
  ['a paragraph', abc, (editor) => remove(editor, 'b'), [pWithId('a'), later, pWithId('c')], 'a / b, later / c'],
  ['one of several paragraphs', abc, (editor) => remove(editor, 'a', 'c'), [later], 'a / b, later / c'],
  [
    'a paragraph that was moved',
    abc,
    (editor) => remove(editor, 'a', 'b'),
    [pWithId('c'), pWithId('new'), later],
    'a / c / new / b, later',
  ],
  [
    'an item of a list',
    [list('a', 'b', 'c')],
    (editor) => editor.commands.deleteRange({ from: 5, to: 22 }),
    [{ ...list('b'), content: [{ ...item('b'), content: [later] }] }],
    'a / b, later / c',
  ],
  [
    'a table',
    [table(row('a', 'b'), row('c', 'd'))],
    ({ commands }) => commands.deleteTable(),
    [table({ ...row('a'), content: [...row('a').content!, block('tableCell', later)] }, row('c', 'd'))],
    'a / b, later / c / d',
  ],
  [
    'a row',
    [table(row('a', 'b'), row('c', 'd'))],
    ({ commands }) => commands.deleteRow(),
    [table({ ...row('a'), content: [...row('a').content!, block('tableCell', later)] }, row('c', 'd'))],
    'a / b, later / c / d',
  ],
  [
    'a column',
    [table(row('a', 'b'), row('c', 'd'))],
    ({ commands }) => commands.deleteColumn(),
    [table({ ...row('a'), content: [...row('a').content!, block('tableCell', later)] }, row('c', 'd'))],
    'a / b, later / c / d',
  ],
])(
  'undoing the deletion of %s that was restored with remote changes does not duplicate it',
  async (_, before, act, back, expected) => {
    const { editor, readText, save, receive } = openSharedEditor(...before)
    select(editor, 'b')
    act(editor)
    // Makes sure that the deletion took the whole line, as otherwise undo would have nothing to
    // duplicate.
    expect(readText()).not.toContain('b')
    await save()
    receive(...back)
    // The second round checks that redo leaves a state from which undo gives the same text again.
    for (const _time of [1, 2]) {
      editor.commands.undo()
      expect(readText()).toBe(expected)
      editor.commands.redo()
    }
  },
)

// The first Backspace deletes the selected text, the second the empty line that is left. The other
// two cases remove text and line break in one step.
it.each<[string, (editor: Editor) => unknown]>([
  ['Backspace twice', (editor) => [press(editor, 'Backspace'), press(editor, 'Backspace')]],
  ['Shift+Down and Delete', (editor) => [selectLineBreak(editor), press(editor, 'Delete')]],
  [
    'Shift+Down and Ctrl+X',
    (editor) => {
      selectLineBreak(editor)
      // ProseMirror marks a real cut with the same `uiEvent`.
      editor.view.dispatch(editor.state.tr.deleteSelection().setMeta('uiEvent', 'cut'))
    },
  ],
])(
  'undoing two deletions of a line by %s does not duplicate it if others had restored it in between',
  async (_, act) => {
    const { editor, readText, save, receive } = openSharedEditor(...abc)
    // The line is deleted once as `b` and, after others have restored it, again as `b, later`.
    for (const text of ['b', 'b, later']) {
      select(editor, text, true)
      act(editor)
      expect(readText()).toBe('a / c')
      await save()
      if (text === 'b') receive(pWithId('a'), later, pWithId('c'))
      editor.view.dispatch(closeHistory(editor.state.tr))
    }
    // The first undo brings back `b, later`. The second would insert `b` beside it, so both must
    // be merged into one line.
    editor.commands.undo()
    editor.commands.undo()
    expect(readText()).toBe('a / b, later / c')
  },
)

it('with text that had not been sent to others when it was deleted', async () => {
  const { editor, readText, save, receive } = openSharedEditor(table(row('a', 'b')))
  select(editor, 'a')
  type(editor, ' mine')
  editor.view.dispatch(closeHistory(editor.state.tr))
  editor.commands.deleteTable()
  await save()
  receive(table({ ...row('a'), content: [...row('a').content!, block('tableCell', later)] }))
  editor.commands.undo()
  // The received table has only `a` in its first cell, but the words typed before the deletion
  // must survive. Undo reverts just the deletion, not the typing.
  expect(readText()).toBe('a mine / b, later')
})

it('with a word that was corrected just before Backspace deleted the line', async () => {
  const { editor, readText, save, receive } = openSharedEditor(pWithId('we meet here', 'b'))
  select(editor, 'here', true)
  type(editor, 'outside')
  editor.view.dispatch(closeHistory(editor.state.tr))
  select(editor, 'we meet outside', true)
  press(editor, 'Backspace')
  press(editor, 'Backspace')
  await save()
  receive(pWithId('today we meet here', 'b'))
  editor.commands.undo()
  // Both changes to the shared text `we meet here` are merged: `outside` from this user and
  // `today` from the others.
  expect(readText()).toBe('today we meet outside')
})

it('undoing a paste and the cut before it restores the line, beside what others have added to it', async () => {
  const { editor, readText, save, receive } = openSharedEditor(...abc)
  const { view } = editor
  select(editor, 'b')
  editor.commands.toggleTaskList()
  view.dispatch(closeHistory(view.state.tr))
  select(editor, 'b', true)
  selectLineBreak(editor)
  const slice = view.state.selection.content()
  view.dispatch(view.state.tr.deleteSelection().setMeta('uiEvent', 'cut'))
  view.dispatch(closeHistory(view.state.tr))
  select(editor, 'end')
  // From the end of the text `end` back to its start, so that the paste goes in front of it.
  editor.commands.setTextSelection(view.state.selection.from - 3)
  const { tr, selection } = view.state
  tr.replaceSelection(slice)
  // Does by hand what a paste does: the ids are restored in the same transaction, given the
  // selection from before the paste.
  restoreCutIds('n1', tr, selection)
  view.dispatch(tr)
  expect(readText()).toBe('a / c / b')
  await save()
  // Without the extra blocks at both ends, as `receive` takes only what lies between them.
  const pasted = JSON.stringify(editor.getJSON().content?.slice(1, -1))
  receive(...JSON.parse(pasted.replace('"text":"b"', '"text":"later b"')))
  editor.commands.undo()
  editor.commands.undo()
  // Undoing the cut returns `b` to its old place. The word added to the pasted copy stays behind
  // as a line of its own.
  expect(readText()).toMatch(/^a \/ b \/ c \/ later/)
})

it('changes of others are kept when undo removes the empty cell in which they were restored', async () => {
  const { editor, readText, save, receive } = openSharedEditor(table(row('a', 'b'), row('c', 'd')))
  remove(editor, 'a', 'b')
  await save()
  const left = editor.getJSON().content[1] as JSONContent
  // Others put the line back into the first cell, below the empty paragraph that the deletion has
  // left there.
  left.content?.[0]?.content?.[0]?.content?.push(pWithId('a, later', 'a'))
  receive(left)
  // The first empty text is that paragraph, the second is the other emptied cell.
  expect(readText()).toBe(' / a, later /  / c / d')
  editor.commands.undo()
  expect(readText()).toBe('a, later / b / c / d')
})

it('repeated undo restores cut lines around a line that others are editing', async () => {
  const { editor, readText, save, receive } = openSharedEditor(...abc)
  // Position 8 is the start of the text `a` and 12 the end of `b`, so the cut leaves one empty
  // paragraph, which is `left` below.
  editor.commands.setTextSelection({ from: 8, to: 12 })
  editor.view.dispatch(editor.state.tr.deleteSelection().setMeta('uiEvent', 'cut'))
  await save()
  const left = editor.getJSON().content[1] as JSONContent
  receive(left, pWithId('a, later', 'a'), pWithId('c'))
  expect(readText()).toBe(' / a, later / c')
  for (const _time of [1, 2]) {
    editor.commands.undo()
    expect(readText()).toBe('a, later / b / c')
    editor.commands.redo()
  }
})

// The drag deletes `b` at 10 to 13. Then `c` takes up these positions, so inserting at 13 puts `b`
// behind it: a / c / b.
it.each<[string, JSONContent[], (editor: Editor) => unknown]>([
  ['dragging a line', abc, ({ view, state: { tr, doc } }) => view.dispatch(tr.delete(10, 13).insert(13, doc.child(2)))],
  ['turning a list into tasks', [list('a', 'b', 'c')], ({ commands }) => commands.toggleTaskList()],
])('undoing and redoing %s keeps its text and what others have added to it', async (_, before, act) => {
  const { editor, readText, save, receive } = openSharedEditor(...before)
  select(editor, 'b')
  act(editor)
  await save()
  const moved = JSON.stringify(editor.getJSON().content?.slice(1, -1))
  receive(...JSON.parse(moved.replace('"text":"b"', '"text":"b, later"')))
  // The order after the change differs between the cases, so redo is compared with what was there
  // before the first undo.
  const text = readText()
  for (const _time of [1, 2]) {
    editor.commands.undo()
    expect(readText()).toBe('a / b, later / c')
    editor.commands.redo()
    expect(readText()).toBe(text)
  }
})

it('undoing that a list was turned into tasks and back keeps what others have written in between', async () => {
  const { editor, readText, save, receive } = openSharedEditor(list('a', 'b', 'c'))
  select(editor, 'b')
  editor.commands.toggleTaskList()
  await save()
  const tasks = JSON.stringify(editor.getJSON().content?.slice(1, -1))
  receive(...JSON.parse(tasks.replace('"text":"b"', '"text":"b, later"')))
  // Keeps the two conversions apart, so that each undo below reverts one of them.
  editor.view.dispatch(closeHistory(editor.state.tr))
  editor.commands.toggleBulletList()
  editor.commands.undo()
  editor.commands.undo()
  expect(readText()).toBe('a / b, later / c')
})

it('undoing an edit of a moved line and at once the move keeps what others have added to the line', async () => {
  const { editor, readText, save, receive } = openSharedEditor(...abc)
  const { view } = editor
  const { tr, doc } = view.state
  view.dispatch(tr.delete(10, 13).insert(13, doc.child(2)))
  view.dispatch(closeHistory(view.state.tr))
  select(editor, 'b')
  type(editor, ' mine')
  await save()
  receive(pWithId('a'), pWithId('c'), pWithId('b mine, later', 'b'))
  editor.commands.undo()
  editor.commands.undo()
  // The first undo takes back only ` mine`, the second the move; `, later` came from others and
  // must survive both.
  expect(readText()).toBe('a / b, later / c')
})

it('undoing a drag restores its lines, even if one of them was cut since', () => {
  const { editor, readText } = openSharedEditor(pWithId('one'), pWithId('two'), pWithId('three'))
  const { view } = editor
  const { tr, doc } = view.state
  // From behind the `o` of `one` to the end of `two`, 7 positions in all.
  tr.delete(9, 16)
  // 18 is the start of the text `three` in the old document; after the deletion it is at 11.
  const target = tr.mapping.map(18)
  view.dispatch(closeHistory(tr.replaceRange(target, target, doc.slice(9, 16))))
  // The dragged piece is open at both ends, so `two` joins the line it was dropped on.
  expect(readText()).toBe('o / ne / twothree')
  select(editor, 'twothree', true)
  // The cut removes text from two original lines at once, so undo has to bring back the joined
  // line before it can take the drag apart.
  view.dispatch(closeHistory(view.state.tr.deleteSelection().setMeta('uiEvent', 'cut')))
  editor.commands.undo()
  editor.commands.undo()
  expect(readText()).toBe('one / two / three')
})
