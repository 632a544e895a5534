/*
 * Hands the state of an editor that holds only block "b" to one that holds "a", "b" and "c". The
 * first editor has to be in the page and focused, because `capture` reads the selection of the DOM
 * document.
 */
import { closeHistory } from '@tiptap/pm/history'
import { expect, it } from 'vitest'
import { createEditorStateTransfer } from './editorStateTransfer'
import { doc, openEditor, outline, p, select, type } from './testEditor'

it('the next editor of a note keeps caret and undo history of the editor for a part of it', () => {
  // jsdom has no layout.
  Object.assign(Range.prototype, { getClientRects: () => [], getBoundingClientRect: () => new DOMRect() })
  const [above, below] = [p('above', { blockId: 'a' }), p('below', { blockId: 'c' })]
  const part = openEditor(doc(p('text', { blockId: 'b' }))).editor
  document.body.append(part.view.dom)
  select(part, 'text')
  part.view.focus()
  const handover = createEditorStateTransfer()
  handover.restore(part)
  for (const word of [' one', ' two']) {
    type(part, word)
    // A pause starts a new undo step.
    part.view.dispatch(closeHistory(part.state.tr))
  }
  handover.capture()

  const next = openEditor(doc(above, ...part.getJSON().content, below)).editor
  document.body.append(next.view.dom)
  handover.restore(next)
  type(next, '!')
  expect(outline(next)).toBe('paragraph("above"), paragraph("text one two!"), paragraph("below")')
  // The first undo removes only "!", since the replayed history ends with a closed step. The
  // second removes " two", and the third, below, " one".
  next.commands.undo()
  next.commands.undo()
  expect(outline(next)).toContain('"text one"')
  next.commands.undo()
  expect(outline(next)).toContain('"text"')
})
