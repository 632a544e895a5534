/*
 * Collects a streamed answer into one message. The callbacks given to ask gather text and
 * references in local variables, from which buildAnswer makes a fresh message for each save and
 * each display update.
 */
import type { api } from '@/api'
import { type AiChatMessage, toHistory } from './messages'

export type AskKnowledge = typeof api.aiAsk

export interface KnowledgeScope {
  notebookId: string
  includeChildren: boolean
}

interface ReceiveOptions {
  ask: AskKnowledge
  question: string
  previousMessages: AiChatMessage[]
  answer: AiChatMessage
  scope: KnowledgeScope | null
  signal: AbortSignal
  updateAnswer(answer: AiChatMessage): void
  /** Called for each received piece, also while the page isn't visible. */
  save?(answer: AiChatMessage): void
}

/** Receives an answer and updates it once per frame. Returns the complete answer and the error, if any. */
export async function receiveAnswer({
  ask,
  question,
  previousMessages,
  answer,
  scope,
  signal,
  updateAnswer,
  save: saveAnswer,
}: ReceiveOptions): Promise<{ message: AiChatMessage; failure: unknown }> {
  let content = ''
  let references: AiChatMessage['references']
  let frame = 0
  const buildAnswer = () => ({ ...answer, content, ...(references && { references }) })
  function scheduleUpdate(): void {
    // At most one frame is pending, so several pieces arriving before it cause a single update
    // with all their text.
    frame ||= requestAnimationFrame(() => {
      frame = 0
      updateAnswer(buildAnswer())
    })
  }
  let failure: unknown
  try {
    await ask(
      question,
      toHistory(previousMessages),
      (piece) => {
        content += piece
        saveAnswer?.(buildAnswer())
        scheduleUpdate()
      },
      (list) => {
        references = list
        scheduleUpdate()
      },
      { ...scope, signal },
    )
  } catch (error) {
    // Stopping the answer isn't a failure. The fallback makes even a thrown null or undefined
    // count as one.
    if (!signal.aborted) failure = error ?? true
  }
  // A pending frame would otherwise still show the answer as streaming after it has been returned
  // as finished.
  cancelAnimationFrame(frame)
  const { isStreaming: _, ...finished } = buildAnswer()
  const message: AiChatMessage = { ...finished, ...(signal.aborted && { stopped: true }) }
  return { message, failure }
}
