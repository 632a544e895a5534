import { api } from '@/api'
import { statusOf } from '@/lib/errors'
import { isOtherPageOpen, openUnsentStore } from '@/offline'
import { type AiChatMessage, toStoredMessage } from './messages'

/* Keeps answers on this device until the server has them, so that a reload or a lost connection loses no text. */

const store = openUnsentStore<{ conversationId?: string; answer: AiChatMessage }>('ai-answers')
const storeInterval = 500

export const storeAnswerLocally = (answer: AiChatMessage, conversationId: string | undefined) =>
  store.save(answer.id, { conversationId, answer })

export function createUnsentAnswerSaver(conversationId: string | undefined): (answer: AiChatMessage) => void {
  let lastStoredAt = 0
  return (answer) => {
    if (Date.now() - lastStoredAt < storeInterval) return
    lastStoredAt = Date.now()
    storeAnswerLocally(answer, conversationId)
  }
}

/** Sends stored answers of a conversation to the server, including those of closed pages. Failed ones are kept. */
export async function sendUnsentAnswers(conversationId: string | undefined): Promise<void> {
  for (const record of store.list()) {
    const { content: unsent, page } = record
    if (unsent.conversationId !== conversationId || isOtherPageOpen(page)) continue
    try {
      await api.appendAiChatHistory(toStoredMessage(unsent.answer, conversationId))
    } catch (error) {
      // Its conversation was deleted.
      if (statusOf(error) !== 404) throw error
    }
    store.delete(record.id, record)
  }
}

export function deleteUnsentAnswers(ids: readonly string[]): void {
  const deleted = new Set(ids)
  for (const record of store.list()) if (deleted.has(record.id)) store.delete(record.id, record)
}
