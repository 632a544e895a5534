import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { AiConversation } from '@/api/routes/ai'
import { latest } from '@/lib/latest'
import { toast } from '@/shell/feedback'
import { aiFailureText } from '../failure'
import { type AiChatMessage, CHAT_HISTORY_LIMIT, mergeMessages, toChatMessage } from './messages'
import { sendUnsentAnswers } from './unsentAnswers'

export type Conversations = ReturnType<typeof useConversations>

export function useConversations() {
  /** `null` until loaded. */
  const [conversations, setConversations] = useState<readonly AiConversation[] | null>(null)
  const [activeId, setActiveId] = useState<string>()
  const [messages, setMessages] = useState<readonly AiChatMessage[]>([])
  const [isLoading, setLoading] = useState(true)
  const [loadError, setLoadError] = useState('')
  const isClosed = useRef(false)
  /** The current values, for asynchronous functions. */
  const current = useRef({ activeId, messages })
  const [askHistory] = useState(latest)

  const show = useCallback((id: string | undefined, next: readonly AiChatMessage[]) => {
    current.current = { activeId: id, messages: next }
    setActiveId(id)
    setMessages(next)
  }, [])

  /** Changes messages only while their conversation is open. */
  const update = useCallback(
    (id: string | undefined, change: (messages: readonly AiChatMessage[]) => readonly AiChatMessage[]) => {
      if (current.current.activeId === id) show(id, change(current.current.messages))
    },
    [show],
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
      const isLatest = askHistory()
      show(id, [])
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
        if (isLatest()) show(id, stored.map(toChatMessage))
      } catch (error) {
        if (isLatest()) setLoadError(aiFailureText(error))
      }
      if (isLatest()) setLoading(false)
    },
    [askHistory, show],
  )

  /** Loads changes of the open conversation by other devices. */
  const readAgain = async (): Promise<void> => {
    const { activeId: id, messages: shown } = current.current
    if (!id) return
    const { messages: stored } = await api.getAiChatHistory(shown.length + CHAT_HISTORY_LIMIT, id)
    update(id, (list) => mergeMessages(list, stored))
  }

  const loadFirst = useCallback(async () => {
    const isLatest = askHistory()
    setLoading(true)
    setLoadError('')
    try {
      const { conversations: list } = await api.aiConversations.list()
      if (isClosed.current) return
      // The user has opened another conversation in the meantime.
      if (!isLatest()) {
        await reloadList()
        return
      }
      setConversations(list)
      await load(list[0]?.id)
    } catch (error) {
      if (!isLatest()) return
      setLoadError(aiFailureText(error))
      setLoading(false)
    }
  }, [askHistory, load, reloadList])

  const opening = useRef<Promise<void>>(Promise.resolve())
  const reload = useCallback(() => {
    opening.current = loadFirst()
    return opening.current
  }, [loadFirst])

  useEffect(() => {
    isClosed.current = false
    void reload()
    return () => {
      isClosed.current = true
    }
  }, [reload])

  const add = async (): Promise<string | undefined> => {
    const { conversation } = await api.aiConversations.create()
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
    isClosed,
    current,
    /** Resolves when the open conversation is loaded. */
    opening,
    show,
    update,
    reload,
    reloadList,
    readAgain,
    add,
    forgetError: () => setLoadError(''),
    titleOf: (id: string | undefined) => conversations?.find((one) => one.id === id)?.title,
    setTitle: (id: string, title: string) =>
      setConversations((before) => before?.map((one) => (one.id === id ? { ...one, title } : one)) ?? null),
    open: (id: string) => {
      opening.current = load(id)
    },
    openNew: async () => {
      askHistory()
      setLoading(false)
      setLoadError('')
      try {
        show(await add(), [])
      } catch (error) {
        show(undefined, [])
        toast.error(aiFailureText(error))
      }
    },
    /** Removes a conversation. If it was open, the next one is opened. */
    drop: async (id: string) => {
      const rest = (conversations ?? []).filter((one) => one.id !== id)
      setConversations(rest)
      if (current.current.activeId === id) await load(rest[0]?.id)
    },
  }
}
