/*
 * Checks that a remote version of a document can be applied without disturbing the local user: the
 * result equals the remote version, while caret, selection and undo history survive. The first
 * group applies handwritten before and after documents to one editor. The second runs real editor
 * commands in one editor and sends its whole document to another as JSON, in both directions.
 * Carets are compared as text with a bar at the caret, so a test doesn't depend on positions that
 * shift with the structure.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { describe, expect, it } from 'vitest'
import { applyRemoteDocument } from './applyRemoteDocument'
import { block, doc, openEditor, outline, p, press, select, type } from './testEditor'

/**
 * The text doubles as the block id unless one is given, so blocks with equal text need explicit
 * ids to stay distinct.
 */
const named = (text: string, id = text) => p(text, { blockId: id })
const item = (text: string) => ({ ...block('listItem', named(text)), attrs: { blockId: `item ${text}` } })
/**
 * The list gets no id here, unlike its items and their lines, so it has to be matched by type and
 * order between its neighbours.
 */
const list = (...texts: string[]) => block('bulletList', ...texts.map(item))
const many = Array.from({ length: 12 }, (_, index) => named(`text ${index}`, `b${index}`))
const marked = (text: string, ...marks: string[]) => ({ type: 'text', text, marks: marks.map((type) => ({ type })) })

/**
 * Shows both ends of the selection, anchor first. Only the text of the surrounding block counts,
 * so a line may become a heading or move into a list and still compare as equal.
 */
function around({ state }: Editor): string[] {
  const { $anchor, $head } = state.selection
  return [$anchor, $head].map(
    ({ parent, parentOffset }) =>
      `${parent.textContent.slice(0, parentOffset)}|${parent.textContent.slice(parentOffset)}`,
  )
}

/** The text around the caret after `applyRemoteDocument` was applied. */
function take(before: JSONContent, after: JSONContent, caret: string) {
  const { editor } = openEditor(before)
  select(editor, caret)
  const next = editor.schema.nodeFromJSON(after)
  editor.view.dispatch(applyRemoteDocument(editor.state, next))
  // Every caret test that uses this helper also proves that the diff arrives at exactly the remote
  // document, attributes and marks included.
  expect(editor.state.doc.toJSON()).toEqual(next.toJSON())
  const { $head } = editor.state.selection
  const text = $head.parent.textContent
  return { editor, at: `${text.slice(0, $head.parentOffset)}|${text.slice($head.parentOffset)}` }
}

describe('a remote change', () => {
  // Replaces blocks by index and keeps the ids of the others, so only the named places differ.
  const changed = (places: Record<number, JSONContent>) => doc(...many.map((one, index) => places[index] ?? one))
  it.each([
    [
      'changes in blocks before and after',
      doc(...many),
      changed({ 1: named('new', 'b1'), 9: named('!', 'b9') }),
      'text 5|',
    ],
    [
      'a block cut above and pasted below',
      doc(...many),
      doc(...many.slice(1, 9), many[0]!, ...many.slice(9)),
      'text 5|',
    ],
    ['the block itself moved', doc(...many), doc(many[5]!, ...many.slice(0, 5), ...many.slice(6)), 'text 5|'],
    ['the block became a heading', doc(...many), changed({ 5: { ...many[5]!, type: 'heading' } }), 'text 5|'],
    ['an item added above in a list', doc(list('a', 'b')), doc(list('new', 'a', 'b')), 'b|'],
    [
      'dividers and lists around',
      doc(list('a'), named('x')),
      doc(block('horizontalRule'), list('a', 'c'), named('x')),
      'x|',
    ],
  ])('keeps the caret: %s', (_, before, after, expected) => {
    // The expected string also tells where to put the caret: without its bar it's the text to
    // select, and the caret goes behind that text.
    expect(take(before, after, expected.replace('|', '')).at).toBe(expected)
  })

  it('changes text on both sides of the caret, and marks', () => {
    const before = { ...named('one two three four five', 'a') }
    const after = {
      ...named('', 'a'),
      content: [
        { type: 'text', text: 'ONE two ' },
        marked('three', 'bold'),
        { type: 'text', text: ' four FIVE and six' },
      ],
    }
    // The caret sits inside the word that turns bold, between one replaced word before it and
    // changed text after it. Replacing the whole line, or the word itself, would put it at risk.
    expect(take(doc(before), doc(after), 'two th').at).toBe('ONE two th|ree four FIVE and six')
  })

  it('keeps the undo history of the user', () => {
    const { editor } = openEditor(doc(...many))
    select(editor, 'text 5')
    type(editor, ' mine')
    // Built from the live editor, so it contains the typed " mine". The remote version replaces
    // the first block and drops the last four, but leaves the typed line untouched.
    const next = [named('above', 'new'), ...editor.getJSON().content.slice(1, 8)]
    editor.view.dispatch(applyRemoteDocument(editor.state, editor.schema.nodeFromJSON(doc(...next))))
    expect(outline(editor)).toContain('text 5 mine')
    editor.commands.undo()
    // The quotes matter: they match only if " mine" is gone from the end of the line.
    expect(outline(editor)).toContain('"text 5"')
    // The remote change is still there, so undo took back only the user's own typing.
    expect(outline(editor)).toMatch(/^paragraph\("above"\), paragraph\("text 1"\)/)
  })

  it('matches a renumbered new footnote by the line that refers to it', () => {
    const note = (identifier: string) => ({ type: 'footnoteDefinition', attrs: { identifier, content: '' } })
    const line = (text: string, identifier?: string) => {
      const reference = { type: 'footnoteReference', attrs: { identifier } }
      return { ...named(text), content: [{ type: 'text', text }, ...(identifier ? [reference] : [])] }
    }
    const { editor } = openEditor(doc(line('a'), line('b', '1'), note('1'), named('end')))
    // Offset of the definition with this number in the current document, or -1. It reads the
    // editor's state, so the same call gives another answer after the dispatch.
    const place = (identifier: string) => {
      let found = -1
      editor.state.doc.forEach(({ type, attrs }, offset) => {
        if (type.name === 'footnoteDefinition' && attrs.identifier === identifier) found = offset
      })
      return found
    }
    const before = place('1')
    // The remote user added a footnote in the line above, so the old note 1 is now note 2.
    // Matching by number alone would pair it with the new note 1.
    const next = doc(line('a', '1'), line('b', '2'), note('1'), note('2'), named('end'))
    const transaction = applyRemoteDocument(editor.state, editor.schema.nodeFromJSON(next))
    const { pos, deleted } = transaction.mapping.mapResult(before)
    editor.view.dispatch(transaction)
    // The old definition has to be mapped to the place of note 2 and not count as deleted, which
    // shows that it was kept and renumbered instead of replaced.
    expect([pos, deleted]).toEqual([place('2'), false])
  })
})

describe('caret and selection stay at the same characters while another user', () => {
  const line = 'golf hotel india'
  const items = block('bulletList', ...['alpha', line, 'mike'].map((text) => block('listItem', p(text))))
  const tasks = block('taskList', ...['alpha', line, 'mike'].map((text) => block('taskItem', p(text))))
  const quote = block('blockquote', p('alpha'), p(line), p('mike'))
  const cells = (...blocks: JSONContent[]) =>
    block('table', block('tableRow', block('tableCell', ...blocks), block('tableCell', p('mike'))))
  // Each row holds a name, the block between "top" and "bottom" at the start, and what the other
  // user does with the caret at the start of the line.
  it.each<[string, JSONContent, (editor: Editor) => unknown]>([
    ['moves it out of a list', items, ({ commands }) => commands.toggleBulletList()],
    [
      'moves it out of a nested list',
      block('bulletList', block('listItem', p('top'), items)),
      ({ commands }) => commands.liftListItem('listItem'),
    ],
    ['makes it an item', p(line), ({ commands }) => commands.toggleBulletList()],
    ['makes it a task', items, ({ commands }) => commands.toggleTaskList()],
    ['ticks it', tasks, ({ commands }) => commands.updateAttributes('taskItem', { checked: true })],
    ['joins it with the item above', items, (editor) => press(editor, 'Backspace')],
    ['moves it out of a quote', quote, ({ commands }) => commands.toggleBlockquote()],
    ['presses Backspace at its start in a quote', quote, (editor) => press(editor, 'Backspace')],
    ['makes it a heading', p(line), ({ commands }) => commands.toggleHeading({ level: 2 })],
    [
      'presses Backspace at its start as a heading',
      { ...p(line), type: 'heading' },
      (editor) => press(editor, 'Backspace'),
    ],
    [
      'makes all lines headings',
      p(line),
      ({ commands }) => commands.selectAll() && commands.toggleHeading({ level: 2 }),
    ],
    ['makes it code', p(line), ({ commands }) => commands.toggleCodeBlock()],
    ['makes it an item in a table', cells(p(line)), ({ commands }) => commands.toggleBulletList()],
    ['moves it out of a list in a table', cells(items), ({ commands }) => commands.toggleBulletList()],
    ['makes its cell a heading', cells(p(line)), ({ commands }) => commands.toggleHeaderRow()],
  ])('%s, and undoes it', (_, before, act) => {
    const { editor: other } = openEditor(doc(p('top'), before, p('bottom')))
    // Starts from the other editor's JSON, so both begin with the same content and attributes.
    const { editor } = openEditor(other.getJSON())
    select(other, 'golf')
    // Goes back over the four letters of "golf" to the start of the line, where Backspace changes
    // the structure instead of deleting a letter.
    other.commands.setTextSelection(other.state.selection.from - 4)
    function send(from: Editor, to: Editor): void {
      const next = to.schema.nodeFromJSON(from.getJSON())
      // Makes sure there is something to apply: a command that did nothing would otherwise let the
      // test pass without checking anything.
      expect(to.state.doc.eq(next)).toBe(false)
      to.view.dispatch(applyRemoteDocument(to.state, next))
    }
    function expectToStay(): void {
      const expected = around(editor)
      act(other)
      send(other, editor)
      expect(around(editor)).toEqual(expected)
      // Sends the reverse change as well, so the line also has to survive the way back into its
      // old surroundings.
      other.commands.undo()
      send(other, editor)
      expect(around(editor)).toEqual(expected)
    }
    select(editor, 'hotel', true)
    expectToStay()
    select(editor, 'hotel')
    type(editor, ', too')
    // The other editor needs the typed text before it acts, or its next version would remove it
    // again. Its undo must then leave that text alone, since received changes aren't part of its
    // history.
    send(editor, other)
    expectToStay()
    act(other)
    send(other, editor)
    // The typing is undone while the other user's change is in place. This works only if the
    // line's text was kept when the blocks around it were replaced, since the undo step has to be
    // mapped through that change.
    editor.commands.undo()
    expect(around(editor)[0]).toBe('golf hotel| india')
  })
})
