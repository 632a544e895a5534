import type { FastifyInstance, FastifyRequest } from 'fastify'

/** Milliseconds. */
const checkInterval = 250
const maxBlock = 1000

/** Puts the local time before every warning and error. */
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

/** Logs when the event loop was blocked for over a second, with the routes of the requests under way. No ids, no content. */
export function logEventLoopBlocks(app: FastifyInstance): void {
  const running = new Map<FastifyRequest, number>()
  let last = performance.now()
  const timer = setInterval(() => {
    const now = performance.now()
    if (now - last > checkInterval + maxBlock) {
      const names = new Set([...running.keys()].map(({ method, routeOptions: { url = '' } }) => `${method} ${url}`))
      const seconds = ((now - last - checkInterval) / 1000).toFixed(1)
      if (names.size > 0) {
        console.warn(`Everybody waited for ${seconds} s, while this was under way: ${[...names].join(', ')}`)
      }
    }
    last = now
    for (const [request, end] of running) if (end < now) running.delete(request)
  }, checkInterval)
  timer.unref()
  app.addHook('onRequest', async (request, reply) => {
    running.set(request, Number.POSITIVE_INFINITY)
    reply.raw.once('close', () => running.set(request, performance.now()))
  })
  app.addHook('onClose', async () => clearInterval(timer))
}
