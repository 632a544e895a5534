import * as Y from 'yjs'
import type { TestClient } from './testServer'

export const encode = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
export const decode = (text = '') => new Uint8Array(Buffer.from(text, 'base64'))

export async function openNote({ id: noteId }: { id: string }, by: TestClient, doc = new Y.Doc()) {
  const connection = await by.listen()
  connection.send({ type: 'y:join', noteId })
  const sync = await connection.next('y:sync')
  Y.applyUpdate(doc, decode(sync.state), 'server')
  let operations = 0
  function send(update: Uint8Array): void {
    const operationId = `${noteId}:${operations++}`
    connection.send({ type: 'y:update', noteId, operationId, update: encode(update) })
  }
  doc.on('update', (update: Uint8Array, origin: unknown) => {
    if (origin !== 'server') send(update)
  })
  const text = doc.getText('content')
  return {
    doc,
    connection,
    send,
    text: () => text.toString(),
    /** Types text and resolves when it is stored. */
    async type(position: number, content: string, deletedLength = 0) {
      doc.transact(() => {
        text.delete(position, deletedLength)
        text.insert(position, content)
      })
      return connection.next('y:ack')
    },
    async receiveUpdate() {
      Y.applyUpdate(doc, decode((await connection.next('y:update')).update), 'server')
    },
  }
}

/**
 * Creates a malicious update that is slow to apply: each letter claims a position that conflicts with all others. The
 * note contains one long line. `state` is its document, `from` the number of letters sent before.
 */
export function createSlowUpdate(state: Uint8Array, count: number, from = 0): Uint8Array {
  const writers = [...stateOf(state)].filter(([client]) => client !== attackerId).sort(([, a], [, b]) => b - a)
  const server = writers[0]?.[0] ?? 0
  const letterAt = (index: number) => [0x44, ...encodeNumber(server), ...encodeNumber(index + 2), 1, 0x78]
  const letters = Array.from({ length: count }, (_, index) => letterAt(from + index))
  return new Uint8Array([1, ...encodeNumber(count), attackerId, ...encodeNumber(from), ...letters.flat(), 0])
}

const attackerId = 1
const stateOf = (state: Uint8Array) => Y.decodeStateVector(Y.encodeStateVectorFromUpdate(state))

export const countSlowLetters = (state: Uint8Array): number => stateOf(state).get(attackerId) ?? 0

/** Encodes a number with seven bits per byte, as in updates. */
const encodeNumber = (value: number): number[] =>
  value < 128 ? [value] : [(value % 128) + 128, ...encodeNumber(Math.floor(value / 128))]
