/*
 * Checks that naming a note rewrites its first line only while that is the unchanged heading, that
 * the title is escaped, and that a blank title changes nothing.
 */
import { EditorView } from '@codemirror/view'
import { expect, it } from 'vitest'
import { updateFirstHeading } from './firstHeading'

it.each([
  ['# Untitled\n\nBeds.', 'Garden [2027]', '# Garden [2027]\n\nBeds.'],
  ['# Untitled', 'a <b> *c*', '# a \\<b> \\*c*'],
  ['# Untitled', ' ', '# Untitled'],
  ['# My own\n\n# Untitled', 'Garden', '# My own\n\n# Untitled'],
])('%j of a note called %j is %j', (doc, title, text) => {
  const view = new EditorView({ doc })
  updateFirstHeading(view, 'Untitled', title)
  expect(view.state.doc.toString()).toBe(text)
})
