/*
 * Types `[[b` into a real editor and checks that the open picker survives a blur and an edit by
 * others, with `from` following the text.
 */
import { EditorView } from '@codemirror/view'
import { expect, it, onTestFinished, vi } from 'vitest'
import { noteLinkTrigger, type TypedNoteLink } from './linkTrigger'

it('keeps the link picker open while others edit the text or a field of the picker has the focus', async () => {
  const seen: (TypedNoteLink | null)[] = []
  const view = new EditorView({ extensions: noteLinkTrigger((link) => seen.push(link)), parent: document.body })
  onTestFinished(() => view.destroy())
  vi.spyOn(view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 10, left: 0, right: 0 })
  view.focus()
  view.dispatch({ changes: { from: 0, insert: 'a\n[[b' }, selection: { anchor: 5 }, userEvent: 'input.type' })
  await vi.waitFor(() => expect(seen.at(-1)).toMatchObject({ query: 'b', from: 2 }))
  view.contentDOM.blur()
  // With neither focus nor a user event, the picker stays because it is already open. Two
  // characters inserted above move `[[` from 2 to 4.
  view.dispatch({ changes: { from: 1, insert: 'bc' } })
  await vi.waitFor(() => expect(seen.at(-1)).toMatchObject({ query: 'b', from: 4 }))
})
