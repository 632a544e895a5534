/*
 * Checks that a task clicked in an outdated preview is found in the current text: index 1 means
 * `b`, even below an added line, and nothing changes if `b` is gone.
 */
import { EditorView } from '@codemirror/view'
import { expect, it } from 'vitest'
import { setTaskChecked } from './setTaskChecked'

it.each([
  ['as shown', '- [ ] a\n- [ ] b', '- [ ] a\n- [x] b'],
  ['below a task that somebody has added', '- [ ] new\n- [ ] a\n- [ ] b', '- [ ] new\n- [ ] a\n- [x] b'],
  ['gone', '- [ ] a', '- [ ] a'],
])('ticks the task that was clicked: %s', async (_, text, expected) => {
  const view = new EditorView({ doc: text })
  await setTaskChecked(view, { previewText: '- [ ] a\n- [ ] b', index: 1, checked: true })
  expect(view.state.doc.toString()).toBe(expected)
})
