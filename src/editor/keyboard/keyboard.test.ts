/*
 * Checks what keys and commands do to a note by driving a real editor and comparing the document
 * as a short outline. A case builds its note from small block helpers, places the selection,
 * presses keys or runs a command, and reads the outline, the attributes or the selection. The Tab
 * cases send a click first, because Tab is left to the browser until the user has clicked or
 * edited the text. Positions given as numbers depend on the exact texts of the note, so changing a
 * text means counting again.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { CellSelection } from '@tiptap/pm/tables'
import { describe, expect, it, vi } from 'vitest'
import { toggleBulletListAndJoin } from '../joinLists'
import { block, doc, openEditor, outline, p, press, select, type } from '../testEditor'

const item = (...content: Parameters<typeof block>[1][]) => block('listItem', ...content)
/**
 * Each argument becomes one item; an array makes a single item with several blocks, such as a text
 * and a nested list.
 */
const list = (type: 'bulletList' | 'taskList', ...items: (JSONContent | JSONContent[])[]) =>
  block(type, ...items.map((content) => block(type === 'taskList' ? 'taskItem' : 'listItem', ...[content].flat())))
const code = (text: string) => block('codeBlock', { type: 'text', text })

/**
 * Stands for the user's click that hands Tab to the editor. The synthetic event doesn't move the
 * caret, so the selection made before stays.
 */
const click = ({ view }: Editor) => view.dom.dispatchEvent(new Event('pointerdown', { bubbles: true }))

describe('Tab', () => {
  it('moves the focus out of a text that the user has not clicked or edited', () => {
    const { editor } = openEditor(doc(block('taskList', block('taskItem', p('a')), block('taskItem', p('b')))))
    // An element outside the page can't take the focus.
    document.body.append(editor.view.dom)
    editor.commands.focus('end')
    // false means that the editor didn't handle the key, so the browser would move the focus.
    expect(press(editor, 'Tab')).toBe(false)
    press(editor, 'c')
    expect(press(editor, 'Tab')).toBe(true)
    // Escape undoes the effect of the edit: Tab belongs to the browser again until the next click
    // or edit.
    press(editor, 'Escape')
    expect(press(editor, 'Tab')).toBe(false)
    // The focus must not move to the checkbox of the next task.
    expect(document.activeElement?.previousElementSibling).toBe(editor.view.dom)
    click(editor)
    expect(press(editor, 'Tab')).toBe(true)
  })

  // The columns after the name are the note, the direction (-1 adds Shift), the expected outline
  // and the expected level of the first block. In code, Tab changes the text itself, so the level
  // stays 0 there.
  it.each([
    ['indents a paragraph', doc(p('a')), 1, 'paragraph("a")', 1],
    ['ignores Shift+Tab in a paragraph without indentation', doc(p('a')), -1, 'paragraph("a")', 0],
    ['indents code with spaces', doc(code('a')), 1, 'codeBlock("a  ")', 0],
    ['removes two spaces', doc(code('a  ')), -1, 'codeBlock("a")', 0],
    ['removes a single space', doc(code('a ')), -1, 'codeBlock("a")', 0],
    ['does not change the line above', doc(code('a\n')), -1, 'codeBlock("a\\n")', 0],
  ])('%s', (_, content, direction, expected, level) => {
    const { editor } = openEditor(content)
    editor.commands.focus('end')
    click(editor)
    press(editor, 'Tab', { shiftKey: direction < 0 })
    expect(outline(editor)).toBe(expected)
    expect(editor.state.doc.firstChild?.attrs.indent).toBe(level)
  })

  it('indents the selected lines of code, and keeps them selected', () => {
    const { editor } = openEditor(doc(code('a\nb\n\n   c\nd')))
    // 4 is behind `b` and 10 is behind `c`, so the selection touches three lines, the middle one
    // blank.
    editor.commands.setTextSelection({ from: 4, to: 10 })
    click(editor)
    press(editor, 'Tab')
    // The blank line gets no spaces, and the line with `c` goes from three to five.
    expect(outline(editor)).toBe('codeBlock("a\\n  b\\n\\n     c\\nd")')
    // The first press takes back the two new spaces. The second finds none before `b` and leaves
    // one of the three before `c`. It reaches both lines only because they have stayed selected.
    for (let times = 0; times < 2; times += 1) press(editor, 'Tab', { shiftKey: true })
    expect(outline(editor)).toBe('codeBlock("a\\nb\\n\\n c\\nd")')
    select(editor, 'd', true)
    press(editor, 'Tab')
    expect(outline(editor)).toBe('codeBlock("a\\nb\\n\\n c\\n  d")')
  })

  it('indents selected code blocks without replacing their text', () => {
    const { editor } = openEditor(doc(code('a'), code('b')))
    editor.commands.selectAll()
    click(editor)
    press(editor, 'Tab')
    // The outline doesn't show levels, so this only proves that the text has survived.
    expect(outline(editor)).toBe('codeBlock("a"), codeBlock("b")')
  })

  it('does not freeze the editor if only blank lines are selected', () => {
    const { editor } = openEditor(doc(p(), p()))
    // An empty paragraph takes two positions, so 1 is inside the first and 3 inside the second.
    editor.commands.setTextSelection({ from: 1, to: 3 })
    click(editor)
    press(editor, 'Tab')
    expect(outline(editor)).toBe('paragraph, paragraph')
  })

  // `b` is the item that moves, by Tab for 1 and Shift+Tab for -1. An item that moves out takes on
  // the kind of the outer list: the bullet becomes a task, and the task a bullet. In the third
  // row, the task `d` and the text `f`, which followed `b`, go below it, so the text keeps its
  // order.
  it.each([
    ['a bullet', 1, 'bulletList(listItem(a, bulletList(listItem(b))))', list('bulletList', p('a'), p('b'))],
    [
      'a bullet below a task',
      -1,
      'taskList(taskItem(a), taskItem(b))',
      list('taskList', [p('a'), list('bulletList', p('b'))]),
    ],
    [
      'a task between others below a bullet',
      -1,
      'bulletList(listItem(a, taskList(taskItem(c))), listItem(b, e, taskList(taskItem(d)), f))',
      list('bulletList', [p('a'), list('taskList', p('c'), [p('b'), p('e')], p('d')), p('f')]),
    ],
    [
      'a task below a bullet',
      1,
      'bulletList(listItem(a), listItem(c, taskList(taskItem(d, taskList(taskItem(b))))))',
      list('bulletList', p('a'), [p('c'), list('taskList', p('d'), p('b'))]),
    ],
  ])('moves %s, not the item around it', (_, direction, expected, content) => {
    const { editor } = openEditor(doc(content))
    select(editor, 'b')
    click(editor)
    press(editor, 'Tab', { shiftKey: direction < 0 })
    // Shortens each one-letter paragraph to its letter, which keeps the expected outlines
    // readable.
    expect(outline(editor).replace(/paragraph\("(\w)"\)/g, '$1')).toBe(expected)
  })

  it('moves selected items of different kinds in one step, not the item around them', () => {
    const tasks = list('taskList', [p('b'), list('bulletList', p('c'))], [p('d'), list('bulletList', p('e'))], p('f'))
    const { editor } = openEditor(doc(list('bulletList', [p('a'), tasks, list('bulletList', p('g'))])))
    const before = outline(editor)
    // Each call of `select` replaces the selection, so the start is remembered before the second
    // call and the range is put together afterwards.
    select(editor, 'c')
    const { from } = editor.state.selection
    select(editor, 'd')
    editor.commands.setTextSelection({ from, to: editor.state.selection.to })
    click(editor)
    press(editor, 'Tab', { shiftKey: true })
    // The outer list had a single item, the one with `a`; two more have come out of the nested
    // list.
    expect(editor.state.doc.firstChild?.childCount).toBe(3)
    // One undo must restore everything, which would fail if the items moved in separate history
    // steps.
    editor.commands.undo()
    expect(outline(editor)).toBe(before)
  })
})

it('the shortcut for the help does nothing else on any keyboard layout', () => {
  const { editor } = openEditor(doc(p('a')))
  // Code 55 is the key with the 7. Together with Shift it yields `/` on some layouts and `&` on
  // others, so the same key has to be told apart by its character.
  const pressSeven = (key: string) => press(editor, key, { keyCode: 55, ctrlKey: true, shiftKey: true })
  pressSeven('/')
  expect(outline(editor)).toBe('paragraph("a")')
  pressSeven('&')
  expect(outline(editor)).toBe('orderedList(listItem(paragraph("a")))')
})

it('Backspace at the start of a block removes its indentation, then the heading', () => {
  const heading = { type: 'heading', attrs: { level: 2, indent: 1 }, content: [{ type: 'text', text: 'a' }] }
  const { editor } = openEditor(doc(heading))
  editor.commands.focus('start')
  press(editor, 'Backspace')
  expect(editor.state.doc.firstChild?.attrs).toMatchObject({ level: 2, indent: 0 })
  press(editor, 'Backspace')
  expect(outline(editor)).toBe('paragraph("a")')
})

// Runs once with a plain paragraph before the footnote and once with a list, where the text ends
// deeper in the document.
it.each([p('a'), list('bulletList', p('a'))])('Delete at the end of the text keeps the footnote below', (last) => {
  const { editor } = openEditor(doc(last, { type: 'footnoteDefinition', attrs: { identifier: '1', content: 'b' } }))
  const before = outline(editor)
  select(editor, 'a')
  // Pressed twice, because a first Delete may merely select the block below, and the second would
  // then remove it.
  press(editor, 'Delete', { keyCode: 46 })
  press(editor, 'Delete', { keyCode: 46 })
  expect(outline(editor)).toBe(before)
})

it('Enter splits a list item, and leaves the list if the item is empty', () => {
  const { editor } = openEditor(doc(block('bulletList', item(p('a')))))
  editor.commands.focus('end')
  press(editor, 'Enter')
  expect(outline(editor)).toBe('bulletList(listItem(paragraph("a")), listItem(paragraph))')
  press(editor, 'Enter')
  expect(outline(editor)).toBe('bulletList(listItem(paragraph("a"))), paragraph')
})

it('Enter on an empty item changes no other list', () => {
  // The same list twice in a row: adjacent bullet lists that were there before must not be joined
  // by leaving the task list.
  const bullets = list('bulletList', p('a'))
  const { editor } = openEditor(doc(bullets, bullets, list('taskList', p('b'), p())))
  editor.commands.focus('end')
  press(editor, 'Enter')
  // Asks for two separate bullet lists at the start and a paragraph at the end, and leaves open
  // what is between them.
  expect(outline(editor)).toMatch(/^bulletList.*, bulletList.*, paragraph$/)
})

it('Enter on an empty bullet below a task begins the next task', () => {
  const { editor } = openEditor(doc(list('taskList', [p('a'), list('bulletList', p('b'), p())])))
  editor.commands.focus('end')
  press(editor, 'Enter')
  expect(outline(editor)).toBe(
    'taskList(taskItem(paragraph("a"), bulletList(listItem(paragraph("b")))), taskItem(paragraph))',
  )
})

it('Enter in code always adds a new line', () => {
  const { editor } = openEditor(doc(code('a')))
  editor.commands.focus('end')
  // More than three times, since Tiptap's code block by default is left with the third Enter at
  // its end.
  for (let times = 0; times < 4; times += 1) press(editor, 'Enter')
  expect(outline(editor)).toBe('codeBlock("a\\n\\n\\n\\n")')
})

it('Enter on a selected image adds a line after it', () => {
  const { editor } = openEditor(doc(block('paragraph', { type: 'image', attrs: { src: '/a.png' } })))
  // The paragraph is at 0, so the image in it is at 1.
  editor.commands.setNodeSelection(1)
  press(editor, 'Enter')
  expect(outline(editor)).toBe('paragraph(image, hardBreak)')
  // The image and the break take one position each, so 3 is behind the break, where typing
  // continues.
  expect(editor.state.selection.from).toBe(3)
})

describe('changeIndent', () => {
  it('moves a code block into the list above, joins the list below, and moves it out again', () => {
    // Hides the outer helper of the same name: here, one text makes a bullet list with one item.
    const list = (text: string) => block('bulletList', item(p(text)))
    const { editor } = openEditor(doc(list('a'), code('xy'), list('b')))
    select(editor, 'x')
    expect(editor.commands.changeIndent(1)).toBe(true)
    expect(outline(editor)).toBe('bulletList(listItem(paragraph("a"), codeBlock("xy")), listItem(paragraph("b")))')
    expect(editor.state.selection.$from.parent.type.name).toBe('codeBlock')
    // Offset 1 is behind the `x`, where the caret was before the move, so it has travelled with
    // the block.
    expect(editor.state.selection.$from.parentOffset).toBe(1)
    expect(editor.commands.changeIndent(-1)).toBe(true)
    // Moving the code out splits the joined list again, which restores the three blocks of the
    // start.
    expect(outline(editor)).toBe(
      'bulletList(listItem(paragraph("a"))), codeBlock("xy"), bulletList(listItem(paragraph("b")))',
    )
  })

  it('changes every selected block, up to eight levels, and nothing in a read-only note', () => {
    const { editor } = openEditor(doc(p('a'), p('b', { indent: 7 }), p('c')))
    editor.commands.selectAll()
    editor.commands.changeIndent(2)
    // 7 + 2 stops at 8, while the other two go from 0 to 2.
    expect(editor.state.doc.children.map((node) => node.attrs.indent)).toEqual([2, 8, 2])
    editor.setEditable(false)
    // All three levels could still be lowered, so only the read-only state can cause this false.
    expect(editor.commands.changeIndent(-1)).toBe(false)
  })
})

it('sets the line height of all blocks in the selection', () => {
  const { editor } = openEditor(doc(p('a'), block('bulletList', item(p('b')))))
  editor.commands.selectAll()
  // Refused values must return false; the list of heights below would also show it if one had been
  // applied.
  expect(['4', '150%', '0.9'].map((value) => editor.commands.setLineHeight(value))).toEqual([false, false, false])
  expect(editor.commands.setLineHeight('1.6')).toBe(true)
  const heights: string[] = []
  editor.state.doc.descendants((node) => {
    if (node.attrs.lineHeight) heights.push(`${node.type.name} ${node.attrs.lineHeight}`)
  })
  // In document order. The list item gets the value along with its paragraph, but the list around
  // it doesn't.
  expect(heights).toEqual(['paragraph 1.6', 'listItem 1.6', 'paragraph 1.6'])
})

it('converting a paragraph between two lists to a list joins all three', () => {
  const list = (text: string) => block('bulletList', item(p(text)))
  const { editor } = openEditor(doc(list('a'), p('b'), list('c')))
  select(editor, 'b')
  toggleBulletListAndJoin(editor)
  // One list is left in the note, and the next line counts its three items.
  expect(editor.state.doc.childCount).toBe(1)
  expect(editor.state.doc.firstChild?.childCount).toBe(3)
})

describe('paragraphs and lists that are selected together', () => {
  // Builds the expected outline of one flat list: `bulletList`, `listItem` and the words `a` and
  // `b` give `bulletList(listItem(paragraph("a")), listItem(paragraph("b")))`.
  const one = (list: string, kind: string, ...words: string[]) =>
    `${list}(${words.map((word) => `${kind}(paragraph("${word}"))`).join(', ')})`
  const mixed = doc(p('a'), block('bulletList', item(p('b')), item(p('c'))), p('d'))

  it.each([
    ['orderedList', 'listItem', (editor: Editor) => editor.commands.toggleOrderedList()],
    ['bulletList', 'listItem', (editor: Editor) => editor.commands.toggleBulletList()],
    ['taskList', 'taskItem', (editor: Editor) => editor.commands.toggleTaskList()],
  ])('become one %s', (list, kind, toggle) => {
    const { editor } = openEditor(mixed)
    editor.commands.selectAll()
    toggle(editor)
    expect(outline(editor)).toBe(one(list, kind, 'a', 'b', 'c', 'd'))
    // The second toggle finds a single list of its own kind and dissolves it, including the items
    // that were in a list from the beginning.
    toggle(editor)
    expect(outline(editor)).toBe('paragraph("a"), paragraph("b"), paragraph("c"), paragraph("d")')
  })

  it('stay selected, and keep their nested blocks', () => {
    const below = block('bulletList', item(p('below')))
    const { editor } = openEditor(
      doc(
        p('before'),
        block('heading', ...(p('first').content ?? [])),
        block('bulletList', item(p('b'), below)),
        p('last'),
        p('after'),
      ),
    )
    // 10 is behind the `f` of `first` and 36 behind the `la` of `last`. Both ends lie within
    // words, and the paragraphs `before` and `after` stay outside.
    editor.commands.setTextSelection({ from: 10, to: 36 })
    const { selection, doc: text } = editor.state
    // Compared as text, because the new list shifts the positions.
    const content = text.textBetween(selection.from, selection.to, ' ')
    editor.commands.toggleOrderedList()
    // The heading becomes a plain paragraph in its item, and the nested list stays a bullet list.
    expect(outline(editor)).toBe(
      'paragraph("before"), orderedList(listItem(paragraph("first")), listItem(paragraph("b"), bulletList(listItem(paragraph("below")))), listItem(paragraph("last"))), paragraph("after")',
    )
    const now = editor.state
    expect(now.doc.textBetween(now.selection.from, now.selection.to, ' ')).toBe(content)
  })
})

it('the blocks of a selected cell become one list', () => {
  const cell = block('tableCell', block('taskList', block('taskItem', p('a'))), p('b'))
  const { editor } = openEditor(doc(block('table', block('tableRow', cell))))
  // The table is at 0 and its row at 1, so 2 is the position of the cell.
  editor.view.dispatch(editor.state.tr.setSelection(CellSelection.create(editor.state.doc, 2)))
  editor.commands.toggleBulletList()
  expect(outline(editor)).toContain('tableCell(bulletList(listItem(paragraph("a")), listItem(paragraph("b"))))')
})

const table = block('table', block('tableRow', block('tableCell', p('one')), block('tableCell', p('two'))))

// The table is the last thing in each note, also inside another block, so the end of the note lies
// in its last cell.
it.each([
  ['a table', table],
  ['a table in a list', block('bulletList', item(p('item'), table))],
  ['a table in a quote', block('blockquote', p('words'), table)],
])('Ctrl+End moves the caret to the end of %s, and Ctrl+Home to the start of the note', (_, last) => {
  const { editor } = openEditor(doc(p('first'), last))
  select(editor, 'first')
  press(editor, 'End', { ctrlKey: true })
  expect(editor.state.selection.$head.parent.textContent).toBe('two')
  // Offset 3 is behind the last letter of `two`.
  expect(editor.state.selection.$head.parentOffset).toBe(3)
  press(editor, 'Home', { ctrlKey: true })
  expect(editor.state.selection.head).toBe(1)
  press(editor, 'End', { ctrlKey: true, shiftKey: true })
  // The space between blocks keeps the text on one line; the dot in the pattern wouldn't match a
  // line break.
  expect(editor.state.doc.textBetween(editor.state.selection.from, editor.state.selection.to, ' ')).toMatch(
    /^first.*two$/,
  )
})

it.each([
  ['a', 'codeBlock("one\\n!two")', 'paragraph("one", hardBreak, "!two")'],
  ['e', 'codeBlock("one\\ntwo!")', 'paragraph("one", hardBreak, "two!")'],
])('on a Mac, Ctrl+%s goes to the edge of the line, not of the block', (key, inCode, inParagraph) => {
  // Ctrl+A and Ctrl+E have this meaning on a Mac only, so the browser has to report that platform.
  vi.spyOn(navigator, 'platform', 'get').mockReturnValue('MacIntel')
  const parts = [{ type: 'text', text: 'one' }, { type: 'hardBreak' }, { type: 'text', text: 'two' }]
  for (const [content, expected] of [
    [code('one\ntwo'), inCode],
    [block('paragraph', ...parts), inParagraph],
  ] as const) {
    const { editor } = openEditor(doc(content))
    // 6 is behind the `t` of `two` in both notes, because a hard break takes one position, just
    // like the newline in code.
    editor.commands.setTextSelection(6)
    press(editor, key, { ctrlKey: true })
    // The typed letter shows where the caret went. After Ctrl+A it must stand before `two`, not
    // before `one`.
    type(editor, '!')
    expect(outline(editor)).toBe(expected)
  }
})
