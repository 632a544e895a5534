import { randomUUID } from 'node:crypto'
import type { BackgroundJob } from '@/api/records'
import type { OnProgress } from '@/lib/transferProgress'
import type { DatabaseSwapResult } from '../data/dataFolder'
import { HttpError, notFound } from '../httpError'
import type { SignedInUser } from '../types'
import { currentReservation } from './memoryBudget'
import { tooManyRequests } from './scheduler'
import { createResponseRetention, type StoredResponse, storeResponse } from './storedResponses'

interface Job {
  userId: string
  tokenId?: string
  startedAt: number
  progress: BackgroundJob['progress']
  /** undefined while it is running. */
  outcome?: { result: StoredResponse } | { error: unknown }
}

type JobOwner = Pick<SignedInUser, 'id' | 'token'>

export type LongWork = ReturnType<typeof createLongWork>

const maxStoredResults = 20
const maxRunning = 100
/** At module level, since a restore is itself a job, and restarts the server before it ends. */
const jobs = new Map<string, Job>()
const retainResult = createResponseRetention(maxStoredResults)

/** Registers the result of a restore that was finished after the previous process was killed. */
export function registerRestoreResult({ jobId, userId, result }: DatabaseSwapResult): void {
  if (jobs.has(jobId)) return
  const outcome = { result: { read: async () => JSON.stringify(result), discard: () => {} } }
  jobs.set(jobId, { userId, startedAt: Date.now(), progress: null, outcome })
  retainResult(userId, () => jobs.delete(jobId))
}

/**
 * Background jobs, for work that may take over a minute: proxies close silent requests. A route returns what `start`
 * returns, and the client polls `GET /jobs/:id` until it has the result (`src/api/waitForJob.ts`).
 */
export function createLongWork(folder: string) {
  function start<T>(
    user: JobOwner,
    work: (onProgress: OnProgress, jobId: string) => Promise<T>,
  ): { job: BackgroundJob } {
    const running = [...jobs.values()].filter(({ userId, outcome }) => userId === user.id && !outcome).length
    if (running >= maxRunning) throw tooManyRequests()
    const id = randomUUID()
    const job: Job = { userId: user.id, tokenId: user.token?.id, startedAt: Date.now(), progress: null }
    jobs.set(id, job)
    // Starts asynchronously, so that work that throws at once becomes a failed job, too.
    const ended = Promise.resolve()
      .then(() =>
        work((progress) => {
          job.progress = progress
        }, id),
      )
      .then(
        async (result) => {
          job.outcome = { result: await storeResponse(folder, JSON.stringify(result ?? null)) }
        },
        (error: unknown) => {
          if (!(error instanceof HttpError)) console.error('Long work has failed:', error)
          job.outcome = { error }
        },
      )
      .catch((error: unknown) => {
        console.error('A result could not be kept:', error)
        job.outcome = { error }
      })
      .then(() => retainResult(user.id, () => deleteJob(id)))
    // The work may hold the whole request body.
    currentReservation.getStore()?.holdUntil(ended)
    return { job: { id, state: 'running', progress: null } }
  }

  function deleteJob(id: string): void {
    const { outcome } = jobs.get(id) ?? {}
    jobs.delete(id)
    if (outcome && 'result' in outcome) outcome.result.discard()
  }

  /** The state of a job. Only the user or token that started it may ask. */
  function poll(user: JobOwner, id: string): { job: BackgroundJob } | { result: StoredResponse } | { error: unknown } {
    const job = jobs.get(id)
    if (job?.userId !== user.id || (user.token && user.token.id !== job.tokenId)) throw notFound()
    return job.outcome ?? { job: { id, state: 'running', progress: job.progress } }
  }

  const isRunning = (id: string) => jobs.has(id) && !jobs.get(id)?.outcome

  return { start, getStatus: poll, isRunning }
}
