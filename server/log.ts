import type { FastifyInstance, FastifyRequest } from 'fastify'

const lookEvery = 250
const maxStandstill = 1000

/** Whatever the server says of itself says when. */
export function addLogTimestamps(): void {
  for (const level of ['warn', 'error'] as const) {
    const say = console[level].bind(console)
    console[level] = (first: unknown, ...rest: unknown[]) => {
      const time = new Date().toLocaleString('sv-SE')
      if (typeof first === 'string') say(`${time} ${first}`, ...rest)
      else say(time, first, ...rest)
    }
  }
}

/** Everything shares one thread. What goes on while it is held for longer than a second is named, without ids or words. */
export function logEventLoopBlocks(app: FastifyInstance): void {
  /** When each ended; those that go on have no end yet. */
  const underWay = new Map<FastifyRequest, number>()
  let last = performance.now()
  const timer = setInterval(() => {
    const now = performance.now()
    if (now - last > lookEvery + maxStandstill) {
      const names = new Set([...underWay.keys()].map(({ method, routeOptions: { url = '' } }) => `${method} ${url}`))
      const seconds = ((now - last - lookEvery) / 1000).toFixed(1)
      if (names.size > 0) {
        console.warn(`Everybody waited for ${seconds} s, while this was under way: ${[...names].join(', ')}`)
      }
    }
    last = now
    for (const [request, end] of underWay) if (end < now) underWay.delete(request)
  }, lookEvery)
  timer.unref()
  app.addHook('onRequest', async (request, reply) => {
    underWay.set(request, Number.POSITIVE_INFINITY)
    reply.raw.once('close', () => underWay.set(request, performance.now()))
  })
  app.addHook('onClose', async () => clearInterval(timer))
}
