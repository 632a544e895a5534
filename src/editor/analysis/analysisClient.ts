import { messageOf } from '@/lib/errors'

export type AnalysisAnswer<T> =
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

/** Defines one kind of analysis: its worker, its messages and its function. */
interface Analyst<Source, Result> {
  /** Used in log messages. */
  name: string
  createWorker(): Worker
  request(requestId: number, source: Source): { requestId: number }
  /** The function that the worker runs; called on the main thread if the worker fails. */
  analyze(source: Source): Result
}

/** Analyses texts in a worker, or on the main thread if the worker fails. */
export function createAnalysisClient<Source, Result>(
  { name, createWorker, request, analyze }: Analyst<Source, Result>,
  {
    onResult,
    onError,
    workerFactory = () => (typeof Worker === 'undefined' ? null : createWorker()),
    fallbackDelayMs = 32,
  }: AnalysisClientOptions<Result>,
): AnalysisClient<Source> {
  let worker: Worker | null = null
  let isDestroyed = false
  let newest: { requestId: number; source?: Source } = { requestId: 0 }
  let fallback: ReturnType<typeof setTimeout> | undefined

  function dropWorker(): void {
    worker?.terminate()
    worker = null
  }

  function analyzeHere(): void {
    clearTimeout(fallback)
    const { requestId, source } = newest
    if (source === undefined) return
    fallback = setTimeout(() => {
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
    worker.onmessage = ({ data }: MessageEvent<AnalysisAnswer<Result>>) => {
      if (isDestroyed || data.requestId !== newest.requestId) return
      if (data.result) {
        onResult({ requestId: data.requestId, result: data.result })
        return
      }
      onError?.(new Error(data.error || `${name} analysis worker returned no result`))
      analyzeHere()
    }
    worker.onerror = ({ message }) => {
      if (isDestroyed) return
      onError?.(new Error(message || `${name} analysis worker failed`))
      dropWorker()
      analyzeHere()
    }
  }

  return {
    analyze(source) {
      if (isDestroyed) return newest.requestId
      const requestId = newest.requestId + 1
      newest = { requestId, source }
      clearTimeout(fallback)
      try {
        if (worker) worker.postMessage(request(requestId, source))
        else analyzeHere()
      } catch (error) {
        onError?.(error)
        dropWorker()
        analyzeHere()
      }
      return requestId
    },
    destroy() {
      isDestroyed = true
      clearTimeout(fallback)
      dropWorker()
    },
  }
}

/** Call in a worker: answers every request, in order. */
export function answerRequests<T extends { requestId: number }>(analyze: (request: T) => unknown): void {
  const scope = self as unknown as DedicatedWorkerGlobalScope
  scope.addEventListener('message', ({ data }: MessageEvent<T>) => {
    const { requestId } = data
    try {
      scope.postMessage({ requestId, result: analyze(data) })
    } catch (error) {
      scope.postMessage({ requestId, error: messageOf(error) })
    }
  })
}
