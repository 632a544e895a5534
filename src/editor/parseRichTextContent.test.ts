/*
 * Opens content in an editor and compares the resulting document, written as a compact outline,
 * with the expected one. The table covers stored JSON, HTML, Markdown and broken input; the other
 * tests check attributes that the outline doesn't show.
 */
import { expect, it, vi } from 'vitest'
import { block, doc, openEditor, outline, p } from './testEditor'

// Truncated JSON must appear character for character: it starts with a brace, so it skips the
// Markdown conversion and becomes plain text.
it.each([
  ['nothing', '', 'paragraph'],
  ['an empty document', '{"type":"doc","content":[]}', 'paragraph'],
  ['an empty text node', JSON.stringify(doc(block('paragraph', { type: 'text', text: '' }))), 'paragraph'],
  ['a stored document', JSON.stringify(doc(p('a'))), 'paragraph("a")'],
  ['a node by itself', JSON.stringify(p('a')), 'paragraph("a")'],
  [
    'block images',
    JSON.stringify(doc({ type: 'image', attrs: { src: 'a' } }, p('b'))),
    'paragraph(image), paragraph("b")',
  ],
  ['an unknown block', JSON.stringify(doc({ type: 'callout', content: [p('kept')] })), 'paragraph("kept")'],
  ['HTML', '<h2>a</h2><p><b>b</b></p>', 'heading("a"), paragraph(bold("b"))'],
  ['Markdown', '# a\n\n- b', 'heading("a"), bulletList(listItem(paragraph("b")))'],
  ['truncated JSON', '{"type":"doc","content":[{"ty', 'paragraph("{\\"type\\":\\"doc\\",\\"content\\":[{\\"ty")'],
])('shows %s', (_, content, expected) => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(outline(openEditor(content).editor)).toBe(expected)
})

it('blocks keep indentation and line height in a document with unknown nodes', () => {
  // The unknown mark makes the strict parse fail. Unknown types must be dropped before the
  // conversion through HTML is tried, since that one loses some block attributes.
  const unknown = { type: 'text', text: 'b', marks: [{ type: 'sparkle' }] }
  const { editor } = openEditor(doc(p('a', { indent: 2, lineHeight: '2' }), block('paragraph', unknown)))
  expect(outline(editor)).toBe('paragraph("a"), paragraph("b")')
  expect(editor.state.doc.firstChild?.attrs).toMatchObject({ indent: 2, lineHeight: '2' })
})

it('colours are kept by copy and paste, and a mark without a colour gets none', () => {
  const { editor } = openEditor(doc(p()))
  editor.commands.insertContent('<span style="color: rgb(239, 68, 68)">a</span><mark>b</mark>')
  const [coloured, marked] = editor.state.doc.firstChild?.children ?? []
  // The colour is normalised to hex: 239 is ef, 68 is 44.
  expect(coloured?.marks[0]?.attrs).toMatchObject({ color: '#ef4444' })
  expect(marked?.marks[0]?.attrs).toMatchObject({ color: null })
})
