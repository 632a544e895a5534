import { randomUUID } from 'node:crypto'
import type { LongJob } from '@/api/records'
import type { OnProgress } from '@/lib/transferProgress'
import { notFound, Refusal } from './refusal'
import type { SignedInUser } from './types'

interface Job {
  userId: string
  /** Of the program that has started it; people have none. */
  tokenId?: string
  startedAt: number
  progress: LongJob['progress']
  /** Settled once the work has ended. */
  ended?: { result: unknown } | { error: unknown }
}

type Starter = Pick<SignedInUser, 'id' | 'token'>

export type LongWork = ReturnType<typeof createLongWork>

/** How long an answer waits for whoever asked for it. */
const keptFor = 60 * 60_000
/** Outlives a restart on other data, which is such work itself. */
const jobs = new Map<string, Job>()

/**
 * Work that may take longer than a silent request lives: proxies cut one after a minute. A route answers
 * `start(user, work)` at once; the page then asks for the job (`GET /jobs/:id`) until it has its result.
 */
export function createLongWork() {
  function start<T>(user: Starter, work: (onProgress: OnProgress) => Promise<T>): { job: LongJob } {
    const id = randomUUID()
    const job: Job = { userId: user.id, tokenId: user.token?.id, startedAt: Date.now(), progress: null }
    jobs.set(id, job)
    // A step of its own: work that fails at once is a failed job like any other.
    void Promise.resolve()
      .then(() =>
        work((progress) => {
          job.progress = progress
        }),
      )
      .then(
        (result) => {
          job.ended = { result }
        },
        (error: unknown) => {
          if (!(error instanceof Refusal)) console.error('Long work has failed:', error)
          job.ended = { error }
        },
      )
      .then(() => setTimeout(() => jobs.delete(id), keptFor).unref())
    return { job: { id, state: 'running', progress: null } }
  }

  /** How far it is, for its starter alone; in the end what the work gave or threw. */
  function look(user: Starter, id: string): { job: LongJob } | { result: unknown } | { error: unknown } {
    const job = jobs.get(id)
    if (job?.userId !== user.id || (user.token && user.token.id !== job.tokenId)) throw notFound()
    return job.ended ?? { job: { id, state: 'running', progress: job.progress } }
  }

  return { start, look }
}
