import { api } from '@/api'
import { statusOf } from '@/lib/errors'
import { isOtherPageOpen, openUnsentStore } from '@/offline'
import { type AiChatMessage, toStoredMessage } from './messages'

/*
 * An answer is on this device while it arrives, and until the server has it: a page that is reloaded, or a server that goes
 * down, takes no words back.
 */

const shelf = openUnsentStore<{ conversationId?: string; answer: AiChatMessage }>('ai-answers')
const keepEvery = 500

export const keepAnswer = (answer: AiChatMessage, conversationId: string | undefined) =>
  shelf.keep(answer.id, { conversationId, answer })

/** For one that arrives piece by piece. */
export function createUnsentAnswerSaver(conversationId: string | undefined): (answer: AiChatMessage) => void {
  let lastTime = 0
  return (answer) => {
    if (Date.now() - lastTime < keepEvery) return
    lastTime = Date.now()
    keepAnswer(answer, conversationId)
  }
}

/** What is kept of a conversation, also by pages that are gone, goes to the server. Whatever it doesn't take stays. */
export async function sendUnsentAnswers(conversationId: string | undefined): Promise<void> {
  for (const record of shelf.list()) {
    const { words, page } = record
    if (words.conversationId !== conversationId || isOtherPageOpen(page)) continue
    try {
      await api.appendAiChatHistory(toStoredMessage(words.answer, conversationId))
    } catch (error) {
      // Its conversation is gone.
      if (statusOf(error) !== 404) throw error
    }
    shelf.drop(record.id, record)
  }
}

/** They were deleted, or gave way to others. */
export function dropUnsentAnswers(ids: readonly string[]): void {
  const gone = new Set(ids)
  for (const record of shelf.list()) if (gone.has(record.id)) shelf.drop(record.id, record)
}
