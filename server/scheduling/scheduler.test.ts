/*
 * Exercises the scheduler with synchronous tasks that really occupy the thread, since it charges
 * clients by elapsed time. The recorded order shows which task ran at once and which was queued.
 * The last test goes through a real HTTP server, because skipping depends on the state of the
 * socket.
 */
import { once } from 'node:events'
import fastify from 'fastify'
import { expect, it } from 'vitest'
import { createScheduler } from './scheduler'

function workFor(milliseconds: number): void {
  const end = performance.now() + milliseconds
  while (performance.now() < end); // the thread is taken
}

it('runs long work of one account in order and in pieces, with other accounts first', async () => {
  const scheduler = createScheduler()
  const order: string[] = []
  const take = (userId: string, piece: string, milliseconds: number) =>
    scheduler.runOrQueue(userId, () => {
      workFor(milliseconds)
      order.push(piece)
    })
  // The first piece uses 120 ms, over the allowance of 100, so the others queue.
  expect([1, 2, 3, 4].map((piece) => take('mallory', `${piece}`, 120))).toEqual([true, false, false, false])
  expect(take('alice', 'a', 0)).toBe(true)
  await expect.poll(() => order.at(-1)).toBe('4')
  expect(order).toEqual(['1', 'a', '2', '3', '4'])
})

it('handles new requests between the pieces of many accounts that begin at once', async () => {
  const scheduler = createScheduler()
  const order: string[] = []
  const take = (userId: string, milliseconds: number) =>
    scheduler.runOrQueue(userId, () => {
      workFor(milliseconds)
      order.push(userId)
    })
  take('alice', 0)
  const crowd = Array.from({ length: 8 }, (_, index) => `stranger ${index}`)
  const begun = crowd.filter((userId) => take(userId, 110))
  take('alice', 0)
  // The limit of 200 ms per iteration is checked before a task starts: 0 and 110 pass, 220
  // doesn't.
  expect(begun).toHaveLength(2)
  await expect.poll(() => order.length).toBe(10)
  // alice queued last, but her average has halved from 50 to 25 ms, so her load is the lowest.
  expect(order[3]).toBe('alice')
})

it('continues after a piece has thrown', async () => {
  const scheduler = createScheduler()
  scheduler.runOrQueue('mallory', () => workFor(120))
  await new Promise<void>((resolve) => {
    const isDone = scheduler.runOrQueue('mallory', () => {
      throw new Error('a fault')
    })
    expect(isDone).toBe(false)
    // Resolves only if the client is scheduled again after the error.
    scheduler.runOrQueue('mallory', resolve)
  })
})

it('skips the reads of clients that have disconnected, but not their writes', async () => {
  const app = fastify({ forceCloseConnections: true })
  let abort = () => {}
  // Must be registered before `install`, so that the socket is already closed when the scheduler's
  // own hook checks it.
  app.addHook('preHandler', async ({ raw }) => {
    // Listens before aborting, or the event could be missed.
    const closed = once(raw.socket, 'close')
    abort()
    await closed
  })
  createScheduler().install(app, () => 'alice')
  const handled: string[] = []
  app.route({ method: ['GET', 'POST'], url: '/', handler: async ({ method }) => handled.push(method) })
  const url = await app.listen({ port: 0, host: '127.0.0.1' })
  for (const method of ['GET', 'POST']) {
    const client = new AbortController()
    abort = () => client.abort()
    await expect(fetch(url, { method, signal: client.signal })).rejects.toThrow()
  }
  await expect.poll(() => handled).toEqual(['POST'])
  await app.close()
})
