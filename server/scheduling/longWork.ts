import { randomUUID } from 'node:crypto'
import type { BackgroundJob } from '@/api/records'
import type { OnProgress } from '@/lib/transferProgress'
import type { DatabaseSwapResult } from '../data/dataFolder'
import { notFound, Refusal } from '../refusal'
import type { SignedInUser } from '../types'
import { currentReservation } from './memoryBudget'
import { tooMuchAtOnce } from './scheduler'
import { createResponseRetention, type StoredResponse, storeResponse } from './storedResponses'

interface Job {
  userId: string
  /** Of the program that has started it; people have none. */
  tokenId?: string
  startedAt: number
  progress: BackgroundJob['progress']
  /** Settled once the work has ended. */
  ended?: { result: StoredResponse } | { error: unknown }
}

type Starter = Pick<SignedInUser, 'id' | 'token'>

export type LongWork = ReturnType<typeof createLongWork>

/** Of one account. */
const maxKept = 20
/** Of one account, with what waits for its turn: nobody has more to do at once. */
const maxRunning = 100
/** Outlives a restart on other data, which is such work itself. */
const jobs = new Map<string, Job>()
const keep = createResponseRetention(maxKept)

/** Of work that a killed server had made final: it is done by now. */
export function recallResult({ jobId, userId, result }: DatabaseSwapResult): void {
  if (jobs.has(jobId)) return
  const ended = { result: { read: async () => JSON.stringify(result), drop: () => {} } }
  jobs.set(jobId, { userId, startedAt: Date.now(), progress: null, ended })
  keep(userId, () => jobs.delete(jobId))
}

/**
 * Work that may take longer than a silent request lives: proxies cut one after a minute. A route answers
 * `start(user, work)` at once; the page then asks for the job (`GET /jobs/:id`) until it has its result.
 */
export function createLongWork(folder: string) {
  function start<T>(
    user: Starter,
    work: (onProgress: OnProgress, jobId: string) => Promise<T>,
  ): { job: BackgroundJob } {
    const running = [...jobs.values()].filter(({ userId, ended }) => userId === user.id && !ended).length
    if (running >= maxRunning) throw tooMuchAtOnce()
    const id = randomUUID()
    const job: Job = { userId: user.id, tokenId: user.token?.id, startedAt: Date.now(), progress: null }
    jobs.set(id, job)
    // A step of its own: work that fails at once is a failed job like any other.
    const ended = Promise.resolve()
      .then(() =>
        work((progress) => {
          job.progress = progress
        }, id),
      )
      .then(
        async (result) => {
          job.ended = { result: await storeResponse(folder, JSON.stringify(result ?? null)) }
        },
        (error: unknown) => {
          if (!(error instanceof Refusal)) console.error('Long work has failed:', error)
          job.ended = { error }
        },
      )
      .catch((error: unknown) => {
        console.error('A result could not be kept:', error)
        job.ended = { error }
      })
      .then(() => keep(user.id, () => forget(id)))
    // It may hold all that was sent.
    currentReservation.getStore()?.until(ended)
    return { job: { id, state: 'running', progress: null } }
  }

  function forget(id: string): void {
    const { ended } = jobs.get(id) ?? {}
    jobs.delete(id)
    if (ended && 'result' in ended) ended.result.drop()
  }

  /** How far it is, for its starter alone; in the end what the work gave, as JSON, or threw. */
  function look(user: Starter, id: string): { job: BackgroundJob } | { result: StoredResponse } | { error: unknown } {
    const job = jobs.get(id)
    if (job?.userId !== user.id || (user.token && user.token.id !== job.tokenId)) throw notFound()
    return job.ended ?? { job: { id, state: 'running', progress: job.progress } }
  }

  const isRunning = (id: string) => jobs.has(id) && !jobs.get(id)?.ended

  return { start, look, isRunning }
}
