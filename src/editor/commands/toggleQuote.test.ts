/*
 * Toggles a quote twice at different places in a note and compares outlines of the document: the
 * first toggle has to give the listed structure, the second the initial one.
 */
import { expect, it } from 'vitest'
import { block, doc, openEditor, outline, p, select } from '../testEditor'

const item = (...content: Parameters<typeof block>[1][]) => block('listItem', ...content)
/**
 * The second item has two paragraphs because only a later one, "c", can be quoted inside its item;
 * quoting "a" takes the whole list.
 */
const list = block('bulletList', item(p('a')), item(p('b'), p('c')))

it.each([
  ['a line', doc(p('a'), p('b')), 'b', 'paragraph("a"), blockquote(paragraph("b"))'],
  [
    'a list',
    doc(list),
    'a',
    'blockquote(bulletList(listItem(paragraph("a")), listItem(paragraph("b"), paragraph("c"))))',
  ],
  [
    'a later line of a list item',
    doc(list),
    'c',
    'bulletList(listItem(paragraph("a")), listItem(paragraph("b"), blockquote(paragraph("c"))))',
  ],
  [
    'the whole note',
    doc(p('a'), list),
    null,
    'blockquote(paragraph("a"), bulletList(listItem(paragraph("a")), listItem(paragraph("b"), paragraph("c"))))',
  ],
])('quotes %s, and the next time removes the quote', (_, content, place, quoted) => {
  const { editor } = openEditor(content)
  // A null place selects everything, which gives an AllSelection instead of a text selection.
  if (place) select(editor, place)
  else editor.commands.selectAll()
  const before = outline(editor)
  editor.commands.toggleBlockquote()
  expect(outline(editor)).toBe(quoted)
  editor.commands.toggleBlockquote()
  expect(outline(editor)).toBe(before)
})
