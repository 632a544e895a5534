/*
 * Polls the server until a Markdown export job has ended, and returns it only with a download
 * token. Short outages are tolerated, since the job continues on the server.
 */
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { MarkdownExportJob } from '@/api/routes/transfer'
import { type TextIn, t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { wait } from '@/lib/wait'
import './texts'

interface WaitOptions {
  pollDelay: number
  timeoutText: TextIn<'export'>
  onPoll?(job: MarkdownExportJob): void
}

type FinishedJob = MarkdownExportJob & { downloadToken: string }

/**
 * 30 minutes in milliseconds, measured from the start of waiting.
 */
const jobTimeout = 30 * 60_000
/** How long the server may be unreachable, in milliseconds. The job continues meanwhile. */
const maxSilence = 20_000

export async function waitForMarkdownExportJob(
  job: MarkdownExportJob,
  { pollDelay, timeoutText, onPoll }: WaitOptions = { pollDelay: 300, timeoutText: 'jobTimeout' },
): Promise<FinishedJob> {
  const start = Date.now()
  let latest = job
  let lastResponse = start
  while (latest.state === 'queued' || latest.state === 'building') {
    if (Date.now() - start > jobTimeout) throw new Error(t(`export.${timeoutText}`))
    await wait(pollDelay)
    try {
      latest = (await api.getMarkdownExportJob(job.id)).job
      // Each answer restarts the limit for silence, so only an unbroken outage counts.
      lastResponse = Date.now()
      onPoll?.(latest)
    } catch (error) {
      if (statusOf(error) === 404) throw new Error(t('export.jobLost'))
      // A rejected request fails at once. With other failures, polling goes on: an error 19
      // seconds after the last answer is ignored, one after 21 seconds is thrown.
      if (classifyFailure(error) === 'rejected' || Date.now() - lastResponse > maxSilence) throw error
    }
  }
  if (latest.state === 'error') throw new Error(latest.message || t('export.jobFailed'))
  if (!latest.downloadToken) throw new Error(t('export.noLink'))
  return latest as FinishedJob
}
