/*
 * Checks both ends of an AI request: the note text that goes into the prompt, and the diagram
 * taken from the answer.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { cleanMermaid } from './mermaidText'
import { readNoteText } from './readNoteText'

// The first case has "mindmap" in the reasoning block too, which must not count as the start.
// Names with brackets or colons get quoted, whereas a flowchart stays as it is.
it.each([
  [
    '<think>mindmap?</think>Here:\n```mermaid\nmindmap\n  root((A: b))\n    One [x]\n      x[Two words]\n    ["9:00"]\n    Plan (draft)\n    "Is it: so"\n```\nDone.',
    'mindmap\n  root(("A: b"))\n    ["One [x]"]\n      x[Two words]\n    ["9:00"]\n    ["Plan (draft)"]\n    ["Is it: so"]',
  ],
  ['```mermaid\nflowchart TD\n  A[Start] --> B{Is it: so?}\n```', 'flowchart TD\n  A[Start] --> B{Is it: so?}'],
  ['I cannot draw this.', ''],
])('extracts the diagram from %j', (answer, source) => {
  expect(cleanMermaid(answer)).toBe(source)
})

it('sends the displayed titles of links in a Markdown note to the model', async () => {
  const answer = { note: { id: 'n', title: 'Plum jam' }, block: null }
  vi.spyOn(api, 'resolveNoteLink').mockResolvedValue(answer as never)
  const content = 'First we **cook** [[note:0a1b2c3d-1111-4222-8333-444455556666]]'
  // `contentText` holds a placeholder for the link, so the expected title can only come from the
  // lookup.
  const editor = { getSnapshot: () => ({ content, contentText: 'First we cook Linked note' }) }
  const panel = { note: { contentFormat: 'markdown' }, controller: { editorRef: { current: editor } } }
  expect(await readNoteText(panel as never)).toBe('First we cook Plum jam')
})
