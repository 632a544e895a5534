import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { HttpError } from '../httpError'

interface Account {
  /** Milliseconds of CPU time used recently. Decreases while the account is idle. */
  cpuTime: number
  /** Average duration of the account's recent tasks, in milliseconds. Short ones go first. */
  averageDuration: number
  /** When `cpuTime` was last updated. */
  at: number
  waiting: (() => void)[]
  timer?: NodeJS.Timeout
}

export type Scheduler = ReturnType<typeof createScheduler>

/** Milliseconds of CPU time that an account may use without a pause. */
const maxCpuTime = 100
/** Assumed duration of a new account's first task, in milliseconds. */
const defaultDuration = 50
/** Milliseconds of work in one iteration of the event loop, for all accounts together. */
const maxRound = 200
/** Each idle millisecond offsets three of work, so an account gets at most 75% of the CPU while others need it. */
const paidByRest = 3
const maxDelay = 500
/** Milliseconds charged for each request beside its own work, since thousands of small ones are expensive, too. */
const perRequest = 1
/** An account without requests for this long counts as idle, in milliseconds. */
const idleAfter = 2000
export const maxWaiting = 1000
const portionSize = 100
/** Characters or bytes of one portion, if `weigh` is given. */
const portionWeight = 4 * 2 ** 20
/** Bytes. Smaller bodies and responses aren't tracked. */
export const maxUncounted = 64 * 2 ** 10
/** Milliseconds that work may pause for new connections. */
const maxListening = 100
export const currentClient = new AsyncLocalStorage<string>()

/**
 * Shares the server's single thread between accounts. Long work is split into tasks. Accounts that have used much CPU
 * time pause between theirs, so that others never wait for more than one task.
 */
export function createScheduler() {
  const accounts = new Map<string, Account>()
  /** Accounts whose next task may run now. */
  const ready = new Set<Account>()
  let isScheduled = false
  /** Milliseconds of work in this iteration of the event loop. */
  let roundTaken = 0
  let hasNewConnection = false
  let listeningSince: number | null = null

  function accountOf(key: string): Account {
    const known = accounts.get(key)
    if (known) return known
    if (accounts.size >= 1000) forgetIdle()
    const account = { cpuTime: 0, averageDuration: defaultDuration, at: performance.now(), waiting: [] }
    accounts.set(key, account)
    return account
  }

  function forgetIdle(): void {
    const since = performance.now() - idleAfter
    for (const [key, { at, cpuTime, waiting }] of accounts) {
      if (at < since - cpuTime / paidByRest && waiting.length === 0) accounts.delete(key)
    }
  }

  function updateUsage(account: Account): void {
    const now = performance.now()
    account.cpuTime = Math.max(0, account.cpuTime - (now - account.at) * paidByRest)
    account.at = now
  }

  function work(account: Account, task: () => void): void {
    const begun = performance.now()
    try {
      task()
    } finally {
      account.at = performance.now()
      account.cpuTime += account.at - begun
      account.averageDuration = (account.averageDuration + account.at - begun) / 2
      if (roundTaken === 0) setImmediate(() => (roundTaken = 0))
      roundTaken += account.at - begun
    }
  }

  function hasActiveOthers(account: Account): boolean {
    const since = performance.now() - idleAfter
    for (const other of accounts.values()) if (other !== account && other.at > since) return true
    return false
  }

  /** Runs `task` now, or queues it and returns false. Tasks of one account keep their order. */
  function runOrQueue(key: string, task: () => void): boolean {
    const account = accountOf(key)
    updateUsage(account)
    if (account.waiting.length === 0 && account.cpuTime <= maxCpuTime && roundTaken < maxRound) {
      work(account, task)
      return true
    }
    account.waiting.push(task)
    schedule(account)
    return false
  }

  /** Runs one task of longer work when it is the account's turn, and resolves with its result. */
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

  /** Processes a list in portions, each in its own turn. `weigh`: the length of an item, where texts are read. */
  async function runInPortions<T>(
    key: string,
    items: readonly T[],
    work: (portion: readonly T[]) => void,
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
      await runTask(key, () => work(portion))
      from = to
    }
  }

  /** Queues the next task of running work before all other tasks of the account. */
  function runNext(account: Account, task: () => void): void {
    account.waiting.unshift(task)
    schedule(account)
  }

  function schedule(account: Account): void {
    if (account.timer || ready.has(account) || account.waiting.length === 0) return
    function begin(): void {
      account.timer = undefined
      ready.add(account)
      runNextSoon()
    }
    const delay = hasActiveOthers(account) ? Math.min(maxDelay, (account.cpuTime - maxCpuTime) / paidByRest) : 0
    if (delay > 0) account.timer = setTimeout(begin, delay)
    else begin()
  }

  /** Runs one task in each iteration of the event loop, so that new requests are handled in between. */
  function runNextSoon(): void {
    if (isScheduled || ready.size === 0) return
    isScheduled = true
    setImmediate(() => {
      isScheduled = false
      if (!isAcceptingConnections()) doNext()
      runNextSoon()
    })
  }

  /** Runs the next task of the account with the least recent CPU time and the shortest tasks. */
  function doNext(): void {
    let account: Account | undefined
    const weigh = ({ cpuTime, averageDuration }: Account) => cpuTime + averageDuration
    for (const one of ready) if (!account || weigh(one) < weigh(account)) account = one
    if (!account) return
    ready.delete(account)
    updateUsage(account)
    try {
      const task = account.waiting.shift()
      if (task) work(account, task)
    } catch (error) {
      // An uncaught error would end the process.
      console.error('Work has failed in its turn:', error)
    }
    schedule(account)
  }

  /**
   * Whether to pause the work for new connections. Node accepts only one in each iteration of the event loop: behind
   * hundreds of others, a first request would wait for hundreds of tasks.
   */
  function isAcceptingConnections(): boolean {
    const now = performance.now()
    const isEnough = listeningSince !== null && now - listeningSince > maxListening
    const isAccepting = hasNewConnection && !isEnough
    listeningSince = isAccepting ? (listeningSince ?? now) : null
    hasNewConnection = false
    return isAccepting
  }

  /** Schedules all requests. `keyOf`: the account of a request. */
  function install(app: FastifyInstance, keyOf: (request: FastifyRequest) => string): void {
    app.server.on('connection', () => {
      hasNewConnection = true
    })
    app.addHook('onRequest', async (request) => {
      const account = accountOf(keyOf(request))
      account.cpuTime += perRequest
      if (account.waiting.length >= maxWaiting) throw tooMuchAtOnce()
    })
    app.addHook('preHandler', (request, _, done) => {
      const key = keyOf(request)
      const handle = () => currentClient.run(key, done)
      // A JSON body had its turn when it was parsed. Parsing a large one has used much of it already.
      if (!isJson(request) || request.body === undefined) runOrQueue(key, handle)
      else if (sizeOf(request) > maxUncounted) runNext(accountOf(key), handle)
      else work(accountOf(key), handle)
    })
    // The response to a large request is often as large, and takes as long to serialize.
    app.addHook('preSerialization', (request, _, payload, done) => {
      const key = keyOf(request)
      const answer = () => currentClient.run(key, () => done(null, payload))
      if (isJson(request) && sizeOf(request) > maxUncounted) runNext(accountOf(key), answer)
      else answer()
    })
  }

  return { runOrQueue, runTask, runInPortions, install }
}

/** The length of the body. For chunked bodies, the limit of the route. */
export function sizeOf({ headers, routeOptions }: FastifyRequest): number {
  return Number(headers['content-length']) || (headers['transfer-encoding'] ? routeOptions.bodyLimit : 0)
}

/** The route streams its body to the disk, whatever its length. */
export const goesToDisk = ({ routeOptions }: FastifyRequest) => routeOptions.bodyLimit === Number.MAX_SAFE_INTEGER

/** Bodies of other types are files, and are streamed to the disk. */
export const isJson = ({ headers }: FastifyRequest) => headers['content-type']?.startsWith('application/json') === true

export function tooMuchOfAll(): HttpError {
  return new HttpError(503, 'BUSY', {
    en: 'The server has too much to send and to take in at this moment. Please try again shortly.',
    zh: '服务器当前传输的数据过多，请稍后重试',
  })
}

export function tooMuchAtOnce(): HttpError {
  return new HttpError(429, 'TOO_MUCH_AT_ONCE', {
    en: 'The server is still busy with your other requests. Please try again in a moment.',
    zh: '服务器仍在处理你的其他请求，请稍后重试',
  })
}
