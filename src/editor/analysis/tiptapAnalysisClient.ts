/*
 * Connects the generic client to Tiptap documents: the worker gets block changes, while the
 * main-thread fallback analyses the full document and so needs no earlier state.
 */
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { type AnalysisClientOptions, createAnalysisClient } from './analysisClient'
import { analyzeTiptapDoc, type BlockChange, type DocumentAnalysis, diffBlocks } from './documentAnalysis'
import AnalysisWorker from './tiptapAnalysis.worker?worker&inline'

export interface TiptapAnalysisRequest extends BlockChange {
  requestId: number
}

/** Sends only changed blocks to the worker, which keeps the document: copying a long one each time is slow. */
export function createTiptapAnalysisClient(options: AnalysisClientOptions<DocumentAnalysis>) {
  let sentBlocks: readonly RichTextNode[] = []
  function createRequest(requestId: number, { content = [] }: RichTextDocument): TiptapAnalysisRequest {
    const change = diffBlocks(sentBlocks, content)
    // Moves on even if the answer is later ignored, as the worker applies outdated requests too.
    // The array isn't copied: changing it in place would hide the change from the next diff.
    sentBlocks = content
    return { requestId, ...change }
  }
  return createAnalysisClient({ name: 'Tiptap', createWorker, createRequest, analyze: analyzeTiptapDoc }, options)
}

const createWorker = () => new AnalysisWorker({ name: 'sorna-tiptap-analysis' })
