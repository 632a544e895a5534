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

/** Converts a text to another format in a worker thread, with the client's own code. */
export const convertText = (job: ConversionJob) => run(job) as Promise<ConvertedText>

/** Finds content that the first of two texts has and the second lacks. */
export const findLoss = (job: LossJob) => run(job) as Promise<ConversionLoss>

export const findPictures = (job: PictureJob) => run(job) as Promise<MarkdownRange[]>
