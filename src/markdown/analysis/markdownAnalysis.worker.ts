import { handleRequests } from '@/editor/analysis/analysisClient'
import type { MarkdownAnalysisRequest } from './analysisClient'
import { analyzeMarkdown } from './analyzeMarkdown'

handleRequests(({ markdown }: MarkdownAnalysisRequest) => analyzeMarkdown(markdown))
