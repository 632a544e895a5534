/*
 * Tests the whole chat hook against a mocked server and a mocked model. `stored` collects what the
 * server accepted, and `answers` is the queue from which the model replies. Opening the hook again
 * stands for a reload of the page: what survives it must come from the device or from the mocked
 * history. Several tests change the mocked history midway to imitate other devices or a lost
 * response.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { AiConversation, StoredChatMessage } from '@/api/routes/ai'
import * as feedback from '@/shell/feedback'
import type { AskKnowledge } from './receiveAnswer'
import { useKnowledgeChat } from './useKnowledgeChat'

let stored: StoredChatMessage[]
let answers: (string | Error)[]

/**
 * Takes one entry per call, so the remaining length shows whether the model was asked. An `Error`
 * entry is thrown, and an exhausted queue gives an empty answer.
 */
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
  // Records every accepted write without replacing earlier ones, so repeated writes of a message
  // remain visible.
  vi.spyOn(api, 'appendAiChatHistory').mockImplementation(async (message) => {
    stored.push(message)
    return { success: true }
  })
})
afterEach(() => void vi.restoreAllMocks())

it('stores questions before their answers, and keeps an answer until it is replaced', async () => {
  const { result } = renderHook(() => useKnowledgeChat(ask, null))
  await waitFor(() => expect(result.current.isLoading).toBe(false))
  const shown = () => result.current.messages.map(({ content }) => content)

  // One entry for `send` and one for each of the two `regenerate` calls.
  answers = ['first', new Error('no model'), 'second']
  await act(() => result.current.send(' Why? '))
  expect(shown()).toEqual(['Why?', 'first'])
  expect(stored.map(({ role, conversationId }) => [role, conversationId])).toEqual([
    ['user', 'talk'],
    ['assistant', 'talk'],
  ])
  // `regenerate` loads the server's messages first, so the mock must now return what was stored.
  vi.mocked(api.getAiChatHistory).mockResolvedValue({ messages: [...stored] })
  const [, answer] = result.current.messages
  // The model fails, so the old answer has to come back. The next call replaces it with "second".
  await act(() => result.current.regenerate(answer?.id ?? ''))
  expect(shown()).toEqual(['Why?', 'first'])
  await act(() => result.current.regenerate(answer?.id ?? ''))
  expect(shown()).toEqual(['Why?', 'second'])
  expect(stored.at(-1)).toMatchObject({ content: 'second', replaceFrom: answer?.id })

  // The message is removed from view at once and must return to its place after the rejection.
  vi.spyOn(api, 'deleteAiChatMessage').mockRejectedValue(new Error('no'))
  await act(() => result.current.remove(result.current.messages[0]?.id ?? ''))
  expect(shown()).toEqual(['Why?', 'second'])
})

it('keeps a partial answer until the server is available again, but not the error message', async () => {
  const broken: AskKnowledge = async (_question, _history, onChunk) => {
    onChunk?.('Behind the ')
    // Set only while the answer is arriving. The question is stored by then, so the single
    // rejection hits the write of the answer.
    vi.mocked(api.appendAiChatHistory).mockRejectedValueOnce(new TypeError('Failed to fetch'))
    throw new TypeError('network error')
  }
  const { result, unmount } = renderHook(() => useKnowledgeChat(broken, null))
  await waitFor(() => expect(result.current.isLoading).toBe(false))
  await act(() => result.current.send('Where are the keys?'))
  expect(result.current.messages[1]).toMatchObject({ content: 'Behind the ', stopped: true })
  expect(result.current.messages[1]?.failure).toBeTruthy()
  // Only the question has reached the server; the partial answer is still on the device.
  expect(stored).toHaveLength(1)

  // Opening the chat again sends the kept answer before the history is loaded.
  unmount()
  const again = renderHook(() => useKnowledgeChat(ask, null))
  await waitFor(() => expect(again.result.current.isLoading).toBe(false))
  expect(stored.map(({ content }) => content)).toEqual(['Where are the keys?', 'Behind the '])
  again.unmount()
  // A third opening must send nothing, because the local copy was deleted after the successful
  // write.
  await act(async () => renderHook(() => useKnowledgeChat(ask, null)))
  expect(stored).toHaveLength(2)
})

it('asks again once if an answer is missing, and marks answers interrupted by closing the page', async () => {
  const say = (id: string) => ({ id, role: 'user', content: 'Why?' }) as StoredChatMessage
  const history = vi.mocked(api.getAiChatHistory).mockResolvedValue({ messages: [say('u-1')] })
  // Never settles, so only closing the chat can end this answer.
  const endless: AskKnowledge = (_question, _history, onChunk) => {
    onChunk?.('Because the')
    return new Promise(() => {})
  }
  const { result, unmount } = renderHook(() => useKnowledgeChat(endless, null))
  await waitFor(() => expect(result.current.isLoading).toBe(false))
  // Not awaited, since the promise of `answer` stays pending as long as the model does.
  await act(async () => void result.current.answer('u-1'))
  await waitFor(() => expect(result.current.messages).toMatchObject([{ id: 'u-1' }, { isStreaming: true }]))
  unmount()
  const again = renderHook(() => useKnowledgeChat(ask, null))
  await waitFor(() => expect(again.result.current.isLoading).toBe(false))
  // The array must match in length as well, so the partial answer was stored exactly once.
  expect(stored).toMatchObject([{ role: 'assistant', content: 'Because the', stopped: true }])
  history.mockResolvedValue({ messages: [say('u-1'), ...stored] })
  answers = ['twice']
  // The loaded list now ends with the interrupted answer. It counts as an answer, so "twice" must
  // not appear.
  await act(() => again.result.current.answer('u-1'))
  expect(again.result.current.messages).toMatchObject([{ id: 'u-1' }, { content: 'Because the', stopped: true }])
})

it('asks before a new answer replaces messages of other devices, and keeps later ones', async () => {
  const say = (id: string) =>
    ({ id, role: id.startsWith('u') ? 'user' : 'assistant', content: id }) as StoredChatMessage
  const history = vi.mocked(api.getAiChatHistory).mockResolvedValue({ messages: [say('u-1'), say('a-1')] })
  const { result } = renderHook(() => useKnowledgeChat(ask, null))
  await waitFor(() => expect(result.current.isLoading).toBe(false))
  const shown = () => result.current.messages.map(({ content }) => content)
  history.mockResolvedValue({ messages: ['u-1', 'a-1', 'u-2', 'a-2'].map(say) })
  // Declining keeps all messages, but those of the other device are shown from now on, because
  // they were merged before the question was asked.
  const agree = vi.spyOn(feedback, 'showConfirmDialog').mockResolvedValue(false)
  await act(() => result.current.regenerate('a-1'))
  expect(shown()).toEqual(['u-1', 'a-1', 'u-2', 'a-2'])
  agree.mockResolvedValue(true)
  answers = ['anew']
  await act(() => result.current.regenerate('a-1'))
  expect(shown()).toEqual(['u-1', 'anew'])
  // `base` contains the replaced answer and the two later messages that the user agreed to lose.
  expect(stored).toMatchObject([{ replaceFrom: 'a-1', base: { messages: ['a-1', 'u-2', 'a-2'] } }])
})

// Follows drafts through rejected, lost, stopped and repeated sending, and through changes of the
// conversation. The steps build on each other: the one-time mock results are consumed in order,
// and drafts carry over to the next page.
it('keeps the draft of each conversation until it is stored, and sends it once', async () => {
  const talks = ['talk', 'other'].map((id) => ({ id, title: id }) as AiConversation)
  vi.mocked(api.aiConversations.list).mockResolvedValue({ conversations: talks })
  const openChat = async () => {
    const chat = renderHook(() => useKnowledgeChat(ask, null))
    await waitFor(() => expect(chat.result.current.isLoading).toBe(false))
    return chat
  }
  let { result, unmount } = await openChat()
  const field = () => result.current.drafts.text.get()
  const openTalk = (id: string) => act(async () => result.current.open(id))
  result.current.drafts.setText('Where are the keys?')
  await openTalk('other')
  expect(field()).toBe('')
  result.current.drafts.setText('Half a')
  await openTalk('talk')

  // Rejected: neither answered nor shown. The second time, only the response is lost.
  const append = vi.mocked(api.appendAiChatHistory)
  append.mockRejectedValueOnce(new Error('no'))
  answers = ['Behind the boiler']
  await act(() => result.current.send(field()))
  expect([field(), result.current.messages, answers.length]).toEqual(['Where are the keys?', [], 1])
  // The server stores the question, but the page sees an error and must treat it as rejected.
  append.mockImplementationOnce(async (message) => {
    stored.push(message)
    throw new Error('lost')
  })
  await act(() => result.current.send(field()))
  // The third write never gets a response, so only `stop` can end the waiting.
  append.mockReturnValueOnce(new Promise(() => {}))
  await act(async () => {
    const sending = result.current.send(field())
    // Stopping earlier would end the attempt before its request was sent. The field is empty while
    // sending and filled again after the stop.
    await vi.waitFor(() => expect(append).toHaveBeenCalledTimes(3))
    expect(field()).toBe('')
    result.current.stop()
    await sending
  })
  unmount()
  ;({ result, unmount } = await openChat())
  expect(field()).toBe('Where are the keys?')
  await act(() => result.current.send(field()))
  expect([field(), result.current.messages.length]).toEqual(['', 2])
  // The question was recorded by the second and the fourth attempt. Both must carry the same id,
  // even though the page was reopened in between.
  expect(new Set(stored.filter(({ role }) => role === 'user').map(({ id }) => id)).size).toBe(1)

  // Text typed without a conversation is added to the draft of the next one.
  unmount()
  // With both the list and the creation failing, there is no conversation to which the draft could
  // belong.
  vi.mocked(api.aiConversations.list).mockRejectedValueOnce(new Error('away'))
  vi.spyOn(api.aiConversations, 'create').mockRejectedValueOnce(new Error('away'))
  ;({ result, unmount } = await openChat())
  result.current.drafts.setText('And the lamp?')
  await act(() => result.current.send(field()))
  expect(field()).toBe('And the lamp?')
  // Now the list loads and "talk" is opened, which takes over the text.
  await act(() => result.current.reload())
  expect(field()).toBe('And the lamp?')
  await openTalk('other')
  expect(field()).toBe('Half a')

  // Sent by a page that was closed before the response.
  append.mockRejectedValueOnce(new Error('lost'))
  await act(() => result.current.send(field()))
  const sent = append.mock.lastCall?.[0] as StoredChatMessage
  unmount()
  // The history contains the question although its response was an error. The draft must be
  // recognized as sent and cleared.
  vi.mocked(api.getAiChatHistory).mockResolvedValue({ messages: [sent] })
  ;({ result } = await openChat())
  await openTalk('other')
  expect(field()).toBe('')

  // The draft remains after its conversation was deleted.
  result.current.drafts.setText('Half b')
  result.current.drafts.deleteDraft('other')
  await openTalk('talk')
  // Checks only a part of the text, because "talk" may have a draft of its own to which this one
  // is added.
  expect(field()).toContain('Half b')
})
