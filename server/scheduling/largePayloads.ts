import { finished, type Readable } from 'node:stream'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { HttpError } from '../httpError'
import { createMemoryBudget, currentReservation, type MemoryReservation } from './memoryBudget'
import {
  clientDisconnected,
  isJson,
  isStreamedToDisk,
  maxUntrackedSize,
  maxWaiting,
  sizeOf,
  tooManyRequests,
} from './scheduler'
import { createSpool, type SpooledBody } from './spool'

/** Bytes. Bodies up to this size, such as most saves, have their own budget and never wait for long imports. */
const maxSmallBody = 2 ** 20
const smallBudgetSize = 8 * maxSmallBody

/**
 * Bounds the memory of large requests and responses. A body is buffered in the spool while it arrives, then waits for a
 * memory reservation and holds it until its work ends. Large responses are spooled until the client has read them.
 *
 * Install this last, so that the reservation covers all other hooks.
 */
export function installLargePayloads(
  app: FastifyInstance,
  { folder, clientKeyOf }: { folder: string; clientKeyOf(request: FastifyRequest): string },
): void {
  const spool = createSpool(folder)
  const largeBudget = createMemoryBudget()
  const smallBudget = createMemoryBudget(smallBudgetSize)
  const reservations = new WeakMap<FastifyRequest, MemoryReservation>()

  app.addHook('preParsing', async (request, _, payload) => {
    if (!isJson(request) || isStreamedToDisk(request) || sizeOf(request) <= maxUntrackedSize) return payload
    const client = clientKeyOf(request)
    if (largeBudget.countWaiting(client) + smallBudget.countWaiting(client) >= maxWaiting) throw tooManyRequests()
    const body = spool.create(client)
    try {
      await receive(request, payload as Readable, body)
      const reservation = await (body.size <= maxSmallBody ? smallBudget : largeBudget).reserve(client, body.size)
      reservations.set(request, reservation)
      if (request.raw.socket.destroyed) {
        reservation.release()
        throw clientDisconnected()
      }
      return body.read()
    } catch (error) {
      body.discard()
      // Drains the rest of the body, or the next request on this connection would fail.
      ;(payload as Readable).resume()
      throw error
    }
  })

  app.addHook('onRoute', (route) => {
    const handle = route.handler
    route.handler = function withReservation(request, reply): unknown {
      const reservation = reservations.get(request)
      if (!reservation) return handle.call(this, request, reply)
      const work = currentReservation.run(reservation, async () => handle.call(this, request, reply))
      reservation.holdUntil(work)
      return work
    }
  })

  app.addHook('onSend', async (request, reply, payload) => {
    // For requests refused before their handler ran. Has no effect while the handler is running.
    reservations.get(request)?.release()
    const isText = typeof payload === 'string'
    if (!(isText || payload instanceof Uint8Array) || payload.length <= maxUntrackedSize) return payload
    const client = clientKeyOf(request)
    const releaseMemory = spool.reserveMemory(client, payload.length)
    if (releaseMemory) {
      finished(reply.raw, releaseMemory)
      return payload
    }
    const spooledResponse = spool.create(client)
    const bytes = isText ? Buffer.from(payload) : payload
    await spooledResponse.write(bytes)
    reply.header('Content-Length', bytes.length)
    finished(reply.raw, spooledResponse.discard)
    return spooledResponse.read()
  })
}

async function receive(request: FastifyRequest, payload: Readable, body: SpooledBody): Promise<void> {
  const { bodyLimit } = request.routeOptions
  if (Number(request.headers['content-length']) > bodyLimit) throw tooLarge()
  // By default, leaving the loop would destroy the connection.
  for await (const piece of payload.iterator({ destroyOnReturn: false })) {
    if (body.size + piece.length > bodyLimit) throw tooLarge()
    await body.write(piece)
  }
}

const tooLarge = () =>
  new HttpError(413, 'TOO_LARGE', { en: 'This is too large for the server.', zh: '内容过大，服务器无法接收' })
