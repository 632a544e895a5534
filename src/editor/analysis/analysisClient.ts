import type { RichTextDocument } from '@/content/formats'
import { analyzeTiptapDoc, type DocumentAnalysis } from './documentAnalysis'

export interface AnalysisRequest {
  requestId: number
  doc: RichTextDocument
}

export type AnalysisAnswer =
  | { requestId: number; result: DocumentAnalysis; error?: undefined }
  | { requestId: number; result?: undefined; error: string }

export interface AnalysisClientOptions {
  onResult(answer: { requestId: number; result: DocumentAnalysis }): void
  onError?(error: unknown): void
  workerFactory?(): Worker | null
  fallbackDelayMs?: number
}

export interface AnalysisClient {
  /** Gives the request's number. Only the newest request is answered. */
  analyze(doc: RichTextDocument): number
  destroy(): void
}

function createWorker(): Worker | null {
  if (typeof Worker === 'undefined') return null
  return new Worker(new URL('./tiptapAnalysis.worker.ts', import.meta.url), {
    type: 'module',
    name: 'sorna-tiptap-analysis',
  })
}

/** Analyses documents beside the page, or on it where the worker fails. */
export function createTiptapAnalysisClient({
  onResult,
  onError,
  workerFactory = createWorker,
  fallbackDelayMs = 32,
}: AnalysisClientOptions): AnalysisClient {
  let worker: Worker | null = null
  let destroyed = false
  let latestId = 0
  let latestDoc: RichTextDocument = { type: 'doc' }
  let fallback: ReturnType<typeof setTimeout> | undefined

  const dropWorker = () => {
    worker?.terminate()
    worker = null
  }

  const analyzeHere = () => {
    clearTimeout(fallback)
    const requestId = latestId
    fallback = setTimeout(() => {
      try {
        onResult({ requestId, result: analyzeTiptapDoc(latestDoc) })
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
    worker.onmessage = ({ data }: MessageEvent<AnalysisAnswer>) => {
      if (destroyed || data.requestId !== latestId) return
      if (data.result) {
        onResult({ requestId: data.requestId, result: data.result })
        return
      }
      onError?.(new Error(data.error || 'Tiptap analysis worker returned no result'))
      analyzeHere()
    }
    worker.onerror = ({ message }) => {
      if (destroyed) return
      onError?.(new Error(message || 'Tiptap analysis worker failed'))
      dropWorker()
      analyzeHere()
    }
  }

  return {
    analyze(doc) {
      if (destroyed) return latestId
      latestId++
      latestDoc = doc
      clearTimeout(fallback)
      try {
        if (worker) worker.postMessage({ requestId: latestId, doc })
        else analyzeHere()
      } catch (error) {
        onError?.(error)
        dropWorker()
        analyzeHere()
      }
      return latestId
    },
    destroy() {
      destroyed = true
      clearTimeout(fallback)
      dropWorker()
    },
  }
}
