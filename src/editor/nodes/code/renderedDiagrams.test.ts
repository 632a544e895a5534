/*
 * These tests drive the real editor through key presses and selections and compare the outline of
 * the document. They check that a drawn mermaid block is selected as a whole and keeps its source,
 * while a blank one can be typed into. The position arithmetic counts one token for each side of a
 * block and one for each character.
 */
import type { NodeSelection } from '@tiptap/pm/state'
import { expect, it } from 'vitest'
import { placeCaretBelowText } from '../../belowText'
import { insertMermaidFlowchart } from '../../commands/insertBlocks'
import { block, doc, openEditor, outline, p, press, select, type } from '../../testEditor'

const diagram = {
  type: 'codeBlock',
  attrs: { language: 'mermaid' },
  content: [{ type: 'text', text: 'graph TD\nA --> B' }],
}
const source = 'codeBlock("graph TD\\nA --> B")'

it('typing next to a rendered diagram does not change its hidden source', () => {
  const { editor } = openEditor(doc(p('above'), diagram, p('below')))
  const selected = () => (editor.state.selection as NodeSelection).node?.type.name
  const text = `paragraph("above"), ${source}, paragraph("below")`
  select(editor, 'A --> B')
  expect(selected()).toBe('codeBlock')
  // The last 6 positions are the five letters of "below" and the closing token, so this is the
  // start of that paragraph (32 - 6 = 26).
  editor.commands.setTextSelection(editor.state.doc.content.size - 6)
  press(editor, 'Backspace')
  expect([selected(), outline(editor)]).toEqual(['codeBlock', text])
  select(editor, 'above')
  press(editor, 'Delete')
  expect([selected(), outline(editor)]).toEqual(['codeBlock', text])
  type(editor, 'next')
  expect(outline(editor)).toBe(`paragraph("above"), ${source}, paragraph("next"), paragraph("below")`)
  // A longer selection includes the whole diagram.
  editor.commands.setTextSelection({ from: 3, to: 12 })
  // Position 3 follows "ab" and 12 lies inside the source, so the end was moved to 24, where the
  // source ends, before the deletion.
  editor.commands.deleteSelection()
  expect(outline(editor)).toBe('paragraph("ab"), paragraph("next"), paragraph("below")')
})

it('also if the diagram is the first or last block of a quote', () => {
  const quote = block('blockquote', diagram, p('said'), diagram)
  const { editor } = openEditor(doc(p('above'), quote, p('below')))
  const before = outline(editor)
  const place = () => editor.state.selection.from
  select(editor, 'above')
  press(editor, 'Delete')
  // The quote opens at 7, so its first diagram is at 8. That one takes 18 positions and "said"
  // takes 6, which puts the last diagram at 32.
  expect([place(), outline(editor)]).toEqual([8, before])
  editor.commands.setTextSelection(editor.state.doc.content.size - 6)
  press(editor, 'Backspace')
  expect([place(), outline(editor)]).toEqual([32, before])
})

it('shows the source of a new diagram, and places the caret below an inserted one', () => {
  const { editor, session } = openEditor(doc(p('above'), { type: 'codeBlock', attrs: { language: 'mermaid' } }))
  editor.commands.setTextSelection(editor.state.doc.content.size - 1)
  type(editor, 'graph')
  // The second input proves that the source stays open once the block is no longer blank.
  type(editor, ' TD')
  expect(outline(editor)).toBe('paragraph("above"), codeBlock("graph TD")')
  select(editor, 'above')
  insertMermaidFlowchart(session)
  type(editor, 'We meet.')
  expect(outline(editor)).toMatch(/^paragraph\("above"\), codeBlock\("[^"]+"\), paragraph\("We meet."\), codeBlock/)
})

it.each([
  ['a diagram', [diagram], `${source}, paragraph("x")`],
  ['words', [p('words')], 'paragraph("wordsx")'],
  ['a quote', [block('blockquote', p('said'))], 'blockquote(paragraph("said")), paragraph("x")'],
  [
    'a footnote',
    [p('words'), { type: 'footnoteDefinition', attrs: { identifier: '1', content: 'note' } }],
    'paragraph("wordsx"), footnoteDefinition',
  ],
])('a click below the text continues after %s at its end', (_name, content, written) => {
  const { editor } = openEditor(doc(...content))
  placeCaretBelowText(editor.view)
  type(editor, 'x')
  expect(outline(editor)).toBe(written)
})
