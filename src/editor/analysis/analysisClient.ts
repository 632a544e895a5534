/*
 * Numbers analysis requests, posts them to a worker and passes on only answers to the newest one.
 * If the worker is missing, throws or reports an error, the source of the newest request is
 * analysed on the main thread after a short delay. `handleRequests` is the worker's half: it sends
 * back the request's number with a result or an error message, and the number is what lets the
 * client drop late answers.
 */
import { messageOf } from '@/lib/errors'

export type AnalysisResponse<T> =
  { requestId: number; result: T; error?: undefined } | { requestId: number; result?: undefined; error: string }

export interface AnalysisClientOptions<T> {
  onResult(answer: { requestId: number; result: T }): void
  onError?(error: unknown): void
  workerFactory?(): Worker | null
  fallbackDelayMs?: number
}

export interface AnalysisClient<T> {
  /** Returns the request's number. Only the newest request is answered. */
  analyze(source: T): number
  destroy(): void
}

interface AnalysisKind<Source, Result> {
  /** Used in log messages. */
  name: string
  /** Its code must be inline: a request for it can't be given up, and would block a connection while the server is silent. */
  createWorker(): Worker
  createRequest(requestId: number, source: Source): { requestId: number }
  analyze(source: Source): Result
}

/** Analyses texts in a worker, or on the main thread if the worker fails. */
export function createAnalysisClient<Source, Result>(
  { name, createWorker, createRequest, analyze }: AnalysisKind<Source, Result>,
  {
    onResult,
    onError,
    workerFactory = () => (typeof Worker === 'undefined' ? null : createWorker()),
    fallbackDelayMs = 32,
  }: AnalysisClientOptions<Result>,
): AnalysisClient<Source> {
  let worker: Worker | null = null
  let isDestroyed = false
  // Keeps the source for the fallback. It's absent until the first request, so a worker that fails
  // before then starts no analysis.
  let latestRequest: { requestId: number; source?: Source } = { requestId: 0 }
  let fallbackTimer: ReturnType<typeof setTimeout> | undefined

  function dropWorker(): void {
    worker?.terminate()
    worker = null
  }

  function analyzeOnMainThread(): void {
    clearTimeout(fallbackTimer)
    const { requestId, source } = latestRequest
    if (source === undefined) return
    fallbackTimer = setTimeout(() => {
      try {
        onResult({ requestId, result: analyze(source) })
      } catch (error) {
        onError?.(error)
      }
    }, fallbackDelayMs)
  }

  try {
    worker = workerFactory()
  } catch (error) {
    onError?.(error)
  }
  if (worker) {
    worker.onmessage = ({ data }: MessageEvent<AnalysisResponse<Result>>) => {
      if (isDestroyed || data.requestId !== latestRequest.requestId) return
      if (data.result) {
        onResult({ requestId: data.requestId, result: data.result })
        return
      }
      // After a failed analysis the worker stays in use, unlike after `onerror`, and the next
      // request is posted to it again.
      onError?.(new Error(data.error || `${name} analysis worker returned no result`))
      analyzeOnMainThread()
    }
    worker.onerror = ({ message }) => {
      if (isDestroyed) return
      onError?.(new Error(message || `${name} analysis worker failed`))
      dropWorker()
      analyzeOnMainThread()
    }
  }

  return {
    analyze(source) {
      if (isDestroyed) return latestRequest.requestId
      const requestId = latestRequest.requestId + 1
      // Set before posting, because both an immediate answer and the fallback read it.
      latestRequest = { requestId, source }
      clearTimeout(fallbackTimer)
      try {
        if (worker) worker.postMessage(createRequest(requestId, source))
        else analyzeOnMainThread()
      } catch (error) {
        onError?.(error)
        // `createRequest` may already have noted this source as sent. Later requests could then
        // build on one that the worker never got, so the worker is given up.
        dropWorker()
        analyzeOnMainThread()
      }
      return requestId
    },
    destroy() {
      isDestroyed = true
      clearTimeout(fallbackTimer)
      dropWorker()
    },
  }
}

/** Call in a worker: answers every request, in order. */
export function handleRequests<T>(analyze: (request: T) => unknown): void {
  const scope = self as unknown as DedicatedWorkerGlobalScope
  scope.addEventListener('message', ({ data }: MessageEvent<T & { requestId: number }>) => {
    const { requestId } = data
    try {
      // Posting is inside the `try` as well, so a result that can't be cloned is answered with an
      // error too.
      scope.postMessage({ requestId, result: analyze(data) })
    } catch (error) {
      scope.postMessage({ requestId, error: messageOf(error) })
    }
  })
}
