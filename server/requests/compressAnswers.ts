import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { constants, gzip, gzipSync } from 'node:zlib'
import type { FastifyInstance } from 'fastify'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { currentClient } from '../scheduling/scheduler'

const gzipAsync = promisify(gzip)
const fastest = { level: constants.Z_BEST_SPEED }
const encoder = new TextEncoder()
/** Rows of a list that are serialized together. */
const maxRows = 8
/** Bytes. Compressing shorter responses costs more than it saves. */
const minCompressed = 32 * 2 ** 10
/** Bytes. Longer responses are compressed in the thread pool, where they may have to wait for password hashing. */
const maxCompressedSync = 256 * 2 ** 10
/** Characters. For longer responses, other requests run between serializing and compressing. */
const maxWithoutPause = 2 ** 22

/** Compresses JSON responses with gzip. Long lists shrink to a tenth, since they repeat the same field names. */
export function compressAnswers(app: FastifyInstance): void {
  // One long response at a time, because password hashing uses the same thread pool.
  const limitCompression = createFairSemaphore(1)
  /** Serialized lists. Other buffers are files, which aren't compressed. */
  const lists = new WeakSet<Buffer>()
  app.setReplySerializer((answer) => {
    if (!Array.isArray(answer) || answer.length <= maxRows) return JSON.stringify(answer)
    const list = serializeList(answer)
    lists.add(list)
    // Fastify also accepts a buffer here, but its types don't.
    return list as unknown as string
  })
  app.addHook('onSend', async (request, reply, payload) => {
    const isText = typeof payload === 'string'
    if (!isText && !(Buffer.isBuffer(payload) && lists.has(payload))) return payload
    if (payload.length < minCompressed || reply.hasHeader('Content-Encoding')) return payload
    if (!/\bgzip\b/.test(request.headers['accept-encoding'] ?? '')) return payload
    if (payload.length > maxWithoutPause) await nextTurn()
    // Several times faster than passing a string to `gzip`, which encodes it on the main thread, too.
    const bytes = isText ? encoder.encode(payload) : payload
    const compressed =
      bytes.length <= maxCompressedSync
        ? gzipSync(bytes, fastest)
        : await limitCompression(currentClient.getStore() ?? '', () => gzipAsync(bytes, fastest))
    reply.removeHeader('Content-Length')
    reply.headers({ 'Content-Encoding': 'gzip', Vary: 'Origin, Accept-Encoding' })
    return compressed
  })
}

/** Serializes a list in parts. Joining one long string and encoding it would take longer than serializing it. */
function serializeList(rows: readonly unknown[]): Buffer {
  const pieces: Buffer[] = []
  for (let start = 0; start < rows.length; start += maxRows) {
    const part = JSON.stringify(rows.slice(start, start + maxRows)).slice(1, -1)
    pieces.push(Buffer.from(`${start === 0 ? '[' : ','}${part}`))
  }
  pieces.push(Buffer.from(']'))
  return Buffer.concat(pieces)
}
