import { answerRequests } from '@/editor/analysis/analysisClient'
import type { MarkdownAnalysisRequest } from './analysisClient'
import { analyzeMarkdown } from './analyzeMarkdown'

answerRequests(({ markdown }: MarkdownAnalysisRequest) => analyzeMarkdown(markdown))
