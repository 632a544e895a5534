/*
 * Checks that the interim letters of an input method, even with a space or apostrophe inside, keep
 * the slash menu open until the chosen word replaces them, while a trailing space closes it.
 */
import { expect, it } from 'vitest'
import { doc, openEditor, p, type } from '../testEditor'
import { slashKey } from './slashState'

it.each([
  ['ren wu', '任务'],
  ["ren'wu", '任务'],
  ['hello ', null],
])('reads the query of a "/" while an input method shows "%s"', (shown, chosen) => {
  const { editor } = openEditor(doc(p()))
  type(editor, '/')
  // Position 2 is just behind the "/", so each call replaces the text composed before.
  const compose = (text: string) =>
    editor.view.dispatch(editor.state.tr.insertText(text, 2, editor.state.selection.to).setMeta('composition', 1))
  compose(shown)
  if (chosen) compose(chosen)
  expect(slashKey.getState(editor.state)).toMatchObject({ active: chosen !== null, query: chosen ?? '' })
})
