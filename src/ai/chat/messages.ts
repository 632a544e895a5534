import type { AiReference, AiTurn } from '@/api/records'
import type { StoredChatMessage } from '@/api/routes/ai'
import { formatNumericTime } from '@/lib/formatDate'
import { mergeLists } from '@/lib/mergeChange'
import { sliceText } from '@/lib/sliceText'

export interface AiChatMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  references?: AiReference[]
  createdAt?: string
  isStreaming?: boolean
  /** The answer is incomplete: it was stopped by the user, the model, or by closing the page. */
  stopped?: boolean
  /** The error that interrupted the answer. */
  failure?: string
  /** The message isn't stored on the server. */
  isUnstored?: boolean
}

/** Maximum number of messages loaded per conversation. */
export const CHAT_HISTORY_LIMIT = 100
let lastTimestamp = 0

export function toChatMessage({ id, role, content, ...rest }: StoredChatMessage): AiChatMessage {
  const { references, createdAt, stopped } = rest
  return {
    id,
    role,
    content,
    ...(references && { references }),
    ...(createdAt && { createdAt }),
    ...(stopped && { stopped }),
  }
}

export function toStoredMessage(
  { id, role, content, references, stopped, isStreaming }: AiChatMessage,
  conversationId: string | undefined,
): StoredChatMessage {
  return {
    id,
    ...(conversationId && { conversationId }),
    role,
    content,
    ...(references && { references }),
    // An unfinished answer is only stored if its page was closed.
    ...((stopped || isStreaming) && { stopped: true }),
  }
}

/** Merges the shown messages with those on the server. Unstored messages keep their position. */
export function mergeMessages(
  shown: readonly AiChatMessage[],
  stored: readonly StoredChatMessage[],
): readonly AiChatMessage[] {
  const shownIds = new Set(shown.map(({ id }) => id))
  // Messages before the first shown one were omitted on purpose.
  const firstShownIndex = stored.findIndex(({ id }) => shownIds.has(id))
  return mergeLists(
    shown.filter(({ isUnstored }) => !isUnstored),
    shown,
    stored.slice(Math.max(firstShownIndex, 0)).map(toChatMessage),
  )
}

export function toHistory(messages: readonly AiChatMessage[]): AiTurn[] {
  return messages
    .filter(({ isStreaming, content }) => !isStreaming && content.trim() !== '')
    .map(({ role, content }) => ({ role, content }))
}

export function conversationTitleFromQuestion(question: string): string {
  return sliceText(question.trim().replace(/\s+/g, ' '), 0, 20)
}

export const formatChatMessageTime = (createdAt: string | undefined) => formatNumericTime(createdAt)

export function findQuestionIndex(messages: readonly AiChatMessage[], answerId: string): number {
  const answerIndex = messages.findIndex(({ id, role }) => id === answerId && role === 'assistant')
  return messages.slice(0, Math.max(answerIndex, 0)).findLastIndex(({ role }) => role === 'user')
}

/** Creates a message id from the time. Increases it if necessary, because ids must be unique. */
export function nextMessageId(kind: 'u' | 'a'): string {
  lastTimestamp = Math.max(Date.now(), lastTimestamp + 1)
  return `${kind}-${lastTimestamp}`
}
