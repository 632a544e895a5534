import type { FastifyInstance, FastifyRequest } from 'fastify'

/** Milliseconds. */
const checkInterval = 250
const maxBlockedTime = 1000

/** Puts the local time before every warning and error. */
export function addLogTimestamps(): void {
  for (const level of ['warn', 'error'] as const) {
    const log = console[level].bind(console)
    console[level] = (first: unknown, ...rest: unknown[]) => {
      const time = new Date().toLocaleString('sv-SE')
      if (typeof first === 'string') log(`${time} ${first}`, ...rest)
      else log(time, first, ...rest)
    }
  }
}

/** Logs when the event loop was blocked for over a second, with the routes of the current requests, but no ids. */
export function logEventLoopBlocks(app: FastifyInstance): void {
  const requestEnds = new Map<FastifyRequest, number>()
  let lastCheck = performance.now()
  const timer = setInterval(() => {
    const now = performance.now()
    if (now - lastCheck > checkInterval + maxBlockedTime) {
      const names = new Set([...requestEnds.keys()].map(({ method, routeOptions: { url = '' } }) => `${method} ${url}`))
      const seconds = ((now - lastCheck - checkInterval) / 1000).toFixed(1)
      if (names.size > 0) {
        console.warn(`Everybody waited for ${seconds} s, while this was under way: ${[...names].join(', ')}`)
      }
    }
    lastCheck = now
    for (const [request, end] of requestEnds) if (end < now) requestEnds.delete(request)
  }, checkInterval)
  timer.unref()
  app.addHook('onRequest', async (request, reply) => {
    requestEnds.set(request, Number.POSITIVE_INFINITY)
    reply.raw.once('close', () => requestEnds.set(request, performance.now()))
  })
  app.addHook('onClose', async () => clearInterval(timer))
}
