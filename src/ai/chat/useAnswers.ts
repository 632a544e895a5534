import { useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { aiFailureText, nothingSaid } from '../failure'
import { removeReasoningBlocks } from '../text/answers'
import { confirmMessageDeletion } from './confirmMessageDeletion'
import {
  type AiChatMessage,
  conversationTitleFromQuestion,
  findQuestion,
  nextMessageId,
  toStoredMessage,
} from './messages'
import type { QuestionDrafts } from './questionDrafts'
import { type AskKnowledge, type KnowledgeScope, receiveAnswer } from './receiveAnswer'
import { createUnsentAnswerSaver, dropUnsentAnswers, keepAnswer, sendUnsentAnswers } from './unsentAnswers'
import type { Conversations } from './useConversations'
import type { StoreInOrder } from './useStoreInOrder'
import '../texts'

interface AnswersOptions {
  ask: AskKnowledge
  scope: KnowledgeScope | null
  talks: Conversations
  store: StoreInOrder
  typed: QuestionDrafts
}

/** Sends questions and receives their answers, one at a time. */
export function useAnswers({ ask, scope, talks, store, typed }: AnswersOptions) {
  const [isAnswering, setAnswering] = useState(false)
  const running = useRef<AbortController>(null)
  const isPreparing = useRef(false)
  useEffect(() => () => running.current?.abort(), [])
  const { current, isClosed, show, update } = talks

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

  const newAnswer = (createdAt: string): AiChatMessage => ({
    id: nextMessageId('a'),
    role: 'assistant',
    content: '',
    createdAt,
    isStreaming: true,
  })

  const putInto = (id: string | undefined) => (answer: AiChatMessage) =>
    update(id, (list) => list.map((message) => (message.id === answer.id ? answer : message)))

  const nameAfter = (question: string, id: string | undefined) => {
    if (!id || talks.titleOf(id)) return
    const title = conversationTitleFromQuestion(question)
    talks.setTitle(id, title)
    // Errors are ignored, because the list is reloaded after the answer.
    api.aiConversations.update(id, { title }).catch(() => {})
  }

  /** Receives the answer to a stored question. Incomplete answers are stored as well. */
  const receive = async (
    id: string | undefined,
    question: string,
    before: AiChatMessage[],
    answer: AiChatMessage,
    controller: AbortController,
  ): Promise<void> => {
    const put = putInto(id)
    const { signal } = controller
    const keep = createUnsentAnswerSaver(id)
    const { message, failure } = await receiveAnswer({ ask, question, before, answer, scope, signal, put, save: keep })
    const hasWords = removeReasoningBlocks(message.content) !== ''
    const told = failure ? aiFailureText(failure) : hasWords || message.stopped ? '' : nothingSaid()
    const final = told ? { ...message, failure: told, ...(hasWords && { stopped: true }) } : message
    if (hasWords) keepAnswer(final, id)
    else dropUnsentAnswers([final.id])
    put(final)
    end()
    const storeAnswer = async () => {
      await api.appendAiChatHistory(toStoredMessage(final, id))
      dropUnsentAnswers([final.id])
    }
    // After a reported error, the server may be unavailable. The answer is then sent when the chat is used next.
    const isKept = hasWords && (await (told ? isDone(storeAnswer()) : store(storeAnswer)))
    if (!isKept) put({ ...final, isUnstored: true })
    if (!isClosed.current) await talks.reloadList()
  }

  /** Loads messages of other devices. Returns `false` after an error, which was shown. */
  const readAll = async (): Promise<boolean> => {
    try {
      await talks.readAgain()
      return true
    } catch (error) {
      toast.error(aiFailureText(error))
      return false
    }
  }

  /** Whether an answer may be replaced. Asks first if other devices have added messages after it. */
  const mayReplace = async (answerId: string): Promise<boolean> => {
    if (!(await readAll())) return false
    const { messages } = current.current
    const answerAt = messages.findIndex(({ id }) => id === answerId)
    if (answerAt < 0) toast.info(t('aiConversation.gone'))
    if (findQuestion(messages, answerId) < 0) return false
    const isLast = messages.length === answerAt + 1
    return (isLast || (await confirmMessageDeletion('regenerate', 'laterGo'))) && messages === current.current.messages
  }

  return {
    isAnswering,
    isRunning: () => running.current !== null,
    stop: () => running.current?.abort(),

    /** Stores the question before asking the model. A rejected question returns to the field. */
    send: async (text: string) => {
      const question = text.trim()
      const controller = question ? begin() : null
      if (!controller) return
      const questionId = typed.send(question, nextMessageId('u'))
      const refuse = () => {
        typed.refused()
        end()
      }
      const isStopped = new Promise<false>((resolve) => {
        // Closing the chat doesn't cancel sending the question.
        controller.signal.addEventListener('abort', () => isClosed.current || resolve(false))
      })
      const isStored = (write: () => Promise<unknown>) => Promise.race([store(write), isStopped])
      // Waits until the conversation is loaded.
      await talks.opening.current
      let id = current.current.activeId
      if (!id) {
        const isAdded = await isStored(async () => {
          id = await talks.add()
        })
        if (!isAdded) {
          refuse()
          return
        }
      }
      const createdAt = new Date().toISOString()
      const asked: AiChatMessage = { id: questionId, role: 'user', content: question, createdAt }
      const answer = newAnswer(createdAt)
      const before = current.current.messages.filter(({ id }) => id !== questionId)
      talks.forgetError()
      show(id, [...before, asked, answer])
      const storeQuestion = async () => {
        await sendUnsentAnswers(id)
        await api.appendAiChatHistory(toStoredMessage(asked, id))
      }
      if (!(await isStored(storeQuestion))) {
        update(id, () => before)
        refuse()
        return
      }
      typed.taken()
      nameAfter(question, id)
      await receive(id, question, before, answer, controller)
    },

    /** Asks the last question again, unless it has an answer by now. */
    answer: async (questionId: string) => {
      if (running.current || isPreparing.current) return
      isPreparing.current = true
      // The answer may be stored on this device.
      await sendUnsentAnswers(current.current.activeId).catch(() => {})
      const isKnown = await readAll()
      isPreparing.current = false
      const { activeId: id, messages } = current.current
      const asked = messages.at(-1)
      const controller = isKnown && asked?.id === questionId ? begin() : null
      if (!asked || !controller) return
      const answer = newAnswer(new Date().toISOString())
      show(id, [...messages, answer])
      await receive(id, asked.content, messages.slice(0, -1), answer, controller)
    },

    /** Replaces an answer and all later messages, but only after the new answer has arrived. */
    regenerate: async (answerId: string) => {
      if (running.current || isPreparing.current) return
      isPreparing.current = true
      const isReady = await mayReplace(answerId)
      isPreparing.current = false
      const { activeId: id, messages: old } = current.current
      const questionAt = findQuestion(old, answerId)
      const asked = old[questionAt]
      const controller = isReady && asked ? begin() : null
      if (!asked || !controller) return
      const answerAt = old.findIndex(({ id }) => id === answerId)
      const answer = newAnswer(new Date().toISOString())
      show(id, [...old.slice(0, answerAt), answer])
      const put = putInto(id)
      const before = old.slice(0, questionAt)
      const { signal } = controller
      const { message, failure } = await receiveAnswer({
        ask,
        question: asked.content,
        before,
        answer,
        scope,
        signal,
        put,
      })
      end()
      const isSilent = !removeReasoningBlocks(message.content)
      if (failure || isSilent || isClosed.current) {
        update(id, () => old)
        if (failure) toast.error(aiFailureText(failure))
        else if (!message.stopped) toast.error(nothingSaid())
        return
      }
      put(message)
      const seen = old.slice(answerAt).map(({ id }) => id)
      const change = { ...toStoredMessage(message, id), replaceFrom: answerId, base: { messages: seen } }
      const replace = async () => {
        await api.appendAiChatHistory(change)
        dropUnsentAnswers(seen)
      }
      if (!(await store(replace))) put({ ...message, isUnstored: true })
      await talks.reloadList()
    },
  }
}

const isDone = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  )
