import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { Refusal } from '../refusal'

interface Account {
  /** Milliseconds of the thread, which time forgives. */
  taken: number
  /** What a piece of theirs has lately taken: whoever wants little goes first. */
  usual: number
  /** When `taken` was right. */
  at: number
  waiting: (() => void)[]
  timer?: NodeJS.Timeout
}

export type Scheduler = ReturnType<typeof createScheduler>

/** Milliseconds of the server's thread that an account may take at once. */
const maxTaken = 100
/** Of somebody who has had none yet, in milliseconds. */
const unknownPiece = 50
/** Of all who ask for the first time, before the others are heard. */
const maxRound = 200
/** Each millisecond of rest pays for so many of work: three quarters of the thread, while others want something, too. */
const paidByRest = 3
const maxDelay = 500
/** Milliseconds that any request costs beside its own work: thousands of small ones are much, too. */
const perRequest = 1
/** Whoever asked for nothing since then wants nothing. */
const quiet = 2000
export const maxWaiting = 1000
const portionSize = 100
/** Characters or bytes, where the pieces of a list tell theirs. */
const portionWeight = 4 * 2 ** 20
/** Not worth counting. */
export const maxUncounted = 64 * 2 ** 10
/** So long may connections be taken in before somebody's work goes on. */
const maxListening = 100
/** For whom something is done, however far from the request that asked for it. */
export const currentClient = new AsyncLocalStorage<string>()

/**
 * All that the server does, it does on one thread. Whoever has lately taken much of it goes on in turns, with pauses in
 * between: everybody else never waits for more than one piece of somebody's work.
 */
export function createScheduler() {
  const accounts = new Map<string, Account>()
  /** Whose next piece may begin. */
  const ready = new Set<Account>()
  let isGoingRound = false
  /** Milliseconds of work since the loop has last gone round. */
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

  /** Does a piece of work at once, or says false and does it later. All of one account keeps its order. */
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

  /** The same for whoever waits for what the work gives: each piece of something long. */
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

  /** A list of any length: a short one at once. `weigh` tells how long the text of each is, where texts are read. */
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

  /** The next piece of what has its turn: others are heard in between, and nothing of the same account overtakes it. */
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

  /** One piece in each round of the loop, however many accounts have some: in between, everybody else is heard. */
  function goRound(): void {
    if (isGoingRound || ready.size === 0) return
    isGoingRound = true
    setImmediate(() => {
      isGoingRound = false
      if (!listens()) doNext()
      goRound()
    })
  }

  /** Of whoever has taken least, and asks for little. */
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
      // Nobody waits for it here, and an error that nobody catches would end the server.
      console.error('Work has failed in its turn:', error)
    }
    goOn(account)
  }

  /**
   * Between two pieces of work, Node takes in a single new connection: behind hundreds of others, somebody's first request
   * would wait for hundreds of pieces. While new ones keep coming, the work rests.
   */
  function listens(): boolean {
    const now = performance.now()
    const isEnough = listeningSince !== null && now - listeningSince > maxListening
    const listensOn = isSomebodyNew && !isEnough
    listeningSince = listensOn ? (listeningSince ?? now) : null
    isSomebodyNew = false
    return listensOn
  }

  /** For requests, which `keyOf` gives to accounts. */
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
      // Its turn came when its body was read: a long one has taken a while already.
      if (!isJson(request) || request.body === undefined) take(key, handle)
      else if (sizeOf(request) > maxUncounted) goOnWith(accountOf(key), handle)
      else work(accountOf(key), handle)
    })
    // Whoever sends much is often told all of it again, which takes as long.
    app.addHook('preSerialization', (request, _, payload, done) => {
      const key = keyOf(request)
      const answer = () => currentClient.run(key, () => done(null, payload))
      if (isJson(request) && sizeOf(request) > maxUncounted) goOnWith(accountOf(key), answer)
      else answer()
    })
  }

  return { take, inTurn, inPortions, install }
}

/** Of a body that doesn't say it, as much as it may have. */
export function sizeOf({ headers, routeOptions }: FastifyRequest): number {
  return Number(headers['content-length']) || (headers['transfer-encoding'] ? routeOptions.bodyLimit : 0)
}

/** Of any length, and read as it comes: little of it is ever in memory. */
export const goesToDisk = ({ routeOptions }: FastifyRequest) => routeOptions.bodyLimit === Number.MAX_SAFE_INTEGER

/** Bodies of other types are files, which go to the disk as they come. */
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
