import { t } from '@/i18n'
import type { OnProgress } from '@/lib/transferProgress'
import { wait } from '@/lib/wait'
import { classifyFailure } from './failures'
import type { BackgroundJob } from './records'
import { ApiError, apiErrorFrom } from './request'
import { getJson, route } from './routeHelpers'

const firstDelay = 250
const maxDelay = 2000

/** A response without a job is the result itself. Repeats status requests that fail, since the job continues. */
export async function waitForJob<T>(
  answer: T | { job: BackgroundJob },
  { onProgress, signal }: { onProgress?: OnProgress; signal?: AbortSignal } = {},
): Promise<T> {
  const job = getRunningJob(answer)
  if (!job) return answer as T
  for (let pause = firstDelay; ; pause = Math.min(maxDelay, pause * 1.5)) {
    await wait(pause)
    signal?.throwIfAborted()
    const jobStatus = await readJobStatus<T>(job.id)
    if (!jobStatus) continue
    if ('result' in jobStatus) return jobStatus.result
    if ('failed' in jobStatus) throw apiErrorFrom(jobStatus.failed.status, jobStatus.failed)
    if (jobStatus.job.progress) onProgress?.(jobStatus.job.progress)
  }
}

function getRunningJob(answer: unknown): BackgroundJob | undefined {
  const job = (answer as { job?: BackgroundJob } | null)?.job
  return job?.state === 'running' ? job : undefined
}

type JobStatus<T> = { job: BackgroundJob } | { result: T } | { failed: { status: number; error: string; code: string } }

async function readJobStatus<T>(id: string): Promise<JobStatus<T> | undefined> {
  try {
    return await getJson<JobStatus<T>>(route`/jobs/${id}`)
  } catch (error) {
    const { status, code } = error instanceof ApiError ? error : {}
    // A restarted server doesn't know the job any more.
    if (status === 404 && code === 'NOT_FOUND') throw new Error(t('api.jobLost'))
    // Errors without a code don't come from our server.
    if (status === 401 || (code && classifyFailure(error) === 'rejected')) throw error
    return undefined
  }
}
