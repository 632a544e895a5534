import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { Refusal } from '../refusal'

interface Account {
  /** Milliseconds of CPU time used recently. Decreases while the account is idle. */
  taken: number
  /** Average duration of the account's recent tasks, in milliseconds. Short ones go first. */
  usual: number
  /** When `taken` was last updated. */
  at: number
  waiting: (() => void)[]
  timer?: NodeJS.Timeout
}

export type Scheduler = ReturnType<typeof createScheduler>

/** Milliseconds of CPU time that an account may use without a pause. */
const maxTaken = 100
/** Assumed duration of a new account's first task, in milliseconds. */
const unknownPiece = 50
/** Milliseconds of work in one iteration of the event loop, for all accounts together. */
const maxRound = 200
/** Each idle millisecond makes up for three of work: an account gets at most three quarters of the CPU while others need it. */
const paidByRest = 3
const maxDelay = 500
/** Milliseconds charged for each request beside its own work, since thousands of small ones are expensive, too. */
const perRequest = 1
/** An account without requests for this long counts as idle, in milliseconds. */
const quiet = 2000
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
 * Shares the server's single thread between accounts. Long work is split into pieces. Accounts that have used much CPU time
 * pause between theirs, so that others never wait for more than one piece.
 */
export function createScheduler() {
  const accounts = new Map<string, Account>()
  /** Accounts whose next piece may run now. */
  const ready = new Set<Account>()
  let isGoingRound = false
  /** Milliseconds of work in this iteration of the event loop. */
  let roundTaken = 0
  let isSomebodyNew = false
  let listeningSince: number | null = null

  function accountOf(key: string): Account {
    const known = accounts.get(key)
    if (known) return known
    if (accounts.size >= 1000) forgetIdle()
    const account = { taken: 0, usual: unknownPiece, at: performance.now(), waiting: [] }
    accounts.set(key, account)
    return account
  }

  function forgetIdle(): void {
    const since = performance.now() - quiet
    for (const [key, { at, taken, waiting }] of accounts) {
      if (at < since - taken / paidByRest && waiting.length === 0) accounts.delete(key)
    }
  }

  function settle(account: Account): void {
    const now = performance.now()
    account.taken = Math.max(0, account.taken - (now - account.at) * paidByRest)
    account.at = now
  }

  function work(account: Account, piece: () => void): void {
    const begun = performance.now()
    try {
      piece()
    } finally {
      account.at = performance.now()
      account.taken += account.at - begun
      account.usual = (account.usual + account.at - begun) / 2
      if (roundTaken === 0) setImmediate(() => (roundTaken = 0))
      roundTaken += account.at - begun
    }
  }

  function othersWant(account: Account): boolean {
    const since = performance.now() - quiet
    for (const other of accounts.values()) if (other !== account && other.at > since) return true
    return false
  }

  /** Runs `piece` now, or queues it and returns false. Pieces of one account keep their order. */
  function take(key: string, piece: () => void): boolean {
    const account = accountOf(key)
    settle(account)
    if (account.waiting.length === 0 && account.taken <= maxTaken && roundTaken < maxRound) {
      work(account, piece)
      return true
    }
    account.waiting.push(piece)
    goOn(account)
    return false
  }

  /** Runs one piece of longer work when it is the account's turn, and resolves with its result. */
  function inTurn<T>(key: string, piece: () => T): Promise<T> {
    return new Promise((resolve, reject) => {
      take(key, () => {
        try {
          resolve(piece())
        } catch (error) {
          reject(error)
        }
      })
    })
  }

  /** Processes a list in portions, each in its own turn. `weigh`: the length of an item, where texts are read. */
  async function inPortions<T>(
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
      await inTurn(key, () => work(portion))
      from = to
    }
  }

  /** Queues the next piece of running work before all other pieces of the account. */
  function goOnWith(account: Account, piece: () => void): void {
    account.waiting.unshift(piece)
    goOn(account)
  }

  function goOn(account: Account): void {
    if (account.timer || ready.has(account) || account.waiting.length === 0) return
    function begin(): void {
      account.timer = undefined
      ready.add(account)
      goRound()
    }
    const delay = othersWant(account) ? Math.min(maxDelay, (account.taken - maxTaken) / paidByRest) : 0
    if (delay > 0) account.timer = setTimeout(begin, delay)
    else begin()
  }

  /** Runs one piece in each iteration of the event loop, so that new requests are handled in between. */
  function goRound(): void {
    if (isGoingRound || ready.size === 0) return
    isGoingRound = true
    setImmediate(() => {
      isGoingRound = false
      if (!listens()) doNext()
      goRound()
    })
  }

  /** Runs the next piece of the account with the least recent CPU time and the shortest tasks. */
  function doNext(): void {
    let account: Account | undefined
    const weigh = ({ taken, usual }: Account) => taken + usual
    for (const one of ready) if (!account || weigh(one) < weigh(account)) account = one
    if (!account) return
    ready.delete(account)
    settle(account)
    try {
      const piece = account.waiting.shift()
      if (piece) work(account, piece)
    } catch (error) {
      // An uncaught error would end the process.
      console.error('Work has failed in its turn:', error)
    }
    goOn(account)
  }

  /**
   * Whether to pause the work for new connections. Node accepts only one of them in each iteration of the event loop: behind
   * hundreds of others, a first request would wait for hundreds of pieces.
   */
  function listens(): boolean {
    const now = performance.now()
    const isEnough = listeningSince !== null && now - listeningSince > maxListening
    const listensOn = isSomebodyNew && !isEnough
    listeningSince = listensOn ? (listeningSince ?? now) : null
    isSomebodyNew = false
    return listensOn
  }

  /** Schedules all requests. `keyOf`: the account of a request. */
  function install(app: FastifyInstance, keyOf: (request: FastifyRequest) => string): void {
    app.server.on('connection', () => {
      isSomebodyNew = true
    })
    app.addHook('onRequest', async (request) => {
      const account = accountOf(keyOf(request))
      account.taken += perRequest
      if (account.waiting.length >= maxWaiting) throw tooMuchAtOnce()
    })
    app.addHook('preHandler', (request, _, done) => {
      const key = keyOf(request)
      const handle = () => currentClient.run(key, done)
      // A JSON body had its turn when it was parsed. Parsing a large one has used much of it already.
      if (!isJson(request) || request.body === undefined) take(key, handle)
      else if (sizeOf(request) > maxUncounted) goOnWith(accountOf(key), handle)
      else work(accountOf(key), handle)
    })
    // The response to a large request is often as large, and takes as long to serialize.
    app.addHook('preSerialization', (request, _, payload, done) => {
      const key = keyOf(request)
      const answer = () => currentClient.run(key, () => done(null, payload))
      if (isJson(request) && sizeOf(request) > maxUncounted) goOnWith(accountOf(key), answer)
      else answer()
    })
  }

  return { take, inTurn, inPortions, install }
}

/** The length of the body. For chunked bodies, the limit of the route. */
export function sizeOf({ headers, routeOptions }: FastifyRequest): number {
  return Number(headers['content-length']) || (headers['transfer-encoding'] ? routeOptions.bodyLimit : 0)
}

/** The route streams its body to the disk, whatever its length. */
export const goesToDisk = ({ routeOptions }: FastifyRequest) => routeOptions.bodyLimit === Number.MAX_SAFE_INTEGER

/** Bodies of other types are files, and are streamed to the disk. */
export const isJson = ({ headers }: FastifyRequest) => headers['content-type']?.startsWith('application/json') === true

export function tooMuchOfAll(): Refusal {
  return new Refusal(503, 'BUSY', {
    en: 'The server has too much to send and to take in at this moment. Please try again shortly.',
    zh: '服务器当前传输的数据过多，请稍后重试',
  })
}

export function tooMuchAtOnce(): Refusal {
  return new Refusal(429, 'TOO_MUCH_AT_ONCE', {
    en: 'The server is still busy with your other requests. Please try again in a moment.',
    zh: '服务器仍在处理你的其他请求，请稍后重试',
  })
}
