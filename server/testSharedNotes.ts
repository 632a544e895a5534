/*
 * Plays a browser page in tests of shared notes. It joins over the visitor's line, loads the
 * server's state into a Yjs document, then sends local edits as numbered updates; updates from
 * others wait until the test calls `hear`.
 */
import * as Y from 'yjs'
import type { Visitor } from './testServer'

export const encode = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
export const decode = (text = '') => new Uint8Array(Buffer.from(text, 'base64'))

/** A page that shows a shared note, as the client does. */
export async function openNote({ id: noteId }: { id: string }, by: Visitor, doc = new Y.Doc()) {
  const line = await by.listen()
  line.send({ type: 'y:join', noteId })
  const sync = await line.next('y:sync')
  Y.applyUpdate(doc, decode(sync.state), 'server')
  let operations = 0
  function send(update: Uint8Array): void {
    const operationId = `${noteId}:${operations++}`
    line.send({ type: 'y:update', noteId, operationId, update: encode(update) })
  }
  doc.on('update', (update: Uint8Array, origin: unknown) => {
    // Updates received are applied with the origin 'server', so they aren't sent back as if typed
    // here.
    if (origin !== 'server') send(update)
  })
  const text = doc.getText('content')
  return {
    doc,
    line,
    send,
    text: () => text.toString(),
    /** Resolves once it is stored. */
    async type(at: number, words: string, remove = 0) {
      // One transaction makes one update of both steps, matching the single acknowledgement
      // awaited below.
      doc.transact(() => {
        text.delete(at, remove)
        text.insert(at, words)
      })
      return line.next('y:ack')
    },
    async hear() {
      Y.applyUpdate(doc, decode((await line.next('y:update')).update), 'server')
    },
  }
}
