import { t } from '@/i18n'
import type { OnProgress } from '@/lib/transferProgress'
import { wait } from '@/lib/wait'
import { classifyFailure } from './failures'
import type { BackgroundJob } from './records'
import { ApiError, apiErrorFrom } from './request'
import { getJson, route } from './routeHelpers'

const firstDelay = 250
const maxDelay = 2000

/**
 * Waits for work that the server goes on with after its answer. An answer without a job is the result itself. While the
 * server can't be reached, the work goes on all the same, so a failed look is only made again.
 */
export async function waitForJob<T>(
  answer: T | { job: BackgroundJob },
  { onProgress, signal }: { onProgress?: OnProgress; signal?: AbortSignal } = {},
): Promise<T> {
  const job = jobOf(answer)
  if (!job) return answer as T
  for (let pause = firstDelay; ; pause = Math.min(maxDelay, pause * 1.5)) {
    await wait(pause)
    signal?.throwIfAborted()
    const look = await lookAt<T>(job.id)
    if (!look) continue
    if ('result' in look) return look.result
    if ('failed' in look) throw apiErrorFrom(look.failed.status, look.failed)
    if (look.job.progress) onProgress?.(look.job.progress)
  }
}

function jobOf(answer: unknown): BackgroundJob | undefined {
  const job = (answer as { job?: BackgroundJob } | null)?.job
  return job?.state === 'running' ? job : undefined
}

type Look<T> = { job: BackgroundJob } | { result: T } | { failed: { status: number; error: string; code: string } }

async function lookAt<T>(id: string): Promise<Look<T> | undefined> {
  try {
    return await getJson<Look<T>>(route`/jobs/${id}`)
  } catch (error) {
    const { status, code } = error instanceof ApiError ? error : {}
    // A server that was stopped in the middle doesn't know the job any more.
    if (status === 404 && code === 'NOT_FOUND') throw new Error(t('api.jobLost'))
    // Without a code, something else than the server has answered.
    if (status === 401 || (code && classifyFailure(error) === 'rejected')) throw error
    return undefined
  }
}
