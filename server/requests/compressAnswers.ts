import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { constants, gzip, gzipSync } from 'node:zlib'
import type { FastifyInstance } from 'fastify'
import { createFairSemaphore } from '../scheduling/fairQueue'
import { currentClient } from '../scheduling/scheduler'

const pack = promisify(gzip)
const quickly = { level: constants.Z_BEST_SPEED }
const toBytes = new TextEncoder()
/** Rows of a list that are written out together. */
const maxRows = 8
/** Below this, packing costs more than it saves. */
const minPacked = 32 * 2 ** 10
/** Up to this, packing takes less time than handing it to another thread, where it may stand behind somebody's password. */
const maxPackedAtOnce = 256 * 2 ** 10
/** Of a longer one, others are heard between the steps. */
const maxWrittenAtOnce = 2 ** 22

/** Lists of thousands of notes are megabytes of JSON that repeat the same names: on the way they shrink to a tenth. */
export function compressAnswers(app: FastifyInstance): void {
  // Node does this on the few threads that passwords are checked on, too: one long answer after the other leaves them room.
  const inTurns = createFairSemaphore(1)
  /** Other bytes are files, which leave as they are. */
  const lists = new WeakSet<Buffer>()
  app.setReplySerializer((answer) => {
    if (!Array.isArray(answer) || answer.length <= maxRows) return JSON.stringify(answer)
    const list = listAsBytes(answer)
    lists.add(list)
    // Bytes may be sent as well as text, which the types don't know.
    return list as unknown as string
  })
  app.addHook('onSend', async (request, reply, payload) => {
    const isText = typeof payload === 'string'
    if (!isText && !(Buffer.isBuffer(payload) && lists.has(payload))) return payload
    if (payload.length < minPacked || reply.hasHeader('Content-Encoding')) return payload
    if (!/\bgzip\b/.test(request.headers['accept-encoding'] ?? '')) return payload
    // It has just been written out, which takes as long.
    if (payload.length > maxWrittenAtOnce) await nextTurn()
    // Left to `gzip`, turning a long text into bytes takes several times as long, and everybody waits for it.
    const bytes = isText ? toBytes.encode(payload) : payload
    const packed =
      bytes.length <= maxPackedAtOnce
        ? gzipSync(bytes, quickly)
        : await inTurns(currentClient.getStore() ?? '', () => pack(bytes, quickly))
    reply.removeHeader('Content-Length')
    reply.headers({ 'Content-Encoding': 'gzip', Vary: 'Origin, Accept-Encoding' })
    return packed
  })
}

/** A long text lies in memory in pieces, and joining those takes longer than writing out the list: each becomes bytes alone. */
function listAsBytes(rows: readonly unknown[]): Buffer {
  const pieces: Buffer[] = []
  for (let start = 0; start < rows.length; start += maxRows) {
    const some = JSON.stringify(rows.slice(start, start + maxRows)).slice(1, -1)
    pieces.push(Buffer.from(`${start === 0 ? '[' : ','}${some}`))
  }
  pieces.push(Buffer.from(']'))
  return Buffer.concat(pieces)
}
