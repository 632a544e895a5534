import '../texts'
import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { AiConversation } from '@/api/routes/ai'
import { t } from '@/i18n'
import { latest } from '@/lib/latest'
import { sliceText } from '@/lib/sliceText'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { aiFailureText, nothingSaid } from '../failure'
import { removeReasoningBlocks } from '../text/answers'
import {
  type AiChatMessage,
  CHAT_HISTORY_LIMIT,
  conversationTitleFromQuestion,
  findQuestion,
  nextMessageId,
  toChatMessage,
  toHistory,
  toStoredMessage,
} from './messages'

export type AskKnowledge = typeof api.aiAsk

export interface KnowledgeScope {
  notebookId: string
  includeChildren: boolean
}

/** Conversations with the notes. What is shown changes at once; when the server refuses, it changes back and says so. */
export function useKnowledgeChat(ask: AskKnowledge, scope: KnowledgeScope | null) {
  const { t } = useTranslation()
  const [conversations, setConversations] = useState<readonly AiConversation[]>([])
  const [activeId, setActiveId] = useState<string>()
  const [messages, setMessages] = useState<readonly AiChatMessage[]>([])
  const [isLoading, setLoading] = useState(true)
  const [loadError, setLoadError] = useState('')
  const [isAnswering, setAnswering] = useState(false)
  const running = useRef<AbortController>(null)
  const isClosed = useRef(false)
  /** As they stand now, for whatever comes back later. */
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

  const writes = useRef<Promise<unknown>>(Promise.resolve())
  /** One after the other, so that no answer is stored before its question. False: it failed, and was said. */
  const store = useCallback((write: () => Promise<unknown>, undo?: () => void): Promise<boolean> => {
    const done = writes.current.then(async () => {
      try {
        await write()
        return true
      } catch (failure) {
        undo?.()
        toast.error(aiFailureText(failure))
        return false
      }
    })
    writes.current = done
    return done
  }, [])

  const reloadConversations = useCallback(async () => {
    try {
      const { conversations: list } = await api.aiConversations.list()
      setConversations(list)
    } catch {
      // The list on the screen still holds; only counts and titles may lag behind.
    }
  }, [])

  const openConversation = useCallback(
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
        const { messages: stored } = await api.getAiChatHistory(CHAT_HISTORY_LIMIT, id)
        if (isLatest()) show(id, stored.map(toChatMessage))
      } catch (failure) {
        if (isLatest()) setLoadError(aiFailureText(failure))
      }
      if (isLatest()) setLoading(false)
    },
    [askHistory, show],
  )

  const loadFirst = useCallback(async () => {
    const isLatest = askHistory()
    setLoading(true)
    setLoadError('')
    try {
      const { conversations: list } = await api.aiConversations.list()
      if (isClosed.current) return
      // A talk begun meanwhile goes on.
      if (!isLatest()) {
        await reloadConversations()
        return
      }
      setConversations(list)
      await openConversation(list[0]?.id)
    } catch (failure) {
      if (!isLatest()) return
      setLoadError(aiFailureText(failure))
      setLoading(false)
    }
  }, [askHistory, openConversation, reloadConversations])
  const opening = useRef<Promise<void>>(Promise.resolve())
  const start = useCallback(() => {
    opening.current = loadFirst()
    return opening.current
  }, [loadFirst])

  useEffect(() => {
    isClosed.current = false
    void start()
    return () => {
      isClosed.current = true
      running.current?.abort()
    }
  }, [start])

  const addConversation = async (): Promise<string | undefined> => {
    const { conversation } = await api.aiConversations.create()
    setConversations((list) => [conversation, ...list.filter(({ id }) => id !== conversation.id)])
    return conversation.id
  }

  const begin = (): AbortController | null => {
    if (running.current) return null
    running.current = new AbortController()
    setAnswering(true)
    return running.current
  }
  const end = () => {
    running.current = null
    setAnswering(false)
  }

  /** The answer as it is received, drawn once a frame. */
  const receive = async (
    question: string,
    before: readonly AiChatMessage[],
    answer: AiChatMessage,
    conversationId: string | undefined,
    { signal }: AbortController,
  ) => {
    let content = ''
    let references: AiChatMessage['references']
    let frame = 0
    const put = (next: AiChatMessage) =>
      update(conversationId, (list) => list.map((message) => (message.id === answer.id ? next : message)))
    const received = () => ({ ...answer, content, ...(references && { references }) })
    const draw = () => {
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
          draw()
        },
        (list) => {
          references = list
          draw()
        },
        { ...scope, signal },
      )
    } catch (reason) {
      if (!signal.aborted) failure = reason ?? true
    }
    cancelAnimationFrame(frame)
    const { isStreaming: _, ...whole } = received()
    return { message: { ...whole, ...(signal.aborted && { stopped: true }) }, failure, put }
  }

  const titleOf = (id: string | undefined) => conversations.find((one) => one.id === id)?.title

  const setTitle = (id: string, title: string) =>
    setConversations((list) => list.map((one) => (one.id === id ? { ...one, title } : one)))

  return {
    conversations,
    activeId,
    messages,
    isLoading,
    loadError,
    isAnswering,
    reload: start,

    async send(text: string) {
      const question = text.trim()
      const controller = question ? begin() : null
      if (!controller) return
      // It joins what was said before, which may still be on its way.
      await opening.current
      let id = current.current.activeId
      if (!id) {
        // Without the server's list, the talk goes on by itself.
        id = await addConversation().catch(() => undefined)
        if (id) show(id, current.current.messages)
      }
      const createdAt = new Date().toISOString()
      const asked: AiChatMessage = { id: nextMessageId('u'), role: 'user', content: question, createdAt }
      const answer: AiChatMessage = {
        id: nextMessageId('a'),
        role: 'assistant',
        content: '',
        createdAt,
        isStreaming: true,
      }
      const before = current.current.messages
      setLoadError('')
      show(id, [...before, asked, answer])
      void store(() => api.appendAiChatHistory(toStoredMessage(asked, id)))
      const title = conversationTitleFromQuestion(question)
      if (id && !titleOf(id)) {
        const conversationId = id
        setTitle(conversationId, title)
        // The list that is loaded after the answer tells what became of it.
        void api.aiConversations.update(conversationId, { title }).catch(() => {})
      }

      const { message, failure, put } = await receive(question, before, answer, id, controller)
      const isSilent = !message.stopped && !removeReasoningBlocks(message.content)
      const told = failure ? aiFailureText(failure) : isSilent ? nothingSaid() : undefined
      const final = told ? { ...message, content: told } : message
      put(final)
      end()
      if (final.content.trim()) await store(() => api.appendAiChatHistory(toStoredMessage(final, id)))
      if (!isClosed.current) await reloadConversations()
    },

    stop: () => running.current?.abort(),

    /** The old answer, and all that was said after it, give way to a new one, but only once that is there. */
    async regenerate(answerId: string) {
      const old = current.current.messages
      const questionAt = findQuestion(old, answerId)
      const asked = old[questionAt]
      const answerAt = old.findIndex((message) => message.id === answerId)
      if (!asked || running.current) return
      if (old.length > answerAt + 1 && !(await mayGo('regenerate', 'laterGo'))) return
      const id = current.current.activeId
      const controller = old === current.current.messages ? begin() : null
      if (!controller) return
      const createdAt = new Date().toISOString()
      const answer: AiChatMessage = {
        id: nextMessageId('a'),
        role: 'assistant',
        content: '',
        createdAt,
        isStreaming: true,
      }
      show(id, [...old.slice(0, answerAt), answer])
      const { message, failure, put } = await receive(asked.content, old.slice(0, questionAt), answer, id, controller)
      end()
      // Leaving the page is no choice against the old answer.
      const isSilent = !removeReasoningBlocks(message.content)
      if (failure || isSilent || isClosed.current) {
        update(id, () => old)
        if (failure) toast.error(aiFailureText(failure))
        else if (!message.stopped) toast.error(nothingSaid())
        return
      }
      put(message)
      await store(() => api.appendAiChatHistory({ ...toStoredMessage(message, id), replaceFrom: answerId }))
      await reloadConversations()
    },

    /** Changes the stored words of a question; nothing is asked again. False: it was refused, and that was said. */
    async edit(messageId: string, text: string): Promise<boolean> {
      const id = current.current.activeId
      const old = current.current.messages.find((message) => message.id === messageId)
      if (!old) return true
      const edited = { ...old, content: text }
      if (!(await store(() => api.appendAiChatHistory(toStoredMessage(edited, id))))) return false
      update(id, (list) => list.map((message) => (message.id === messageId ? edited : message)))
      void reloadConversations()
      return true
    },

    async remove(messageId: string) {
      const { activeId: id, messages: list } = current.current
      const place = list.findIndex((message) => message.id === messageId)
      const old = list[place]
      if (!old || running.current) return
      update(id, (shown) => shown.filter((message) => message.id !== messageId))
      await store(
        () => api.deleteAiChatMessage(messageId, id).catch(ignoreMissing),
        () => update(id, (shown) => [...shown.slice(0, place), old, ...shown.slice(place)]),
      )
      await reloadConversations()
    },

    async clear() {
      const { activeId: id, messages: old } = current.current
      if (running.current || !(await mayGo('clear', 'allGo'))) return
      if (running.current || current.current.messages !== old) return
      show(id, [])
      await store(
        () => api.clearAiChatHistory(id),
        () => update(id, (shown) => [...old, ...shown]),
      )
      await reloadConversations()
    },

    async startConversation() {
      if (running.current) return
      askHistory()
      setLoading(false)
      setLoadError('')
      try {
        show(await addConversation(), [])
      } catch (failure) {
        show(undefined, [])
        toast.error(aiFailureText(failure))
      }
    },

    open(id: string) {
      if (running.current || id === activeId) return
      opening.current = openConversation(id)
    },

    /** False: it was refused, and that was said. */
    async rename(id: string, text: string): Promise<boolean> {
      const title = sliceText(text.trim(), 0, 100)
      if (title === (titleOf(id) ?? '')) return true
      const isStored = await store(() => api.aiConversations.update(id, { title }))
      if (isStored) setTitle(id, title)
      return isStored
    },

    async removeConversation(id: string) {
      if (running.current) return
      const isSure = await showConfirmDialog({
        title: t('common.delete'),
        description: t('aiChat.deleteConversationConfirm'),
        confirmText: t('common.delete'),
        cancelText: t('common.cancel'),
        danger: true,
      })
      if (!isSure || !(await store(() => api.aiConversations.remove(id).catch(ignoreMissing)))) return
      const rest = conversations.filter((one) => one.id !== id)
      setConversations(rest)
      if (current.current.activeId === id) await openConversation(rest[0]?.id)
    },
  }
}

const mayGo = (action: 'clear' | 'regenerate', what: 'allGo' | 'laterGo') =>
  showConfirmDialog({
    title: t(`aiConversation.${action}`),
    description: t(`aiConversation.${what}`),
    confirmText: t(`aiConversation.${action}`),
    cancelText: t('common.cancel'),
    danger: true,
  })

/** What is gone already need not be deleted. */
function ignoreMissing(failure: unknown): void {
  if ((failure as { status?: number } | undefined)?.status !== 404) throw failure
}
