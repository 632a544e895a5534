import { finished, type Readable } from 'node:stream'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { Refusal } from '../refusal'
import { createMemoryBudget, currentReservation, type MemoryReservation } from './memoryBudget'
import { goesToDisk, isJson, maxUncounted, maxWaiting, sizeOf, tooMuchAtOnce } from './scheduler'
import { createSpool, type Spool } from './spool'

/** Bytes. Most saves are no longer, and their writers wait. */
const maxShort = 2 ** 20
const roomForShort = 8 * maxShort

/**
 * Long bodies and answers. What is still coming lies aside; only a whole body waits for its place in memory, and has it until
 * its work has ended, whether or not its sender still listens. What is long and unread lies aside as well.
 *
 * To be installed last: the place is around all else that is done for a request.
 */
export function installLargePayloads(
  app: FastifyInstance,
  { folder, whoOf }: { folder: string; whoOf(request: FastifyRequest): string },
): void {
  const aside = createSpool(folder)
  const room = createMemoryBudget()
  // None of these stands behind imports and books, which take their time.
  const shortRoom = createMemoryBudget(roomForShort)
  const places = new WeakMap<FastifyRequest, MemoryReservation>()

  app.addHook('preParsing', async (request, _, payload) => {
    if (!isJson(request) || goesToDisk(request) || sizeOf(request) <= maxUncounted) return payload
    const who = whoOf(request)
    if (room.waitingOf(who) + shortRoom.waitingOf(who) >= maxWaiting) throw tooMuchAtOnce()
    const body = aside.lay(who)
    try {
      await takeIn(request, payload as Readable, body)
      const place = await (body.size <= maxShort ? shortRoom : room).enter(who, body.size)
      places.set(request, place)
      if (request.raw.socket.destroyed) {
        place.end()
        throw Object.assign(new Error('The sender has left.'), { code: 'ECONNRESET' })
      }
      return body.read()
    } catch (error) {
      body.drop()
      // What is still on its way would stand before the next request of this connection.
      ;(payload as Readable).resume()
      throw error
    }
  })

  app.addHook('onRoute', (route) => {
    const handle = route.handler
    route.handler = function inPlace(request, reply): unknown {
      const place = places.get(request)
      if (!place) return handle.call(this, request, reply)
      const work = currentReservation.run(place, async () => handle.call(this, request, reply))
      place.until(work)
      return work
    }
  })

  app.addHook('onSend', async (request, reply, payload) => {
    // Refused before any work began; else its end counts.
    places.get(request)?.end()
    const isText = typeof payload === 'string'
    if (!(isText || payload instanceof Uint8Array) || payload.length <= maxUncounted) return payload
    const who = whoOf(request)
    const forget = aside.keepShort(who, payload.length)
    if (forget) {
      finished(reply.raw, forget)
      return payload
    }
    const answer = aside.lay(who)
    const bytes = isText ? Buffer.from(payload) : payload
    await answer.write(bytes)
    reply.header('Content-Length', bytes.length)
    finished(reply.raw, answer.drop)
    return answer.read()
  })
}

async function takeIn(request: FastifyRequest, payload: Readable, body: ReturnType<Spool['lay']>): Promise<void> {
  const { bodyLimit } = request.routeOptions
  if (Number(request.headers['content-length']) > bodyLimit) throw tooLarge()
  // Left to itself, the loop would end the connection with the body.
  for await (const piece of payload.iterator({ destroyOnReturn: false })) {
    if (body.size + piece.length > bodyLimit) throw tooLarge()
    await body.write(piece)
  }
}

const tooLarge = () =>
  new Refusal(413, 'TOO_LARGE', { en: 'This is too large for the server.', zh: '内容过大，服务器无法接收' })
