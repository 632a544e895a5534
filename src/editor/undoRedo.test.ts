/*
 * These tests check undo and redo in a shared editor when changes by others arrive in between. A
 * typical test edits locally, saves so that the others have the edit, receives their version of
 * the blocks, and then compares the text after each undo and redo. Undo may take back only the
 * writer's own words, and redo has to bring them back around what others added. Blocks carry ids,
 * by which a line is recognized when it comes back changed, and the expected texts separate blocks
 * with ' / '.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { expect, it } from 'vitest'
import { dispatchSearch, replaceAllMatches } from './search/replaceMatches'
import { block, openSharedEditor, p, pWithId, select, type } from './testEditor'

/**
 * The list item and its paragraph need different ids: `item('I')` holds a paragraph 'I' in an item
 * 'item I'.
 */
const item = (text: string, id = text) => ({
  ...block('listItem', pWithId(text, id)),
  attrs: { blockId: `item ${id}` },
})

/** Remote changes of the displayed text. */
type Others = (blocks: JSONContent[]) => JSONContent[]

/**
 * Inserts behind the first occurrence only: `add('we', ' two')` turns 'we all and we all' into 'we
 * two all and we all'. Block ids stay, so the result counts as an edit of the same lines.
 */
const add =
  (behind: string, text: string): Others =>
  (blocks) =>
    JSON.parse(JSON.stringify(blocks).replace(behind, behind + text))

// Each row gives a name, the first block, the local edit, the others' change, and the text after
// undo and after redo.
it.each<[string, JSONContent, (editor: Editor) => void, Others, string, string]>([
  [
    'a sentence',
    pWithId('I'),
    (editor) => type(editor, ' bring the tickets today'),
    add('tickets', ' and food'),
    'I and food',
    'I bring the tickets and food today',
  ],
  [
    'a sentence that others have split',
    block('bulletList', item('I')),
    (editor) => type(editor, ' bring tickets today'),
    () => [block('bulletList', item('I bring', 'I'), item('tickets and food today', 'new'))],
    'I / tickets and food today',
    'I bring / tickets and food today',
  ],
  [
    'several paragraphs',
    pWithId('I'),
    ({ commands }) => commands.insertContentAt(10, [p('one'), p('two'), p('three')]),
    (blocks) => [...add('two', ' and food')(blocks.slice(0, 3)), pWithId('between'), ...blocks.slice(3)],
    'I /  and food / between',
    'I / one / two and food / between / three',
  ],
  [
    'a table',
    pWithId('I'),
    (editor) => {
      // Three rows of two make six cells, read after redo as 'bring food' and five empty blocks.
      editor.commands.insertTable({ rows: 3, cols: 2 })
      type(editor, 'bring')
    },
    add('bring', ' food'),
    'I /  food / ',
    'I / bring food /  /  /  /  / ',
  ],
  [
    'text that replaced older text',
    pWithId('I'),
    (editor) => {
      // With `true` the text itself is selected, so typing replaces it; otherwise the caret goes
      // behind it.
      select(editor, 'I', true)
      type(editor, 'we all bring')
    },
    add('all', ' together'),
    'I together',
    'we all together bring',
  ],
  [
    '"Replace all"',
    pWithId('I and I'),
    (editor) => {
      dispatchSearch(editor, { query: 'I' })
      replaceAllMatches(editor, 'we all')
    },
    add('we', ' two'),
    'we two all and I',
    'we two all and we all',
  ],
])('undoing %s keeps text that others have added since', async (_, before, act, others, undone, redone) => {
  const { editor, readText, save, receive } = openSharedEditor(before)
  select(editor, 'I')
  act(editor)
  await save()
  // The others' change builds on the current blocks, local edit included, without the document's
  // first and last block.
  receive(...others(editor.getJSON().content.slice(1, -1)))
  // The second round shows that a redo leaves the history fit for another undo.
  for (const _time of [1, 2]) {
    editor.commands.undo()
    expect(readText()).toBe(undone)
    editor.commands.redo()
    expect(readText()).toBe(redone)
  }
})

it('redoing a deletion keeps text that others have added after the undo', async () => {
  const { editor, readText, save, receive } = openSharedEditor(pWithId('one'), pWithId('two'), pWithId('three'))
  // From behind the 'o' of 'one' to behind the 't' of 'three': the middle line goes and the
  // remains join.
  editor.commands.deleteRange({ from: 9, to: 19 })
  expect(readText()).toBe('ohree')
  editor.commands.undo()
  await save()
  receive(pWithId('one'), pWithId('two and food', 'two'), pWithId('between'), pWithId('three'))
  editor.commands.redo()
  expect(readText()).toBe('o /  and food / between / hree')
  editor.commands.undo()
  expect(readText()).toBe('one / two and food / between / three')
})

it('undo does not restore text a second time that others have restored already', async () => {
  const { editor, readText, save, receive } = openSharedEditor(pWithId('I bring the tickets', 'I'))
  select(editor, ' the', true)
  editor.commands.deleteSelection()
  await save()
  receive(pWithId('I bring the tickets', 'I'))
  // Inserting the deleted word regardless would give 'I bring the the tickets'.
  editor.commands.undo()
  expect(readText()).toBe('I bring the tickets')
})

it('replacing the text clears the undo history', async () => {
  const { editor, readText, save, receive, sync } = openSharedEditor(pWithId('I bring the tickets', 'I'))
  select(editor, 'I bring the tickets', true)
  type(editor, 'Only this')
  await save()
  sync.discard()
  receive(pWithId('I bring', 'I'))
  expect(editor.can().undo()).toBe(false)
  type(editor, '!')
  // Takes back the '!' alone, as the steps from before the replacement are gone.
  editor.commands.undo()
  expect(readText()).toBe('I bring')
})

it('several undo steps are applied at the right positions after remote changes', async () => {
  const { editor, readText, save, receive } = openSharedEditor(pWithId('I'))
  select(editor, 'I')
  for (const word of [' bring', ' the', ' tickets']) {
    type(editor, word)
    // Ends the undo step here; words typed in quick succession would otherwise merge into one.
    editor.view.dispatch(closeHistory(editor.state.tr))
    await save()
    // The number is the word's length with its space, so the text grows from 'I bring 6' to 'I
    // bring the 4 6' and 'I bring the tickets 8 4 6'.
    receive(...add(word, ` ${word.length}`)(editor.getJSON().content.slice(1, -1)))
    select(editor, word)
  }
  const [undone, redone] = (['undo', 'redo'] as const).map((name) =>
    [1, 2, 3].map(() => editor.commands[name]() && readText()),
  )
  expect(undone).toEqual(['I bring the 8 4 6', 'I bring 8 4 6', 'I 8 4 6'])
  expect(redone).toEqual(['I bring 8 4 6', 'I bring the 8 4 6', 'I bring the tickets 8 4 6'])
})

it.each<[string, (editor: Editor) => void]>([
  ['a heading', ({ commands }) => commands.toggleHeading({ level: 1 })],
  ['a list', ({ commands }) => commands.toggleBulletList()],
  ['an alignment', ({ commands }) => commands.setTextAlign('center')],
])('the caret stays in the line when %s is undone and redone', (_, act) => {
  const { editor } = openSharedEditor(pWithId('one'), pWithId('two'))
  select(editor, 'one')
  act(editor)
  editor.view.dispatch(closeHistory(editor.state.tr))
  type(editor, '!')
  // The first undo removes the '!', and the rest switch the formatting off and on. The '!' never
  // returns, so the caret belongs at offset 3 each time.
  for (const name of ['undo', 'undo', 'redo', 'undo', 'redo'] as const) {
    editor.commands[name]()
    const { $head } = editor.state.selection
    // The name is compared with itself so that a failure shows which command it was.
    expect([name, $head.parent.textContent, $head.parentOffset]).toEqual([name, 'one', 3])
  }
})
