import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { AiConversation, StoredChatMessage } from '@/api/routes/ai'
import type { AskKnowledge } from './receiveAnswer'
import { useKnowledgeChat } from './useKnowledgeChat'

let stored: StoredChatMessage[]
let answers: (string | Error)[]

const ask: AskKnowledge = async (_question, _history, onChunk) => {
  const answer = answers.shift() ?? ''
  if (answer instanceof Error) throw answer
  onChunk?.(answer)
  return answer
}

beforeEach(() => {
  stored = []
  const conversation = { id: 'talk', title: '' } as AiConversation
  vi.spyOn(api.aiConversations, 'list').mockResolvedValue({ conversations: [conversation] })
  vi.spyOn(api.aiConversations, 'update').mockResolvedValue({ conversation })
  vi.spyOn(api, 'getAiChatHistory').mockResolvedValue({ messages: [] })
  vi.spyOn(api, 'appendAiChatHistory').mockImplementation(async (message) => {
    stored.push(message)
    return { success: true }
  })
})
afterEach(() => void vi.restoreAllMocks())

it('stores a question before its answer, and keeps an answer until there is another', async () => {
  const { result } = renderHook(() => useKnowledgeChat(ask, null))
  await waitFor(() => expect(result.current.isLoading).toBe(false))
  const shown = () => result.current.messages.map(({ content }) => content)

  answers = ['first', new Error('no model'), 'second']
  await act(() => result.current.send(' Why? '))
  expect(shown()).toEqual(['Why?', 'first'])
  expect(stored.map(({ role, conversationId }) => [role, conversationId])).toEqual([
    ['user', 'talk'],
    ['assistant', 'talk'],
  ])
  const [, answer] = result.current.messages
  await act(() => result.current.regenerate(answer?.id ?? ''))
  expect(shown()).toEqual(['Why?', 'first'])
  await act(() => result.current.regenerate(answer?.id ?? ''))
  expect(shown()).toEqual(['Why?', 'second'])
  expect(stored.at(-1)).toMatchObject({ content: 'second', replaceFrom: answer?.id })

  vi.spyOn(api, 'deleteAiChatMessage').mockRejectedValue(new Error('no'))
  await act(() => result.current.remove(result.current.messages[0]?.id ?? ''))
  expect(shown()).toEqual(['Why?', 'second'])
})
