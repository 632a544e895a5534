import { expect, it } from 'vitest'
import { cleanMermaid } from './mermaidText'

it.each([
  [
    '<think>mindmap?</think>Here:\n```mermaid\nmindmap\n  root((A: b))\n    One [x]\n      x[Two words]\n    ["9:00"]\n    Plan (draft)\n    "Is it: so"\n```\nDone.',
    'mindmap\n  root(("A: b"))\n    ["One [x]"]\n      x[Two words]\n    ["9:00"]\n    ["Plan (draft)"]\n    ["Is it: so"]',
  ],
  ['```mermaid\nflowchart TD\n  A[Start] --> B{Is it: so?}\n```', 'flowchart TD\n  A[Start] --> B{Is it: so?}'],
  ['I cannot draw this.', ''],
])('only the diagram is left of %j', (answer, source) => {
  expect(cleanMermaid(answer)).toBe(source)
})
