import type {
  ContentJob,
  ConversionJob,
  ConversionLoss,
  ConvertedText,
  LossJob,
  PictureJob,
} from '@/content/conversionJobs'
import type { MarkdownRange } from '@/content/markdownTargets'
import { createWorkQueue } from './workQueue'

const run = createWorkQueue<ContentJob>(new URL('./contentWorkerStart.mjs', import.meta.url))

/** Turns a text into another format as the client does, beside the server's own thread. */
export const convertText = (job: ConversionJob) => run(job) as Promise<ConvertedText>

/** What the first of two texts says and the second doesn't. */
export const findLoss = (job: LossJob) => run(job) as Promise<ConversionLoss>

export const findPictures = (job: PictureJob) => run(job) as Promise<MarkdownRange[]>
