/*
 * Tests highlighting, language detection, dissolving a block, the language list and the zoom
 * arithmetic. The editor tests build a real editor through `open`, which also sets the shared
 * `editor` that `keywords` reads and `afterEach` destroys.
 */
import { Editor } from '@tiptap/core'
import { StarterKit } from '@tiptap/starter-kit'
import { afterEach, expect, it, vi } from 'vitest'
import { codeBlock } from '..'
import { listCodeLanguages } from './codeLanguages'
import { dissolveCodeBlock } from './dissolveCodeBlock'
import { zoomAt } from './MermaidZoomViewer'

let editor: Editor

afterEach(() => editor?.destroy())

/**
 * StarterKit's own code block is switched off, because the tested `codeBlock` extension takes its
 * place.
 */
function open(...blocks: [language: string | null, code: string][]): Editor {
  editor = new Editor({
    extensions: [StarterKit.configure({ codeBlock: false }), codeBlock],
    content: {
      type: 'doc',
      content: blocks.map(([language, text]) => ({
        type: 'codeBlock',
        attrs: { language },
        content: [{ type: 'text', text }],
      })),
    },
  })
  return editor
}

/**
 * Reads the decorations from the rendered DOM, so the words come in document order.
 */
const keywords = () => [...editor.view.dom.querySelectorAll('.hljs-keyword')].map(({ textContent }) => textContent)

it('highlights code while typing, and again when its language changes', async () => {
  open(['javascript', 'const a = 1'], ['text', 'const b = 2'], ['python', 'import os'])
  // The grammars load asynchronously, so the first check has to wait. Later edits are highlighted
  // within their own transaction and can be checked at once.
  await vi.waitFor(() => expect(keywords()).toEqual(['const', 'import']))
  editor.commands.insertContentAt(1, 'return ')
  expect(keywords()).toEqual(['return', 'const', 'import'])
  // The first block starts at 0, so its size is the position of the second: 18 characters plus two
  // boundaries give 20.
  const second = editor.state.doc.child(0).nodeSize
  editor.view.dispatch(editor.state.tr.setNodeAttribute(second, 'language', 'javascript'))
  expect(keywords()).toEqual(['return', 'const', 'const', 'import'])
  editor.chain().setTextSelection(3).toggleCodeBlock().run()
  expect(keywords()).toEqual(['const', 'import'])
  editor.commands.undo()
  expect(keywords()).toEqual(['return', 'const', 'const', 'import'])
})

it('stops detecting the language of deleted code', async () => {
  // Records the idle work without running it, so that the test can choose the moment.
  const requestIdle = vi.fn((_work: () => void) => 1)
  vi.stubGlobal('requestIdleCallback', requestIdle)
  vi.stubGlobal('cancelIdleCallback', () => {})
  // 300 lines of 12 characters make 3600, above the limit of 2000 for immediate detection.
  open([null, 'const a = 1\n'.repeat(300)], ['text', 'b'])
  await vi.waitFor(() => expect(requestIdle).toHaveBeenCalledOnce())
  editor.commands.deleteRange({ from: 0, to: editor.state.doc.child(0).nodeSize })
  // Runs the work after its block is gone. It must empty the queue, or the next key would request
  // idle time again.
  requestIdle.mock.calls[0]?.[0]()
  editor.commands.insertContentAt(1, 'x')
  expect(requestIdle).toHaveBeenCalledOnce()
  vi.unstubAllGlobals()
})

it('turns a block into one paragraph for each line, unless the note is read-only', () => {
  const { state } = open(['text', 'alpha\n\nbeta'])
  editor.setEditable(false)
  expect(dissolveCodeBlock(editor, 0, state.doc.child(0))).toBe(false)
  editor.setEditable(true)
  expect(dissolveCodeBlock(editor, 0, state.doc.child(0))).toBe(true)
  // The blank line survives as an empty paragraph, hence the two separators in a row.
  expect(editor.getText({ blockSeparator: '|' })).toBe('alpha||beta')
  expect(editor.state.selection.$from.parent.textContent).toBe('beta')
})

it('lists every language once, and zooms around the pointer', () => {
  expect(listCodeLanguages(['ada', 'python']).slice(0, 3)).toEqual(['auto', 'plaintext', 'ada'])
  // Python is among the 32 offered languages already, so registering it adds nothing.
  expect(new Set(listCodeLanguages(['python'])).size).toBe(32)
  expect(zoomAt({ scale: 1, x: 0, y: 0 }, 2, 100, -50)).toEqual({ scale: 2, x: -100, y: 50 })
  expect(zoomAt({ scale: 5.9, x: 0, y: 0 }, 1.1, 0, 0).scale).toBe(6)
})
