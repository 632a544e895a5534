import type { api } from '@/api'
import { type AiChatMessage, toHistory } from './messages'

export type AskKnowledge = typeof api.aiAsk

export interface KnowledgeScope {
  notebookId: string
  includeChildren: boolean
}

interface Question {
  ask: AskKnowledge
  question: string
  before: AiChatMessage[]
  answer: AiChatMessage
  scope: KnowledgeScope | null
  signal: AbortSignal
  put(answer: AiChatMessage): void
  /** Called for each received piece, also while the page isn't visible. */
  save?(answer: AiChatMessage): void
}

/** Receives an answer and updates it once per frame. Returns the complete answer and the error, if any. */
export async function receiveAnswer({
  ask,
  question,
  before,
  answer,
  scope,
  signal,
  put,
  save: keep,
}: Question): Promise<{ message: AiChatMessage; failure: unknown }> {
  let content = ''
  let references: AiChatMessage['references']
  let frame = 0
  const received = () => ({ ...answer, content, ...(references && { references }) })
  function draw(): void {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      put(received())
    })
  }
  let failure: unknown
  try {
    await ask(
      question,
      toHistory(before),
      (piece) => {
        content += piece
        keep?.(received())
        draw()
      },
      (list) => {
        references = list
        draw()
      },
      { ...scope, signal },
    )
  } catch (error) {
    if (!signal.aborted) failure = error ?? true
  }
  cancelAnimationFrame(frame)
  const { isStreaming: _, ...whole } = received()
  const message: AiChatMessage = { ...whole, ...(signal.aborted && { stopped: true }) }
  return { message, failure }
}
