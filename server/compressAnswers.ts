import { promisify } from 'node:util'
import { constants, gzip } from 'node:zlib'
import type { FastifyInstance } from 'fastify'
import { createFairTurns } from './fairQueue'
import { asking } from './turns'

const pack = promisify(gzip)
const toBytes = new TextEncoder()
/** Below this, packing costs more than it saves. */
const worthwhile = 32 * 1024

/** Lists of thousands of notes are megabytes of JSON that repeat the same names: on the way they shrink to a tenth. */
export function compressAnswers(app: FastifyInstance) {
  // Node does this on the few threads that passwords are checked on, too: one long answer after the other leaves them room.
  const inTurns = createFairTurns(1)
  app.addHook('onSend', async (request, reply, payload) => {
    if (typeof payload !== 'string' || payload.length < worthwhile || reply.hasHeader('Content-Encoding'))
      return payload
    if (!/\bgzip\b/.test(request.headers['accept-encoding'] ?? '')) return payload
    // Left to `gzip`, turning a long text into bytes takes several times as long, and everybody waits for it.
    const packed = await inTurns(asking.getStore() ?? '', () =>
      pack(toBytes.encode(payload), { level: constants.Z_BEST_SPEED }),
    )
    reply.removeHeader('Content-Length')
    reply.headers({ 'Content-Encoding': 'gzip', Vary: 'Origin, Accept-Encoding' })
    return packed
  })
}
