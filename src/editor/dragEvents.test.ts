/*
 * Drives the drag handlers through a real editor view by dispatching DOM events that carry a
 * hand-made `dataTransfer`. The first test changes the document between `dragstart` and `drop`;
 * the second checks that a refused drag sets `dropEffect` to "none" and leaves the text alone.
 * `posAtCoords` is mocked, so the mouse position is given as a document position.
 */
import { expect, it, vi } from 'vitest'
import { doc, openEditor, outline, p, select } from './testEditor'

it('dragged text is moved with changes that others make to it, and stays selected until then', () => {
  const { editor } = openEditor(doc(p('my two shears'), p('bring ')))
  const { view } = editor
  const dispatch = (type: string) => {
    const dataTransfer = { files: [], types: ['text/html'], getData: () => '', setData() {}, clearData() {} }
    const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer })
    view.dom.dispatchEvent(event)
    return event
  }
  expect(dispatch('selectstart').defaultPrevented).toBe(false)
  select(editor, 'two shears', true)
  vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos: 6, inside: 0, affinity: 0 })
  dispatch('dragstart')
  expect(dispatch('selectstart').defaultPrevented).toBe(true)

  // Position 8 lies before "shears". It is used first because the insertion at 1 would shift it by
  // four.
  view.dispatch(view.state.tr.insertText('big ', 8).insertText('and ', 1))
  // The document now has size 31, so `end` is 30, after "bring ", and `end - 7` is 23, where the
  // second paragraph starts.
  const end = view.state.doc.content.size - 1
  vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos: end, inside: end - 7, affinity: 0 })
  dispatch('drop')
  expect(outline(editor)).toBe('paragraph("and my "), paragraph("bring two big shears")')
})

it.each([
  ['dragover', ['application/x-sorna-note', 'text/plain']],
  ['drop', ['application/x-sorna-note', 'text/plain']],
  ['dragover', []],
])('refuses the %s of a listed note, and of text that is not known yet: %s', (type, types) => {
  const { editor } = openEditor(doc(p('a')))
  const getData = (name: string) => (name === 'text/plain' ? 'id' : '')
  const dataTransfer = { types, files: [], getData, dropEffect: 'move' }
  vi.spyOn(editor.view, 'posAtCoords').mockReturnValue({ pos: 1, inside: 0, affinity: 0 })
  editor.view.dom.dispatchEvent(Object.assign(new Event(type, { cancelable: true }), { dataTransfer }))
  expect(dataTransfer.dropEffect).toBe('none')
  expect(outline(editor)).toBe('paragraph("a")')
})
