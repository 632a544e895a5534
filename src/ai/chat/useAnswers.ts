/*
 * Runs a question from the input field to the stored answer, and also repeats missing answers and
 * replaces existing ones. A new question is stored first, then the answer is streamed into the
 * shown messages, and finally the answer is stored. `activeRequest` is the lock shared by all
 * three ways of asking; it is released as soon as the text has arrived, before the answer is
 * stored. Work that outlives a render reads the conversation from `latestState`, and changes
 * messages by conversation id, so that late results can't end up in another conversation.
 */
import { useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { aiFailureText, getEmptyAnswerText } from '../failure'
import { removeReasoningBlocks } from '../text/answers'
import { confirmMessageDeletion } from './confirmMessageDeletion'
import {
  type AiChatMessage,
  conversationTitleFromQuestion,
  findQuestionIndex,
  nextMessageId,
  toStoredMessage,
} from './messages'
import type { QuestionDrafts } from './questionDrafts'
import { type AskKnowledge, type KnowledgeScope, receiveAnswer } from './receiveAnswer'
import { createUnsentAnswerSaver, deleteUnsentAnswers, sendUnsentAnswers, storeAnswerLocally } from './unsentAnswers'
import type { Conversations } from './useConversations'
import type { StoreInOrder } from './useStoreInOrder'
import '../texts'

interface AnswersOptions {
  ask: AskKnowledge
  scope: KnowledgeScope | null
  conversationState: Conversations
  storeInOrder: StoreInOrder
  drafts: QuestionDrafts
}

/** Sends questions and receives their answers, one at a time. */
export function useAnswers({ ask, scope, conversationState, storeInOrder, drafts }: AnswersOptions) {
  const [isAnswering, setAnswering] = useState(false)
  // Serves as the lock. `isAnswering` changes only with the next render, so two quick calls could
  // both pass a check of the state, but not of this ref.
  const activeRequest = useRef<AbortController>(null)
  // Covers the time in which `answer` and `regenerate` wait for the server or a dialog and have no
  // controller yet. Without it, a second click would start the same preparation again.
  const isPreparing = useRef(false)
  // On unmount, React runs effect cleanups in the order of the hooks. `useConversations` is called
  // first, so `isChatClosed` is already true when this abort fires, and `send` can tell closing
  // from stopping.
  useEffect(() => () => activeRequest.current?.abort(), [])
  const { latestState: latest, isChatClosed, showConversation, updateMessages } = conversationState

  const startAnswering = (): AbortController | null => {
    if (activeRequest.current) return null
    activeRequest.current = new AbortController()
    setAnswering(true)
    return activeRequest.current
  }

  const finishAnswering = () => {
    activeRequest.current = null
    setAnswering(false)
  }

  const newAnswer = (createdAt: string): AiChatMessage => ({
    id: nextMessageId('a'),
    role: 'assistant',
    content: '',
    createdAt,
    isStreaming: true,
  })

  // The message is found by its id, so each update must keep the id that `newAnswer` created. If
  // the message or its conversation is no longer shown, nothing changes.
  const createMessageUpdater = (id: string | undefined) => (answer: AiChatMessage) =>
    updateMessages(id, (list) => list.map((message) => (message.id === answer.id ? answer : message)))

  const setTitleFromQuestion = (question: string, id: string | undefined) => {
    if (!id || conversationState.getTitle(id)) return
    const title = conversationTitleFromQuestion(question)
    conversationState.setTitle(id, title)
    // Errors are ignored, because the list is reloaded after the answer.
    api.aiConversations.update(id, { title }).catch(() => {})
  }

  /** Receives the answer to a stored question. Incomplete answers are stored as well. */
  const receive = async (
    id: string | undefined,
    question: string,
    previousMessages: AiChatMessage[],
    answer: AiChatMessage,
    controller: AbortController,
  ): Promise<void> => {
    const updateAnswer = createMessageUpdater(id)
    const { signal } = controller
    const saveLocally = createUnsentAnswerSaver(id)
    const { message, failure } = await receiveAnswer({
      ask,
      question,
      previousMessages,
      answer,
      scope,
      signal,
      updateAnswer,
      save: saveLocally,
    })
    const hasText = removeReasoningBlocks(message.content) !== ''
    // A failure always gives a text. Otherwise only an empty answer that the user didn't stop gets
    // one. For example, "Behind the " followed by a network error keeps its text and gets both
    // `failure` and `stopped`, while stopping before the first word gives no error.
    const failureText = failure ? aiFailureText(failure) : hasText || message.stopped ? '' : getEmptyAnswerText()
    const finalMessage = failureText ? { ...message, failure: failureText, ...(hasText && { stopped: true }) } : message
    // The saver skips updates within its interval, so the last words may be missing from the local
    // copy. This writes the final state before the server is tried. Without any text, an earlier
    // copy has to go, or it would be sent later.
    if (hasText) storeAnswerLocally(finalMessage, id)
    else deleteUnsentAnswers([finalMessage.id])
    updateAnswer(finalMessage)
    finishAnswering()
    // The local copy is deleted only after the server has accepted the answer. If the request
    // fails, `sendUnsentAnswers` finds the copy later.
    const storeAnswer = async () => {
      await api.appendAiChatHistory(toStoredMessage(finalMessage, id))
      deleteUnsentAnswers([finalMessage.id])
    }
    // After a reported error, the server may be unavailable. The answer is then sent when the chat is used next.
    const isAnswerStored = hasText && (await (failureText ? hasSucceeded(storeAnswer()) : storeInOrder(storeAnswer)))
    if (!isAnswerStored) updateAnswer({ ...finalMessage, isUnstored: true })
    if (!isChatClosed.current) await conversationState.reloadList()
  }

  /** Loads messages of other devices. Returns `false` after an error, which was shown. */
  const loadRemoteMessages = async (): Promise<boolean> => {
    try {
      await conversationState.loadRemoteMessages()
      return true
    } catch (error) {
      toast.error(aiFailureText(error))
      return false
    }
  }

  /** Whether an answer may be replaced. Asks first if other devices have added messages after it. */
  const mayReplace = async (answerId: string): Promise<boolean> => {
    // Merging first makes the following checks see what other devices did. A missing question also
    // prevents the replacement, because there would be nothing to ask.
    if (!(await loadRemoteMessages())) return false
    const { messages } = latest.current
    const answerIndex = messages.findIndex(({ id }) => id === answerId)
    if (answerIndex < 0) toast.info(t('aiConversation.gone'))
    if (findQuestionIndex(messages, answerId) < 0) return false
    const isLast = messages.length === answerIndex + 1
    // Each change creates a new array, so comparing identity detects messages that arrived or
    // changed while the dialog was open. The consent doesn't cover those.
    return (isLast || (await confirmMessageDeletion('regenerate', 'laterGo'))) && messages === latest.current.messages
  }

  return {
    isAnswering,
    isRunning: () => activeRequest.current !== null,
    stop: () => activeRequest.current?.abort(),

    /** Stores the question before asking the model. A rejected question returns to the field. */
    send: async (text: string) => {
      const question = text.trim()
      const controller = question ? startAnswering() : null
      if (!controller) return
      // The returned id is used instead of a new one, because a repeated question keeps the id of
      // its earlier attempt. The server may have stored that attempt although its response was
      // lost.
      const questionId = drafts.startSending(question, nextMessageId('u'))
      const restoreQuestion = () => {
        drafts.onRejected()
        finishAnswering()
      }
      // Can only resolve to `false`. After closing the chat it stays pending, so the race below is
      // then decided by the write alone.
      const whenStopped = new Promise<false>((resolve) => {
        // Closing the chat doesn't cancel sending the question.
        controller.signal.addEventListener('abort', () => isChatClosed.current || resolve(false))
      })
      // Stopping ends the waiting, not the write, which may still reach the server.
      const storeUnlessStopped = (write: () => Promise<unknown>) => Promise.race([storeInOrder(write), whenStopped])
      // Waits until the conversation is loaded.
      await conversationState.whenLoaded.current
      let id = latest.current.activeId
      if (!id) {
        const isAdded = await storeUnlessStopped(async () => {
          id = await conversationState.createConversation()
        })
        if (!isAdded) {
          restoreQuestion()
          return
        }
      }
      const createdAt = new Date().toISOString()
      const questionMessage: AiChatMessage = { id: questionId, role: 'user', content: question, createdAt }
      const answer = newAnswer(createdAt)
      // Leaves out a copy from an earlier attempt with the same id, so the question isn't shown
      // twice.
      const before = latest.current.messages.filter(({ id }) => id !== questionId)
      conversationState.clearError()
      showConversation(id, [...before, questionMessage, answer])
      const storeQuestion = async () => {
        // Older answers go first, so that the server gets them before the next question. An error
        // here rejects the question too.
        await sendUnsentAnswers(id)
        await api.appendAiChatHistory(toStoredMessage(questionMessage, id))
      }
      // Rejected or stopped: the question and the empty answer disappear again, and the text
      // returns to the field without the model having been asked.
      if (!(await storeUnlessStopped(storeQuestion))) {
        updateMessages(id, () => before)
        restoreQuestion()
        return
      }
      drafts.onAccepted()
      setTitleFromQuestion(question, id)
      await receive(id, question, before, answer, controller)
    },

    /** Asks the last question again, unless it has an answer by now. */
    answer: async (questionId: string) => {
      if (activeRequest.current || isPreparing.current) return
      isPreparing.current = true
      // The answer may be stored on this device.
      await sendUnsentAnswers(latest.current.activeId).catch(() => {})
      const isUpToDate = await loadRemoteMessages()
      isPreparing.current = false
      const { activeId: id, messages } = latest.current
      const questionMessage = messages.at(-1)
      // Asks only if the question is still the last message. If a stored answer has just been sent
      // or loaded, the list ends with that answer and nothing is asked.
      const controller = isUpToDate && questionMessage?.id === questionId ? startAnswering() : null
      if (!questionMessage || !controller) return
      const answer = newAnswer(new Date().toISOString())
      showConversation(id, [...messages, answer])
      await receive(id, questionMessage.content, messages.slice(0, -1), answer, controller)
    },

    /** Replaces an answer and all later messages, but only after the new answer has arrived. */
    regenerate: async (answerId: string) => {
      if (activeRequest.current || isPreparing.current) return
      isPreparing.current = true
      const isReady = await mayReplace(answerId)
      isPreparing.current = false
      // Read again, because `mayReplace` may have merged messages and thereby moved the indexes.
      const { activeId: id, messages: oldMessages } = latest.current
      const questionIndex = findQuestionIndex(oldMessages, answerId)
      const questionMessage = oldMessages[questionIndex]
      const controller = isReady && questionMessage ? startAnswering() : null
      if (!questionMessage || !controller) return
      const answerIndex = oldMessages.findIndex(({ id }) => id === answerId)
      const answer = newAnswer(new Date().toISOString())
      showConversation(id, [...oldMessages.slice(0, answerIndex), answer])
      const updateAnswer = createMessageUpdater(id)
      const previousMessages = oldMessages.slice(0, questionIndex)
      const { signal } = controller
      // No `save` is passed: until the new answer is complete, the old one remains valid and a
      // part of the new one must not be sent.
      const { message, failure } = await receiveAnswer({
        ask,
        question: questionMessage.content,
        previousMessages,
        answer,
        scope,
        signal,
        updateAnswer,
      })
      finishAnswering()
      const isEmpty = !removeReasoningBlocks(message.content)
      // Restores the old answer and everything after it. The server still has them, since nothing
      // was written so far. Only an empty answer that was stopped is dropped without a message.
      if (failure || isEmpty || isChatClosed.current) {
        updateMessages(id, () => oldMessages)
        if (failure) toast.error(aiFailureText(failure))
        else if (!message.stopped) toast.error(getEmptyAnswerText())
        return
      }
      updateAnswer(message)
      const replacedIds = oldMessages.slice(answerIndex).map(({ id }) => id)
      // `base` names the messages this page knew when replacing. For u-1, a-1, u-2, a-2 and the
      // answer a-1, these are a-1, u-2 and a-2.
      const change = { ...toStoredMessage(message, id), replaceFrom: answerId, base: { messages: replacedIds } }
      const storeReplacement = async () => {
        await api.appendAiChatHistory(change)
        deleteUnsentAnswers(replacedIds)
      }
      if (!(await storeInOrder(storeReplacement))) updateAnswer({ ...message, isUnstored: true })
      await conversationState.reloadList()
    },
  }
}

const hasSucceeded = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  )
