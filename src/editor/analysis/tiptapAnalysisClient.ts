import type { RichTextDocument } from '@/content/formats'
import { type AnalysisClientOptions, createAnalysisClient } from './analysisClient'
import { analyzeTiptapDoc, type DocumentAnalysis } from './documentAnalysis'

export interface TiptapAnalysisRequest {
  requestId: number
  doc: RichTextDocument
}

const analyst = {
  name: 'Tiptap',
  createWorker: () =>
    new Worker(new URL('./tiptapAnalysis.worker.ts', import.meta.url), {
      type: 'module',
      name: 'sorna-tiptap-analysis',
    }),
  request: (requestId: number, doc: RichTextDocument): TiptapAnalysisRequest => ({ requestId, doc }),
  analyze: analyzeTiptapDoc,
}

export const createTiptapAnalysisClient = (options: AnalysisClientOptions<DocumentAnalysis>) =>
  createAnalysisClient(analyst, options)
