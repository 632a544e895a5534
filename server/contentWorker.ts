import type { ContentJob, ConversionJob, ConversionLoss, ConvertedText, LossJob } from '@/content/conversionJobs'

import { createWorkQueue } from './workQueue'

const run = createWorkQueue<ContentJob>(new URL('./contentWorkerStart.mjs', import.meta.url))

/** Turns a text into another format as the client does, beside the server's own thread. */
export function convertText(job: ConversionJob): Promise<ConvertedText> {
  return run(job) as Promise<ConvertedText>
}

/** What the first of two texts says and the second doesn't. */
export function findLoss(job: LossJob): Promise<ConversionLoss> {
  return run(job) as Promise<ConversionLoss>
}
