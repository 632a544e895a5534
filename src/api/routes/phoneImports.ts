/*
 * Starts, cancels and retries import jobs that run on the server, and follows a job until it ends.
 * The plain requests share one helper, which unwraps `job` from the answer and turns failures into
 * errors with a translated text. Following a job combines an event stream with a plain read after
 * each stream, and reconnects a limited number of times.
 */
import { type TextIn, t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { wait } from '@/lib/wait'
import { callServer } from '../callServer'
import { readEvents } from '../eventStream'
import { apiErrorFrom } from '../request'
import { route, withQuery, workspaceQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import '../texts'

export interface MiCloudImportJob {
  id: string
  /** The first three are active. */
  status: 'queued' | 'running' | 'cancelling' | 'completed' | 'partial' | 'failed' | 'cancelled'
  processed: number
  total: number
  succeeded: number
  failed: number
  currentExternalId?: string
  errors: string[]
  error?: string
}

/**
 * Counts the attempts after the first, so there are at most six, with waits of 1, 2, 3, 4 and 5
 * seconds between them.
 */
const maxReconnects = 5
const base = '/micloud/import-jobs'

/**
 * Tests for the active states, so a status missing from this list counts as finished and ends the
 * following.
 */
export function isMiCloudJobFinished({ status }: MiCloudImportJob): boolean {
  return !['queued', 'running', 'cancelling'].includes(status)
}

export function createMiCloudImportJob(
  cookie: string,
  noteIds: readonly string[],
  notebookId?: string,
): Promise<MiCloudImportJob> {
  return requestJob(withQuery(base, workspaceQuery()), 'create', { cookie, noteIds, notebookId })
}

async function requestJob(path: string, errorKey: TextIn<'miCloudJobs'>, body?: object): Promise<MiCloudImportJob> {
  const job = await request(path, errorKey, body)
  // An ok answer without a job is an error here, whereas `getActiveMiCloudImportJob` passes the
  // null on.
  if (!job) throw new Error(`${t(`miCloudJobs.${errorKey}`)}200`)
  return job
}

async function request(path: string, errorKey: TextIn<'miCloudJobs'>, body?: object): Promise<MiCloudImportJob | null> {
  // The presence of `body` selects POST. This is why cancelling passes an empty object: without
  // it, the request would be a GET.
  const call = body && { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }
  return callServer(getBaseUrl() + path, { ...call }, async (response) => {
    const answer = (await response.json().catch(() => ({}))) as { job?: MiCloudImportJob | null }
    // 409: another import is running. Return that one.
    if (response.ok || (response.status === 409 && answer.job)) return answer.job ?? null
    throw apiErrorFrom(response.status, answer, t(`miCloudJobs.${errorKey}`) + response.status)
  })
}

export const getActiveMiCloudImportJob = () => request(`${base}/active`, 'read')

export const cancelMiCloudImportJob = (id: string) => requestJob(route`/micloud/import-jobs/${id}/cancel`, 'cancel', {})

export function retryFailedMiCloudImport(id: string, cookie: string): Promise<MiCloudImportJob> {
  return requestJob(route`/micloud/import-jobs/${id}/retry-failed`, 'retry', { cookie })
}

type OnJob = (job: MiCloudImportJob) => void

/** Reports each state of the job until it ends. If the connection is lost, the error says that the job continues. */
export async function followMiCloudImportJob(
  first: MiCloudImportJob,
  onJob: OnJob,
  signal: AbortSignal,
): Promise<MiCloudImportJob> {
  let job = first
  function update(next: MiCloudImportJob): void {
    job = next
    // After an abort the state is still stored, but no longer reported.
    if (!signal.aborted) onJob(next)
  }
  update(first)
  let lastError: unknown
  for (let attempt = 0; attempt <= maxReconnects; attempt += 1) {
    if (isMiCloudJobFinished(job)) return job
    if (attempt > 0) await wait(Math.min(1000 * attempt, 5000))
    // The signal may have been aborted during the wait, which doesn't receive it.
    signal.throwIfAborted()
    try {
      await followJob(job.id, update, signal)
      if (isMiCloudJobFinished(job)) return job
      // A stream can end before it has delivered a final state, so the job is read once more. If
      // it is still active, the next attempt opens a new stream.
      update(await requestJob(route`/micloud/import-jobs/${job.id}`, 'read'))
    } catch (error) {
      // A restarted server doesn't know the job any more.
      if (signal.aborted || statusOf(error) === 404) throw error
      lastError = error
    }
  }
  // The read in the last attempt may have returned a finished job, which the loop doesn't check
  // again.
  if (isMiCloudJobFinished(job)) return job
  throw new Error(t('miCloudJobs.goesOn') + ((lastError as Error | undefined)?.message || t('miCloudJobs.network')))
}

function followJob(id: string, onJob: OnJob, signal: AbortSignal): Promise<void> {
  const call = { headers: { Accept: 'text/event-stream' }, cache: 'no-store', signal } as const
  return callServer(getBaseUrl() + route`/micloud/import-jobs/${id}/events`, call, async (response) => {
    if (!response.ok || !response.body) {
      const answer = await response.json().catch(() => ({}))
      throw apiErrorFrom(response.status, answer, t('miCloudJobs.events', { status: response.status }))
    }
    await readEvents(response, ({ event, data }) => {
      // Heartbeats are dropped before parsing, so they never reach `onJob` as a job.
      if (event !== 'heartbeat') onJob(JSON.parse(data) as MiCloudImportJob)
      return false
    })
  })
}
