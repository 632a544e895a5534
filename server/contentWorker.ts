import { Worker } from 'node:worker_threads'
import type { ConversionJob, ConvertedText } from '@/content/conversionJobs'

interface Waiting {
  job: ConversionJob
  resolve(result: ConvertedText): void
  reject(error: Error): void
}

const longest = 60_000
const idle = 60_000

let worker: Worker | undefined
let running: (Waiting & { id: number; timer: NodeJS.Timeout }) | undefined
let rest: NodeJS.Timeout | undefined
let lastId = 0
const waiting: Waiting[] = []

/**
 * Turns a text into another format as the client does, on a thread of its own: large ones would hold up everybody else.
 * One after the other; a text that takes a minute, or more memory than there is, fails alone.
 */
export function convertText(job: ConversionJob): Promise<ConvertedText> {
  return new Promise((resolve, reject) => {
    waiting.push({ job, resolve, reject })
    next()
  })
}

function next() {
  if (running) return
  const taken = waiting.shift()
  clearTimeout(rest)
  if (!taken) {
    rest = setTimeout(stop, idle)
    rest.unref()
    return
  }
  const id = ++lastId
  worker ??= start()
  worker.ref()
  const timer = setTimeout(() => fail(new Error('The conversion took too long.')), longest)
  running = { ...taken, id, timer }
  worker.postMessage({ id, job: taken.job })
}

function start(): Worker {
  // The server's own options would load the TypeScript reader a second time.
  const started = new Worker(new URL('./contentWorkerStart.mjs', import.meta.url), {
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: 1024 },
  })
  started.on('message', ({ id, result, error }: { id?: number; result?: ConvertedText; error?: string }) => {
    if (!running || id !== running.id) return
    const { resolve, reject, timer } = running
    clearTimeout(timer)
    running = undefined
    started.unref()
    if (result) resolve(result)
    else reject(new Error(error))
    next()
  })
  started.on('error', (error) => started === worker && fail(error))
  return started
}

function fail(error: Error) {
  const failed = running
  running = undefined
  stop()
  if (failed) {
    clearTimeout(failed.timer)
    failed.reject(error)
  }
  next()
}

function stop() {
  const stopped = worker
  worker = undefined
  void stopped?.terminate()
}
