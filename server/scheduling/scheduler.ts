import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { HttpError } from '../httpError'

interface Client {
  /** Milliseconds of CPU time used recently. Decreases while the client is idle. */
  cpuTime: number
  /** Average duration of the client's recent tasks, in milliseconds. Short ones go first. */
  averageDuration: number
  /** When `cpuTime` was last updated. */
  updatedAt: number
  waiting: (() => void)[]
  timer?: NodeJS.Timeout
}

export type Scheduler = ReturnType<typeof createScheduler>

/** Milliseconds of CPU time that a client may use without a pause. */
const maxCpuTime = 100
/** Assumed duration of a new client's first task, in milliseconds. */
const defaultDuration = 50
/** Milliseconds of work in one iteration of the event loop, for all clients together. */
const maxWorkPerIteration = 200
/** Each idle millisecond offsets three of work, so a client gets at most 75% of the CPU while others need it. */
const recoveryRate = 3
const maxDelay = 500
/** Milliseconds charged for each request beside its own work, since thousands of small ones are expensive, too. */
const requestCost = 1
/** A client without requests for this long counts as idle, in milliseconds. */
const idleTimeout = 2000
export const maxWaiting = 1000
const portionSize = 100
/** Characters or bytes of one portion, if `loadOf` is given. */
const portionWeight = 4 * 2 ** 20
/** Bytes. Smaller bodies and responses aren't tracked. */
export const maxUntrackedSize = 64 * 2 ** 10
/** Milliseconds that work may pause for new connections. */
const maxConnectionPause = 100
export const currentClient = new AsyncLocalStorage<string>()

/** Clients that have used much CPU time pause between their tasks, so that others never wait for more than one. */
export function createScheduler() {
  const clients = new Map<string, Client>()
  /** Clients whose next task may run now. */
  const ready = new Set<Client>()
  let isScheduled = false
  /** Milliseconds of work in this iteration of the event loop. */
  let iterationWork = 0
  let hasNewConnection = false
  let pausedSince: number | null = null

  function getClient(key: string): Client {
    const existing = clients.get(key)
    if (existing) return existing
    if (clients.size >= 1000) dropIdleClients()
    const client = { cpuTime: 0, averageDuration: defaultDuration, updatedAt: performance.now(), waiting: [] }
    clients.set(key, client)
    return client
  }

  function dropIdleClients(): void {
    const since = performance.now() - idleTimeout
    for (const [key, { updatedAt, cpuTime, waiting }] of clients) {
      if (updatedAt < since - cpuTime / recoveryRate && waiting.length === 0) clients.delete(key)
    }
  }

  function updateUsage(client: Client): void {
    const now = performance.now()
    client.cpuTime = Math.max(0, client.cpuTime - (now - client.updatedAt) * recoveryRate)
    client.updatedAt = now
  }

  function runNow(client: Client, task: () => void): void {
    const startedAt = performance.now()
    try {
      task()
    } finally {
      client.updatedAt = performance.now()
      client.cpuTime += client.updatedAt - startedAt
      client.averageDuration = (client.averageDuration + client.updatedAt - startedAt) / 2
      if (iterationWork === 0) setImmediate(() => (iterationWork = 0))
      iterationWork += client.updatedAt - startedAt
    }
  }

  function hasActiveOthers(client: Client): boolean {
    const since = performance.now() - idleTimeout
    for (const other of clients.values()) if (other !== client && other.updatedAt > since) return true
    return false
  }

  /** Runs `task` now, or queues it and returns false. Tasks of one client keep their order. */
  function runOrQueue(key: string, task: () => void): boolean {
    const client = getClient(key)
    updateUsage(client)
    if (client.waiting.length === 0 && client.cpuTime <= maxCpuTime && iterationWork < maxWorkPerIteration) {
      runNow(client, task)
      return true
    }
    client.waiting.push(task)
    schedule(client)
    return false
  }

  /** Runs one step of longer work when the client may continue, and resolves with its result. */
  function runTask<T>(key: string, task: () => T): Promise<T> {
    return new Promise((resolve, reject) => {
      runOrQueue(key, () => {
        try {
          resolve(task())
        } catch (error) {
          reject(error)
        }
      })
    })
  }

  /** Processes a list in portions, each as a task. `loadOf`: the length of an item, where texts are read. */
  async function runInPortions<T>(
    key: string,
    items: readonly T[],
    processPortion: (portion: readonly T[]) => void,
    weigh: (item: T) => number = () => 0,
  ): Promise<void> {
    let from = 0
    while (from < items.length) {
      let to = from
      let weight = 0
      while (to < items.length && to < from + portionSize && (to === from || weight < portionWeight)) {
        weight += weigh(items[to] as T)
        to += 1
      }
      const portion = items.slice(from, to)
      await runTask(key, () => processPortion(portion))
      from = to
    }
  }

  /** Queues the next task of running work before all other tasks of the client. */
  function runNext(client: Client, task: () => void): void {
    client.waiting.unshift(task)
    schedule(client)
  }

  function schedule(client: Client): void {
    if (client.timer || ready.has(client) || client.waiting.length === 0) return
    function markReady(): void {
      client.timer = undefined
      ready.add(client)
      scheduleIteration()
    }
    const delay = hasActiveOthers(client) ? Math.min(maxDelay, (client.cpuTime - maxCpuTime) / recoveryRate) : 0
    if (delay > 0) client.timer = setTimeout(markReady, delay)
    else markReady()
  }

  /** Runs one task in each iteration of the event loop, so that new requests are handled in between. */
  function scheduleIteration(): void {
    if (isScheduled || ready.size === 0) return
    isScheduled = true
    setImmediate(() => {
      isScheduled = false
      if (!isAcceptingConnections()) runBestTask()
      scheduleIteration()
    })
  }

  /** Runs the next task of the client with the least recent CPU time and the shortest tasks. */
  function runBestTask(): void {
    let client: Client | undefined
    const loadOf = ({ cpuTime, averageDuration }: Client) => cpuTime + averageDuration
    for (const one of ready) if (!client || loadOf(one) < loadOf(client)) client = one
    if (!client) return
    ready.delete(client)
    updateUsage(client)
    try {
      const task = client.waiting.shift()
      if (task) runNow(client, task)
    } catch (error) {
      // An uncaught error would end the process.
      console.error('Work has failed in its turn:', error)
    }
    schedule(client)
  }

  /**
   * Whether to pause the work for new connections. Node accepts only one in each iteration of the event loop: behind
   * hundreds of others, a first request would wait for hundreds of tasks.
   */
  function isAcceptingConnections(): boolean {
    const now = performance.now()
    const isPauseOver = pausedSince !== null && now - pausedSince > maxConnectionPause
    const isAccepting = hasNewConnection && !isPauseOver
    pausedSince = isAccepting ? (pausedSince ?? now) : null
    hasNewConnection = false
    return isAccepting
  }

  function install(app: FastifyInstance, keyOf: (request: FastifyRequest) => string): void {
    app.server.on('connection', () => {
      hasNewConnection = true
    })
    app.addHook('onRequest', async (request) => {
      const client = getClient(keyOf(request))
      client.cpuTime += requestCost
      if (client.waiting.length >= maxWaiting) throw tooManyRequests()
    })
    app.addHook('preHandler', (request, _, done) => {
      const key = keyOf(request)
      const handle = () => currentClient.run(key, () => done(isAbandoned(request) ? clientDisconnected() : undefined))
      // Requests with a JSON body were queued for its parsing already. Large ones go before the client's other tasks.
      if (!isJson(request) || request.body === undefined) runOrQueue(key, handle)
      else if (sizeOf(request) > maxUntrackedSize) runNext(getClient(key), handle)
      else runNow(getClient(key), handle)
    })
    // The response to a large request is often as large, and takes as long to serialize.
    app.addHook('preSerialization', (request, _, payload, done) => {
      const key = keyOf(request)
      const serialize = () => currentClient.run(key, () => done(null, payload))
      if (isJson(request) && sizeOf(request) > maxUntrackedSize) runNext(getClient(key), serialize)
      else serialize()
    })
  }

  return { runOrQueue, runTask, runInPortions, install }
}

/** The length of the body. For chunked bodies, the limit of the route. */
export function sizeOf({ headers, routeOptions }: FastifyRequest): number {
  return Number(headers['content-length']) || (headers['transfer-encoding'] ? routeOptions.bodyLimit : 0)
}

/** The route streams its body to the disk, whatever its length. */
export const isStreamedToDisk = ({ routeOptions }: FastifyRequest) => routeOptions.bodyLimit === Number.MAX_SAFE_INTEGER

/** Bodies of other types are files, and are streamed to the disk. */
export const isJson = ({ headers }: FastifyRequest) => headers['content-type']?.startsWith('application/json') === true

/** Nobody receives the response, so the work can be skipped. Other methods may write, and run anyway. */
const isAbandoned = ({ method, raw }: FastifyRequest) => method === 'GET' && raw.socket.destroyed

export const clientDisconnected = () => Object.assign(new Error('The client has disconnected.'), { code: 'ECONNRESET' })

export function serverBusy(): HttpError {
  return new HttpError(503, 'BUSY', {
    en: 'The server has too much to send and to take in at this moment. Please try again shortly.',
    zh: '服务器当前传输的数据过多，请稍后重试',
  })
}

export function tooManyRequests(): HttpError {
  return new HttpError(429, 'TOO_MUCH_AT_ONCE', {
    en: 'The server is still busy with your other requests. Please try again in a moment.',
    zh: '服务器仍在处理你的其他请求，请稍后重试',
  })
}
