import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { MarkdownExportJob } from '@/api/routes/transfer'
import { type TextIn, t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { wait } from '@/lib/wait'
import './texts'

interface Waiting {
  pause: number
  timeout: TextIn<'export'>
  onLook?(job: MarkdownExportJob): void
}

type FinishedJob = MarkdownExportJob & { downloadToken: string }

const jobTimeout = 30 * 60_000
/** How long the server may be unreachable, in milliseconds. The job continues meanwhile. */
const maxSilence = 20_000

/** Polls the job until its file is ready. */
export async function waitForMarkdownExportJob(
  job: MarkdownExportJob,
  { pause, timeout, onLook }: Waiting = { pause: 300, timeout: 'jobTimeout' },
): Promise<FinishedJob> {
  const start = Date.now()
  let seen = job
  let heard = start
  while (seen.state === 'queued' || seen.state === 'building') {
    if (Date.now() - start > jobTimeout) throw new Error(t(`export.${timeout}`))
    await wait(pause)
    try {
      seen = (await api.getMarkdownExportJob(job.id)).job
      heard = Date.now()
      onLook?.(seen)
    } catch (error) {
      if (statusOf(error) === 404) throw new Error(t('export.jobLost'))
      if (classifyFailure(error) === 'rejected' || Date.now() - heard > maxSilence) throw error
    }
  }
  if (seen.state === 'error') throw new Error(seen.message || t('export.jobFailed'))
  if (!seen.downloadToken) throw new Error(t('export.noLink'))
  return seen as FinishedJob
}
