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

it.each([
  ['markdown', 'one\n\ntwo', 'one\n\nmine', 'one\ntwo\nmine'],
  ['tiptap-json', doc('one', 'two'), doc('one', 'mine'), 'one\ntwo\nmine'],
] as const)('appends text that only the copy has to the note: %s', async (contentFormat, content, own, expected) => {
  server.add({ id: 'n1', content, contentFormat })
  await openPage()
  server.add({ id: 'copy', content: own, contentFormat })
  const { addToNote } = await import('./addToNote')
  await addToNote('n1', 'copy')
  await addToNote('n1', 'copy')
  expect(server.notes.get('n1')?.contentText.replace(/\n+/g, '\n')).toBe(expected)
})
