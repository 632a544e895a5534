/*
 * Tests copying a text format at two levels: directly, by capturing from one selection and
 * applying to another, and through the session's format painter with its delay and cancellation.
 * The last test covers the colour check alone.
 */
import type { JSONContent } from '@tiptap/core'
import { expect, it, vi } from 'vitest'
import { block, doc, openEditor, outline, p, select } from '../testEditor'
import { normalizeCssColor } from './cssColor'
import { applyTextFormat, captureTextFormat } from './textFormat'

const styled = (text: string, ...marks: object[]) => ({ type: 'text', text, marks }) as JSONContent

/**
 * Selects `source`, captures its format, then selects `target` and applies it. Both texts are
 * searched for in the same document, so each should occur only once in `content`.
 */
function paint(source: string, target: string, ...content: JSONContent[]) {
  const { editor } = openEditor(doc(...content))
  select(editor, source, true)
  const taken = captureTextFormat(editor)
  if (!taken.ok) throw new Error(taken.reason)
  select(editor, target, true)
  const result = applyTextFormat(editor, taken.format)
  return { editor, result }
}

it('removes formats that the source lacks, and applies those that it has', () => {
  const loud = styled('loud', { type: 'bold' }, { type: 'textStyle', attrs: { color: 'rgb(255, 0, 0)' } })
  // "calm" has no marks, so painting with it must strip both bold and colour from "loud".
  const plain = paint('calm', 'loud', p('calm'), block('paragraph', loud))
  expect(outline(plain.editor)).toBe('paragraph("calm"), paragraph("loud")')
  const red = paint('loud', 'calm', p('calm'), block('paragraph', loud))
  expect(outline(red.editor)).toContain('paragraph(textStyle(bold("calm")))')
  expect(red.result).toEqual({ ok: true, degraded: false })
})

it('turns a single paragraph into a heading, except where headings are not allowed', () => {
  const heading = { type: 'heading', attrs: { level: 2, textAlign: 'center' }, content: [styled('head')] }
  const { editor, result } = paint('head', 'text', heading, p('text'))
  expect(editor.state.doc.child(1).attrs).toMatchObject({ level: 2, textAlign: 'center' })
  expect(result).toEqual({ ok: true, degraded: false })

  // The list item keeps its paragraph, and `degraded` reports that the heading format was left
  // out.
  const listed = paint('head', 'item', heading, block('bulletList', block('listItem', p('item'))))
  expect(outline(listed.editor)).toContain('listItem(paragraph("item"))')
  expect(listed.result).toEqual({ ok: true, degraded: true })
})

it('formats the next selection once, and is cancelled by typing', () => {
  vi.useFakeTimers()
  const { editor, session } = openEditor(doc(block('paragraph', styled('bold', { type: 'bold' })), p('one'), p('two')))
  const { formatPainter } = session
  const take = () => {
    select(editor, 'bold', true)
    formatPainter.toggle()
    return formatPainter.attach(editor)
  }
  // The painter stays armed until the selection has rested; the fake clock skips that wait.
  let stop = take()
  select(editor, 'one', true)
  vi.advanceTimersByTime(150)
  stop()
  expect(formatPainter.isArmed.get()).toBe(false)
  stop = take()
  // The "x" takes on the bold of the text it is put before, hence "xbold" below. Since this edit
  // disarms the painter, selecting "two" afterwards must leave it plain.
  editor.commands.insertContentAt(1, 'x')
  expect(formatPainter.isArmed.get()).toBe(false)
  select(editor, 'two', true)
  vi.advanceTimersByTime(150)
  stop()
  expect(outline(editor)).toBe('paragraph(bold("xbold")), paragraph(bold("one")), paragraph("two")')
  vi.useRealTimers()
})

// Channels end at 255 and percentages at 100, so 256 and 101% fail, while the hue may be negative.
// Five hex digits match none of the allowed lengths 3, 4, 6 and 8. Outer spaces and capitals are
// normalized, but spaces inside the brackets stay.
it.each([
  [' RGB(255, 0, 0) ', 'rgb(255, 0, 0)'],
  ['rgba(1,2,3,.5)', 'rgba(1,2,3,.5)'],
  ['rgb(256, 0, 0)', null],
  ['hsl(-10.5, 100%, 50%)', 'hsl(-10.5, 100%, 50%)'],
  ['hsl(10, 101%, 50%)', null],
  ['#ABCD', '#abcd'],
  ['#abcde', null],
  ['red', null],
  ['transparent', 'transparent'],
])('reads the colour %j as %j', (value, expected) => {
  expect(normalizeCssColor(value)).toBe(expected)
})
