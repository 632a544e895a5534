/*
 * Runs `addToNote` against a test server for every pairing of markdown and rich text between note
 * and copy, and compares the note's final text.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openPage, signIn, TestServer } from '../testBench'

let server: TestServer
beforeEach(() => {
  server = new TestServer()
  signIn('u1')
})
afterEach(() => {
  vi.unstubAllGlobals()
})

const line = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
const doc = (...texts: string[]) => JSON.stringify({ type: 'doc', content: texts.map(line) })

const fence = (code: string) => `\`\`\`\n${code}\n\`\`\``

// Each row holds the note's format and content, the copy's format and content, and the expected
// text. In the second row a blank line inside a fence must not split the block, so the whole fence
// is appended although "two" is in both.
it.each([
  ['markdown', 'one\n\ntwo', 'markdown', 'one\n\nmine', 'one\ntwo\nmine'],
  ['markdown', fence('one\n\ntwo'), 'markdown', fence('mine\n\ntwo'), `${fence('one\ntwo')}\n${fence('mine\ntwo')}`],
  ['markdown', 'one\n\ntwo', 'tiptap-json', doc('one', 'mine'), 'one\ntwo\nmine'],
  ['tiptap-json', doc('one', 'two'), 'tiptap-json', doc('one', 'mine'), 'one\ntwo\nmine'],
  ['tiptap-json', '', 'tiptap-json', doc('mine'), 'mine'],
  ['tiptap-json', doc('one', 'two'), 'markdown', 'one\n\nmine', 'one\ntwo\nmine'],
] as const)(
  'appends text that only the copy has: %s %j, %s %j',
  async (contentFormat, content, copied, own, expected) => {
    server.add({ id: 'n1', content, contentFormat })
    await openPage()
    server.add({ id: 'copy', content: own, contentFormat: copied })
    const { addToNote } = await import('./addToNote')
    await addToNote('n1', 'copy')
    // The second call must find nothing missing, or "mine" would appear twice.
    await addToNote('n1', 'copy')
    const text = server.notes.get('n1')?.[contentFormat === 'markdown' ? 'content' : 'contentText']
    expect(text?.replace(/\n+/g, '\n')).toBe(expected)
  },
)
