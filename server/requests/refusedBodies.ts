import { Readable } from 'node:stream'
import type { FastifyInstance } from 'fastify'

/** Browsers reuse the connection after an early response: the rest of the body would block the next request. */
export function drainRefusedBodies(app: FastifyInstance): void {
  app.addHook('onResponse', async ({ raw }) => {
    if (!raw.complete) raw.unpipe().resume()
  })
}

/** Call in a separate Fastify scope. Its routes receive every body as a stream, whatever its type. */
export function receiveBodiesAsStreams(scope: FastifyInstance): void {
  scope.removeAllContentTypeParsers()
  scope.addContentTypeParser('*', (_, payload, done) =>
    done(null, Readable.from(piecesOf(payload), { objectMode: false })),
  )
}

/** A failing consumer destroys its stream. This wrapper keeps the request readable, for `drainRefusedBodies`. */
async function* piecesOf(body: Readable): AsyncGenerator<Buffer> {
  for await (const piece of body.iterator({ destroyOnReturn: false })) yield piece
}
