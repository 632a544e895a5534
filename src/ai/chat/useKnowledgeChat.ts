/*
 * Combines conversations, answers and drafts into the one object that the chat's interface uses,
 * and adds the changes to messages and conversations. Writes go through `storeInOrder`, whose
 * result tells whether the server accepted them. Removing and clearing change the view first and
 * pass a function that restores it, whereas editing and renaming wait for the server. Actions that
 * would remove messages or switch the conversation do nothing while an answer is running.
 */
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
import { deleteUnsentAnswers } from './unsentAnswers'
import { useAnswers } from './useAnswers'
import { useConversations } from './useConversations'
import { useStoreInOrder } from './useStoreInOrder'
import '../texts'

export type KnowledgeChat = ReturnType<typeof useKnowledgeChat>

/** The state of the chat. Changes are shown immediately, and reverted with a message if the server rejects them. */
export function useKnowledgeChat(ask: AskKnowledge, scope: KnowledgeScope | null) {
  const storeInOrder = useStoreInOrder()
  const conversationState = useConversations()
  // Passed as an initializer, so the drafts are created once and survive later renders.
  const [drafts] = useState(createQuestionDrafts)
  const { conversations, activeId, messages, isLoading, loadError, latestState, showConversation, updateMessages } =
    conversationState
  const { isAnswering, isRunning, send, answer, regenerate, stop } = useAnswers({
    ask,
    scope,
    conversationState,
    storeInOrder,
    drafts,
  })
  useEffect(() => drafts.open(activeId), [drafts, activeId])
  useEffect(() => {
    // While answering, a shown question may not be stored yet. Clearing its draft then would lose
    // the text if the server rejects it.
    if (!isAnswering) drafts.clearIfStored(messages)
  }, [drafts, messages, isAnswering])

  return {
    conversations,
    activeId,
    messages,
    isLoading,
    loadError,
    isAnswering,
    drafts,
    reload: conversationState.reload,
    send,
    stop,
    answer,
    regenerate,

    /** Changes a question without asking again. Returns `false` if it was rejected; the error was shown. */
    edit: async (messageId: string, text: string): Promise<boolean> => {
      const id = latestState.current.activeId
      const old = latestState.current.messages.find(({ id }) => id === messageId)
      if (!old) return true
      const edited = { ...old, content: text }
      // `base` carries the text from which the edit started, next to the new one.
      const change = { ...toStoredMessage(edited, id), base: { content: old.content } }
      if (!(await storeInOrder(() => api.appendAiChatHistory(change).catch(throwDeletedError)))) return false
      updateMessages(id, (list) => list.map((message) => (message.id === messageId ? edited : message)))
      void conversationState.reloadList()
      return true
    },

    remove: async (messageId: string) => {
      const { activeId: id, messages: list } = latestState.current
      const index = list.findIndex(({ id }) => id === messageId)
      const old = list[index]
      // A removed answer could still be arriving, so nothing is removed during a request.
      if (!old || isRunning()) return
      updateMessages(id, (shown) => shown.filter(({ id }) => id !== messageId))
      // The undo function inserts the message at its old index into the current list: with b
      // removed from a, b, c, the index 1 turns a, c back into a, b, c.
      await storeInOrder(
        async () => {
          // A message that is already gone counts as removed. Its local copy must go too, or the
          // next load would send it to the server again.
          await api.deleteAiChatMessage(messageId, id).catch(ignoreMissing)
          deleteUnsentAnswers([messageId])
        },
        () => updateMessages(id, (shown) => [...shown.slice(0, index), old, ...shown.slice(index)]),
      )
      await conversationState.reloadList()
    },

    clear: async () => {
      const { activeId: id, messages: old } = latestState.current
      if (isRunning() || !(await confirmMessageDeletion('clear', 'allGo'))) return
      // The dialog takes time. If an answer was started or the messages changed meanwhile, the
      // consent no longer fits what would be deleted.
      if (isRunning() || latestState.current.messages !== old) return
      showConversation(id, [])
      // If this is rejected, the old messages return in front of those added since.
      await storeInOrder(
        async () => {
          await api.clearAiChatHistory(id)
          deleteUnsentAnswers(old.map(({ id }) => id))
        },
        () => updateMessages(id, (shown) => [...old, ...shown]),
      )
      await conversationState.reloadList()
    },

    startConversation: async () => {
      if (!isRunning()) await conversationState.openNew()
    },

    open: (id: string) => {
      // Switching is blocked during an answer, because updates for a conversation that isn't open
      // are dropped and its text would no longer be shown.
      if (!isRunning() && id !== activeId) conversationState.open(id)
    },

    /** Returns `false` if it was rejected; the error was shown. */
    rename: async (id: string, text: string): Promise<boolean> => {
      const title = sliceText(text.trim(), 0, 100)
      // An unchanged title is a success without a request. A missing title equals an empty one.
      if (title === (conversationState.getTitle(id) ?? '')) return true
      const isStored = await storeInOrder(() => api.aiConversations.update(id, { title }))
      if (isStored) conversationState.setTitle(id, title)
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
      if (!isAgreed || !(await storeInOrder(() => api.aiConversations.remove(id).catch(ignoreMissing)))) return
      // Comes before the next conversation is opened, so that the remaining text can be added to
      // that one's draft.
      drafts.deleteDraft(id)
      await conversationState.removeFromList(id)
    },
  }
}

/**
 * The return type `never` keeps the result type of the request unchanged in `catch`. Errors other
 * than 404 are passed on as they are.
 */
function throwDeletedError(error: unknown): never {
  throw statusOf(error) === 404 ? new Error(t('aiConversation.gone')) : error
}

/** Ignores errors for items that are deleted already. */
function ignoreMissing(error: unknown): void {
  if (statusOf(error) !== 404) throw error
}
