import type { AnalysisAnswer, AnalysisRequest } from './analysisClient'
import { analyzeTiptapDoc } from './documentAnalysis'

const scope = self as unknown as DedicatedWorkerGlobalScope

scope.addEventListener('message', ({ data }: MessageEvent<AnalysisRequest>) => {
  let answer: AnalysisAnswer
  try {
    answer = { requestId: data.requestId, result: analyzeTiptapDoc(data.doc) }
  } catch (error) {
    answer = { requestId: data.requestId, error: error instanceof Error ? error.message : String(error) }
  }
  scope.postMessage(answer)
})
