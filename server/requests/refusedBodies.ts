import { Readable } from 'node:stream'
import type { FastifyInstance } from 'fastify'

/*
 * Whoever refuses a body in the middle leaves the rest of it on the line, where it would stand in the way of the next request:
 * browsers use each connection again. So what nobody wants is read all the same.
 */

export function drainRefusedBodies(app: FastifyInstance): void {
  app.addHook('onResponse', async ({ raw }) => {
    if (!raw.complete) raw.unpipe().resume()
  })
}

/** For a scope of its own: whatever its type, the body is a file, and comes as a stream. */
export function takeFilesAsBodies(scope: FastifyInstance): void {
  scope.removeAllContentTypeParsers()
  scope.addContentTypeParser('*', (_, payload, done) =>
    done(null, Readable.from(piecesOf(payload), { objectMode: false })),
  )
}

/** Whoever fails with a stream destroys it, and nothing could be read of the request itself any more. */
async function* piecesOf(body: Readable): AsyncGenerator<Buffer> {
  for await (const piece of body.iterator({ destroyOnReturn: false })) yield piece
}
