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
  /** The answer is arriving. */
  isStreaming?: boolean
  /** The user ended it, or the page that received it, or the model. */
  stopped?: boolean
  /** What went wrong, beside the words that had come by then. */
  failure?: string
  /** The server doesn't have it. */
  isUnstored?: boolean
}

/** How many messages of a conversation are asked for. */
export const CHAT_HISTORY_LIMIT = 100
let lastClock = 0

export function toChatMessage({ id, role, content, ...more }: StoredChatMessage): AiChatMessage {
  const { references, createdAt, stopped } = more
  return {
    id,
    role,
    content,
    ...(references && { references }),
    ...(createdAt && { createdAt }),
    ...(stopped && { stopped }),
  }
}

/** What the server keeps of a message. */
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
    // One that is still arriving is stored only if its page is gone.
    ...((stopped || isStreaming) && { stopped: true }),
  }
}

/** What is shown, after other devices have gone on with the talk. What only this page has keeps its place. */
export function mergeMessages(
  shown: readonly AiChatMessage[],
  stored: readonly StoredChatMessage[],
): readonly AiChatMessage[] {
  const known = new Set(shown.map(({ id }) => id))
  // Earlier ones than those on the screen were left out on purpose.
  const first = stored.findIndex(({ id }) => known.has(id))
  return mergeLists(
    shown.filter(({ isUnstored }) => !isUnstored),
    shown,
    stored.slice(Math.max(first, 0)).map(toChatMessage),
  )
}

/** What the model reads of the talk so far. */
export function toHistory(messages: readonly AiChatMessage[]): AiTurn[] {
  return messages
    .filter(({ isStreaming, content }) => !isStreaming && content.trim() !== '')
    .map(({ role, content }) => ({ role, content }))
}

export function conversationTitleFromQuestion(question: string): string {
  return sliceText(question.trim().replace(/\s+/g, ' '), 0, 20)
}

export const formatChatMessageTime = (createdAt: string | undefined) => formatNumericTime(createdAt)

/** The answer's question: the nearest before it. */
export function findQuestion(messages: readonly AiChatMessage[], answerId: string): number {
  const answer = messages.findIndex(({ id, role }) => id === answerId && role === 'assistant')
  return messages.slice(0, Math.max(answer, 0)).findLastIndex(({ role }) => role === 'user')
}

/** Clock values name the messages of a conversation, so no two may be the same. */
export function nextMessageId(kind: 'u' | 'a'): string {
  lastClock = Math.max(Date.now(), lastClock + 1)
  return `${kind}-${lastClock}`
}
