import { Worker } from 'node:worker_threads'
import { createRoundRobinQueue } from './fairQueue'
import { currentClient } from './scheduler'

interface QueuedJob<T> {
  job: T
  resolve(result: unknown): void
  reject(error: Error): void
}

const workTimeout = 60_000
const idleDelay = 60_000

export class TookTooLongError extends Error {
  override message = 'This took too long.'
}

/**
 * Runs jobs one by one in a worker thread; clients take turns. A job that exceeds `timeout` or the memory limit fails.
 * The module posts `{ready: true}` once it is loaded, and answers `{id, job}` with `{id, result}` or `{id, error}`.
 */
export function createWorkQueue<T>(module: URL, timeout = workTimeout): (job: T) => Promise<unknown> {
  let worker: Worker | undefined
  let isReady = false
  let running: (QueuedJob<T> & { id: number; timer: NodeJS.Timeout }) | undefined
  let idleTimer: NodeJS.Timeout | undefined
  let lastId = 0
  const waiting = createRoundRobinQueue<QueuedJob<T>>()

  function startNext(): void {
    if (running) return
    const queued = waiting.take()
    clearTimeout(idleTimer)
    if (!queued) {
      idleTimer = setTimeout(stop, idleDelay)
      idleTimer.unref()
      return
    }
    const id = ++lastId
    worker ??= start()
    worker.ref()
    running = { ...queued, id, timer: startTimeout(isReady ? timeout : workTimeout) }
    worker.postMessage({ id, job: queued.job })
  }

  const startTimeout = (duration: number) => setTimeout(() => fail(new TookTooLongError()), duration)

  function start(): Worker {
    // Without the server's `execArgv`, which would load tsx a second time.
    const started = new Worker(module, { execArgv: [], resourceLimits: { maxOldGenerationSizeMb: 1024 } })
    started.on('message', ({ id, result, error }: { id?: number; result?: unknown; error?: string }) => {
      if (!running || started !== worker) return
      if (id === undefined) {
        isReady = true
        clearTimeout(running.timer)
        running.timer = startTimeout(timeout)
      }
      if (id !== running.id) return
      const { resolve, reject, timer } = running
      clearTimeout(timer)
      running = undefined
      started.unref()
      if (error === undefined) resolve(result)
      else reject(new Error(error))
      startNext()
    })
    started.on('error', (error) => started === worker && fail(error))
    return started
  }

  function fail(error: Error): void {
    const failed = running
    running = undefined
    stop()
    if (failed) {
      clearTimeout(failed.timer)
      failed.reject(error)
    }
    startNext()
  }

  function stop(): void {
    const stopped = worker
    worker = undefined
    isReady = false
    void stopped?.terminate()
  }

  return (job) =>
    new Promise((resolve, reject) => {
      waiting.add(currentClient.getStore() ?? '', { job, resolve, reject })
      startNext()
    })
}
