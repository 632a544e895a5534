/*
 * Describes Markdown analysis to the shared analysis client, which gets a worker and a direct
 * function that both lead to `analyzeMarkdown`.
 */
import { type AnalysisClientOptions, createAnalysisClient } from '@/editor/analysis/analysisClient'
import { analyzeMarkdown, type MarkdownAnalysis } from './analyzeMarkdown'
import AnalysisWorker from './markdownAnalysis.worker?worker&inline'

const analysisKind = {
  name: 'Markdown',
  createWorker: () => new AnalysisWorker({ name: 'sorna-markdown-analysis' }),
  // The worker reads the text from `markdown`, so the name must match there.
  createRequest: (requestId: number, markdown: string) => ({ requestId, markdown }),
  analyze: (markdown: string) => analyzeMarkdown(markdown),
}

export function createMarkdownAnalysisClient(options: AnalysisClientOptions<MarkdownAnalysis>) {
  return createAnalysisClient(analysisKind, options)
}
