import { handleRequests } from './analysisClient'
import { createIncrementalAnalyzer } from './documentAnalysis'
import type { TiptapAnalysisRequest } from './tiptapAnalysisClient'

handleRequests<TiptapAnalysisRequest>(createIncrementalAnalyzer())
