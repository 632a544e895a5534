/*
 * Checks callouts in four steps: reading a marker line, decorating a quote while it is typed,
 * editing the title, and joining it with the line above. Apart from the parser cases, the tests
 * open an editor on a small document, act through selection and key helpers, and compare the
 * outline of the document or the rendered DOM.
 */
import { expect, it } from 'vitest'
import { parseCalloutHeader } from '@/content/callouts'
import { block, doc, openEditor, outline, p, press, select, type } from '../testEditor'

// Rows with only two entries are lines that must be refused; `null` stands for the whole result,
// so they need no title or fold.
it.each([
  ['[!tip]', 'tip', 'Tip', ''],
  [' [!WARNING]- Disk almost full ', 'warning', 'Disk almost full', '-'],
  ['[!NOTE] Note \u270F\uFE0F', 'note', 'Note', ''],
  ['[!INFO] Text', null],
  ['[!TIP]Text', null],
  ['[!TIP] a\nb', null],
])('reads %j', (text, kind, title?: string, fold?: string) => {
  const header = parseCalloutHeader(text)
  // For a refused line both sides short-circuit to null, so one assertion covers both outcomes.
  expect(header && [header.type, header.title, header.fold]).toEqual(kind && [kind, title, fold])
})

it('decorates callouts while they are typed, without changing the note', () => {
  const { editor } = openEditor(doc(p('above'), block('blockquote', p('[!TIP'), p('body'))))
  const { dom } = editor.view
  const quote = () => dom.querySelector('blockquote')?.dataset
  expect(quote()?.sornaCallout).toBeUndefined()
  select(editor, '[!TIP')
  type(editor, '] Hot')
  expect(quote()).toMatchObject({ sornaCallout: 'true', calloutType: 'tip', calloutTitle: 'Hot', calloutFold: '' })
  expect(dom.querySelector('.sorna-callout > .sorna-callout-header')?.getAttribute('aria-label')).toBe('\u{1F4A1} Hot')
  expect(dom.querySelector('.sorna-callout-marker')?.textContent).toBe('[!TIP] ')
  // An edit above the quote shifts its position, so this checks that the decorations move along
  // with it.
  select(editor, 'above')
  type(editor, '!')
  expect(quote()?.calloutType).toBe('tip')
  expect(dom.querySelector('.is-written')).toBeNull()
  // Decorations exist only in the view, so the serialized note must not show a trace of them.
  expect(editor.getHTML()).not.toContain('callout')
  select(editor, '[!TIP]', true)
  editor.commands.deleteSelection()
  expect(quote()?.sornaCallout).toBeUndefined()
})

it.each([
  ['typed at the start of the line', '[!tip] Hot', 0, 0, 'Very ', '[!tip] Very Hot'],
  ['typed over the old one', '[!tip] Hot', 0, 10, 'Cold', '[!tip] Cold'],
  ['turned into text by Backspace', '[!tip] Hot', 0, 0, 'Backspace', 'Hot'],
  ['typed right after the marker', '[!tip]', 6, 6, 'Hot', '[!tip] Hot'],
  ['typed between marker and title', '[!tip] Hot', 6, 6, 'Very ', '[!tip] Very Hot'],
  ['not started by a fold character', '[!tip]', 6, 6, '-', '[!tip]-'],
])('the title of a callout is %s', (_way, line, from, to, typed, written) => {
  const { editor } = openEditor(doc(p('above'), block('blockquote', p(line), p('body'))))
  // "above" takes positions 0 to 7, the quote opens at 7 and its first paragraph at 8, so the
  // marker line's text starts at 9.
  const start = 9
  editor.commands.setTextSelection({ from: start + from, to: start + to })
  if (typed === 'Backspace') press(editor, typed)
  else type(editor, typed)
  expect(outline(editor)).toBe(`paragraph("above"), blockquote(paragraph("${written}"), paragraph("body"))`)
})

it.each([
  ['joins the line above without its marker', [p('above')], 'paragraph("aboveHot"), blockquote(paragraph("body"))'],
  [
    'is unchanged when the empty line above is deleted',
    [p()],
    'blockquote(paragraph("[!tip] Hot"), paragraph("body"))',
  ],
  [
    'stays below a divider',
    [p('above'), block('horizontalRule')],
    'paragraph("above"), blockquote(paragraph("[!tip] Hot"), paragraph("body"))',
  ],
])('the title of a callout %s', (_way, above, written) => {
  const { editor } = openEditor(doc(...above, block('blockquote', p('[!tip] Hot'), p('body'))))
  // Puts the caret at the end of the first paragraph: 1 if it is empty, 6 after the five letters
  // of "above".
  editor.commands.setTextSelection(editor.state.doc.firstChild?.content.size === 0 ? 1 : 6)
  press(editor, 'Delete')
  expect(outline(editor)).toBe(written)
})
