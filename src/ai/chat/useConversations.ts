/*
 * Holds the list of conversations and the messages of the open one, and loads both when the chat
 * opens. State is kept twice: React state for rendering, and `latestState` for functions that
 * continue after an await. Each load invalidates the earlier ones, so a slow response can't
 * overwrite a conversation opened later. `whenLoaded` lets a question wait for the load in
 * progress.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { AiConversation } from '@/api/routes/ai'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { aiFailureText } from '../failure'
import { type AiChatMessage, CHAT_HISTORY_LIMIT, mergeMessages, toChatMessage } from './messages'
import { sendUnsentAnswers } from './unsentAnswers'

export type Conversations = ReturnType<typeof useConversations>

export function useConversations() {
  // `null` means not loaded yet, in contrast to an empty list.
  const [conversations, setConversations] = useState<readonly AiConversation[] | null>(null)
  const [activeId, setActiveId] = useState<string>()
  const [messages, setMessages] = useState<readonly AiChatMessage[]>([])
  const [isLoading, setLoading] = useState(true)
  const [loadError, setLoadError] = useState('')
  const isChatClosed = useRef(false)
  /** The current values, for asynchronous functions. */
  const latestState = useRef({ activeId, messages })
  const [beginLoading] = useState(trackLatestRequest)

  // Sets the ref at once and the state for the next render. Messages must be changed only through
  // here, otherwise the two diverge and the next update starts from an old list.
  const showConversation = useCallback((id: string | undefined, next: readonly AiChatMessage[]) => {
    latestState.current = { activeId: id, messages: next }
    setActiveId(id)
    setMessages(next)
  }, [])

  const updateMessages = useCallback(
    (id: string | undefined, change: (messages: readonly AiChatMessage[]) => readonly AiChatMessage[]) => {
      // Updates for a conversation that is no longer open are dropped.
      if (latestState.current.activeId === id) showConversation(id, change(latestState.current.messages))
    },
    [showConversation],
  )

  const reloadList = useCallback(async () => {
    try {
      const { conversations: list } = await api.aiConversations.list()
      setConversations(list)
    } catch {
      // The shown list remains usable; only counts and titles may be outdated.
    }
  }, [])

  const load = useCallback(
    async (id: string | undefined) => {
      // Called before anything else, so that earlier loads lose their right to change the state.
      // Without an id, an empty chat remains, and its conversation is created with the first
      // question.
      const isLatest = beginLoading()
      showConversation(id, [])
      setLoadError('')
      if (!id) {
        setLoading(false)
        return
      }
      setLoading(true)
      try {
        // Answers that can't be sent now stay on this device.
        await sendUnsentAnswers(id).catch(() => {})
        const { messages: stored } = await api.getAiChatHistory(CHAT_HISTORY_LIMIT, id)
        if (isLatest()) showConversation(id, stored.map(toChatMessage))
      } catch (error) {
        if (isLatest()) setLoadError(aiFailureText(error))
      }
      if (isLatest()) setLoading(false)
    },
    [beginLoading, showConversation],
  )

  /** Loads changes of the open conversation by other devices. */
  const loadRemoteMessages = async (): Promise<void> => {
    const { activeId: id, messages: shown } = latestState.current
    if (!id) return
    // The limit grows with the shown messages: with 30 shown, 30 more than `CHAT_HISTORY_LIMIT`
    // are requested. The result is merged into the current list, not into `shown`, which may be
    // outdated by then. Errors are left to the caller.
    const { messages: stored } = await api.getAiChatHistory(shown.length + CHAT_HISTORY_LIMIT, id)
    updateMessages(id, (list) => mergeMessages(list, stored))
  }

  const loadListAndFirst = useCallback(async () => {
    const isLatest = beginLoading()
    setLoading(true)
    setLoadError('')
    try {
      const { conversations: list } = await api.aiConversations.list()
      if (isChatClosed.current) return
      // The user has opened another conversation in the meantime.
      if (!isLatest()) {
        await reloadList()
        return
      }
      setConversations(list)
      // `load` begins a request of its own and handles its own errors. From here on, `isLatest` of
      // this function is false.
      await load(list[0]?.id)
    } catch (error) {
      if (!isLatest()) return
      setLoadError(aiFailureText(error))
      setLoading(false)
    }
  }, [beginLoading, load, reloadList])

  // Doesn't reject, because the loading functions turn errors into `loadError`. `send` can
  // therefore await it without a catch.
  const whenLoaded = useRef<Promise<void>>(Promise.resolve())
  const reload = useCallback(() => {
    whenLoaded.current = loadListAndFirst()
    return whenLoaded.current
  }, [loadListAndFirst])

  useEffect(() => {
    // Needed because effects can run again after their cleanup, as in React's strict mode. The
    // flag would otherwise stay true in an open chat.
    isChatClosed.current = false
    void reload()
    return () => {
      isChatClosed.current = true
    }
  }, [reload])

  const createConversation = async (): Promise<string | undefined> => {
    const { conversation } = await api.aiConversations.create()
    // A list that isn't loaded stays `null` instead of becoming a list with a single entry; the
    // next line then loads it in full.
    setConversations((before) => before && [conversation, ...before.filter(({ id }) => id !== conversation.id)])
    if (!conversations) void reloadList()
    return conversation.id
  }

  return {
    conversations,
    activeId,
    messages,
    isLoading,
    loadError,
    isChatClosed,
    latestState,
    whenLoaded,
    showConversation,
    updateMessages,
    reload,
    reloadList,
    loadRemoteMessages,
    createConversation,
    clearError: () => setLoadError(''),
    getTitle: (id: string | undefined) => conversations?.find((one) => one.id === id)?.title,
    setTitle: (id: string, title: string) =>
      setConversations((before) => before?.map((one) => (one.id === id ? { ...one, title } : one)) ?? null),
    open: (id: string) => {
      whenLoaded.current = load(id)
    },
    openNew: async () => {
      beginLoading() // drops pending responses
      setLoading(false)
      setLoadError('')
      try {
        showConversation(await createConversation(), [])
      } catch (error) {
        // Leaves a chat without a conversation. `send` tries to create one again.
        showConversation(undefined, [])
        toast.error(aiFailureText(error))
      }
    },
    /** Removes a conversation. If it was open, the next one is opened. */
    removeFromList: async (id: string) => {
      const rest = (conversations ?? []).filter((one) => one.id !== id)
      setConversations(rest)
      // After the last conversation was removed, the id is undefined and an empty chat is shown.
      if (latestState.current.activeId === id) await load(rest[0]?.id)
    },
  }
}
