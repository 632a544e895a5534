import { type AnalysisClientOptions, createAnalysisClient } from '@/editor/analysis/analysisClient'
import { analyzeMarkdown, type MarkdownAnalysis } from './analyzeMarkdown'

export interface MarkdownAnalysisRequest {
  requestId: number
  markdown: string
}

const analysisKind = {
  name: 'Markdown',
  createWorker: () =>
    new Worker(new URL('./markdownAnalysis.worker.ts', import.meta.url), {
      type: 'module',
      name: 'sorna-markdown-analysis',
    }),
  createRequest: (requestId: number, markdown: string): MarkdownAnalysisRequest => ({ requestId, markdown }),
  analyze: (markdown: string) => analyzeMarkdown(markdown),
}

export function createMarkdownAnalysisClient(options: AnalysisClientOptions<MarkdownAnalysis>) {
  return createAnalysisClient(analysisKind, options)
}
