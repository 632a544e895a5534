import { answerRequests } from './analysisClient'
import { analyzeTiptapDoc } from './documentAnalysis'
import type { TiptapAnalysisRequest } from './tiptapAnalysisClient'

answerRequests(({ doc }: TiptapAnalysisRequest) => analyzeTiptapDoc(doc))
