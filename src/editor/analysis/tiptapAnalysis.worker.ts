import { answerRequests } from './analysisClient'
import { followDocument } from './documentAnalysis'
import type { TiptapAnalysisRequest } from './tiptapAnalysisClient'

answerRequests<TiptapAnalysisRequest>(followDocument())
