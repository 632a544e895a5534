import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { type AnalysisClientOptions, createAnalysisClient } from './analysisClient'
import { analyzeTiptapDoc, type BlockChange, changeOfBlocks, type DocumentAnalysis } from './documentAnalysis'

export interface TiptapAnalysisRequest extends BlockChange {
  requestId: number
}

/** Sends only changed blocks to the worker, which keeps the document: copying a long one each time is slow. */
export function createTiptapAnalysisClient(options: AnalysisClientOptions<DocumentAnalysis>) {
  let sent: readonly RichTextNode[] = []
  function request(requestId: number, { content = [] }: RichTextDocument): TiptapAnalysisRequest {
    const change = changeOfBlocks(sent, content)
    sent = content
    return { requestId, ...change }
  }
  return createAnalysisClient({ name: 'Tiptap', createWorker, request, analyze: analyzeTiptapDoc }, options)
}

function createWorker() {
  return new Worker(new URL('./tiptapAnalysis.worker.ts', import.meta.url), {
    type: 'module',
    name: 'sorna-tiptap-analysis',
  })
}
