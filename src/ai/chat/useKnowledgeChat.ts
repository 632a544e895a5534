import { useEffect, useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { sliceText } from '@/lib/sliceText'
import { showConfirmDialog } from '@/shell/feedback'
import { confirmMessageDeletion } from './confirmMessageDeletion'
import { toStoredMessage } from './messages'
import { createQuestionDrafts } from './questionDrafts'
import type { AskKnowledge, KnowledgeScope } from './receiveAnswer'
import { dropUnsentAnswers } from './unsentAnswers'
import { useAnswers } from './useAnswers'
import { useConversations } from './useConversations'
import { useStoreInOrder } from './useStoreInOrder'
import '../texts'

export type KnowledgeChat = ReturnType<typeof useKnowledgeChat>

/** The state of the chat. Changes are shown immediately, and reverted with a message if the server rejects them. */
export function useKnowledgeChat(ask: AskKnowledge, scope: KnowledgeScope | null) {
  const store = useStoreInOrder()
  const talks = useConversations()
  const [typed] = useState(createQuestionDrafts)
  const { conversations, activeId, messages, isLoading, loadError, current, show, update } = talks
  const { isAnswering, isRunning, send, answer, regenerate, stop } = useAnswers({ ask, scope, talks, store, typed })
  useEffect(() => typed.open(activeId), [typed, activeId])
  useEffect(() => {
    if (!isAnswering) typed.compare(messages)
  }, [typed, messages, isAnswering])

  return {
    conversations,
    activeId,
    messages,
    isLoading,
    loadError,
    isAnswering,
    typed,
    reload: talks.reload,
    send,
    stop,
    answer,
    regenerate,

    /** Changes a question without asking again. Returns `false` if it was rejected; the error was shown. */
    edit: async (messageId: string, text: string): Promise<boolean> => {
      const id = current.current.activeId
      const old = current.current.messages.find(({ id }) => id === messageId)
      if (!old) return true
      const edited = { ...old, content: text }
      const change = { ...toStoredMessage(edited, id), base: { content: old.content } }
      if (!(await store(() => api.appendAiChatHistory(change).catch(sayMissing)))) return false
      update(id, (list) => list.map((message) => (message.id === messageId ? edited : message)))
      void talks.reloadList()
      return true
    },

    remove: async (messageId: string) => {
      const { activeId: id, messages: list } = current.current
      const place = list.findIndex(({ id }) => id === messageId)
      const old = list[place]
      if (!old || isRunning()) return
      update(id, (shown) => shown.filter(({ id }) => id !== messageId))
      await store(
        async () => {
          await api.deleteAiChatMessage(messageId, id).catch(ignoreMissing)
          dropUnsentAnswers([messageId])
        },
        () => update(id, (shown) => [...shown.slice(0, place), old, ...shown.slice(place)]),
      )
      await talks.reloadList()
    },

    clear: async () => {
      const { activeId: id, messages: old } = current.current
      if (isRunning() || !(await confirmMessageDeletion('clear', 'allGo'))) return
      if (isRunning() || current.current.messages !== old) return
      show(id, [])
      await store(
        async () => {
          await api.clearAiChatHistory(id)
          dropUnsentAnswers(old.map(({ id }) => id))
        },
        () => update(id, (shown) => [...old, ...shown]),
      )
      await talks.reloadList()
    },

    startConversation: async () => {
      if (!isRunning()) await talks.openNew()
    },

    open: (id: string) => {
      if (!isRunning() && id !== activeId) talks.open(id)
    },

    /** Returns `false` if it was rejected; the error was shown. */
    rename: async (id: string, text: string): Promise<boolean> => {
      const title = sliceText(text.trim(), 0, 100)
      if (title === (talks.titleOf(id) ?? '')) return true
      const isStored = await store(() => api.aiConversations.update(id, { title }))
      if (isStored) talks.setTitle(id, title)
      return isStored
    },

    removeConversation: async (id: string) => {
      if (isRunning()) return
      const isAgreed = await showConfirmDialog({
        title: t('common.delete'),
        description: t('aiChat.deleteConversationConfirm'),
        confirmText: t('common.delete'),
        danger: true,
      })
      if (!isAgreed || !(await store(() => api.aiConversations.remove(id).catch(ignoreMissing)))) return
      typed.leave(id)
      await talks.drop(id)
    },
  }
}

function sayMissing(error: unknown): never {
  throw statusOf(error) === 404 ? new Error(t('aiConversation.gone')) : error
}

/** Ignores errors for items that are deleted already. */
function ignoreMissing(error: unknown): void {
  if (statusOf(error) !== 404) throw error
}
