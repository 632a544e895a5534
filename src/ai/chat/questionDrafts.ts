import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { createObservableValue } from '@/lib/observableValue'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { AiChatMessage } from './messages'

interface TypedQuestion {
  text: string
  /** The last sent text and its message id, to recognize it if the server's answer was lost. */
  sent?: { content: string; id: string }
}

export type QuestionDrafts = ReturnType<typeof createQuestionDrafts>

const shelf = openUnsentStore<TypedQuestion>('ai-questions')
/** Key for text typed without a conversation. It is moved to the next opened one. */
const noTalk = 'new'

/** Drafts of questions per conversation. They are kept until the server has stored the question. */
export function createQuestionDrafts() {
  let talk = noTalk
  let words: TypedQuestion = { text: '' }
  let onWay = ''
  const text = createObservableValue('')

  function set(next: TypedQuestion): void {
    words = next
    if (words.text.trim()) shelf.keep(talk, words)
    else shelf.drop(talk)
    show()
  }

  const show = () => text.set(without(words.text, onWay))

  return {
    /** The text in the field, without the question being sent. */
    text,
    write: (typed: string) => set({ ...(typed.trim() && words), text: typed }),

    open(id: string | undefined) {
      // Text that isn't stored, because the device is full or its conversation was deleted, stays in the field.
      const loose = shelf.read(talk) ? { text: '' } : words
      talk = id ?? noTalk
      const found = [...new Set([noTalk, talk])]
        .flatMap((one) => [...shelf.listOrphaned(one), ...shelf.list(one).filter(({ page }) => page === pageId)])
        .sort((a, b) => a.keptAt - b.keptAt)
      const isInPlace = (record: UnsentRecord<TypedQuestion>) => record.id === talk && record.page === pageId
      words = found.map(({ words }) => words).reduce(joined, loose)
      if ((loose.text.trim() || !found.every(isInPlace)) && shelf.keep(talk, words)) {
        for (const record of found) if (!isInPlace(record)) shelf.drop(record.id, record)
      }
      show()
    },

    leave: (id: string) => shelf.drop(id),

    /** Returns the message id. Sending the same text again uses the same id, so that it is stored once. */
    send(question: string, newId: string): string {
      onWay = question
      if (words.text.trim() !== question) {
        show()
        return newId
      }
      const id = words.sent?.id ?? newId
      set({ ...words, sent: { content: question, id } })
      return id
    },
    taken() {
      const rest = without(words.text, onWay)
      onWay = ''
      // The user may have closed and reopened the chat and continued typing.
      const kept = shelf.read(talk)
      if (kept && kept.text !== words.text) show()
      else if (rest !== words.text) set({ text: rest })
    },
    refused() {
      onWay = ''
      show()
    },

    /** Clears the draft if it is among the stored messages, for example when its page was closed before the answer. */
    compare(stored: readonly AiChatMessage[]) {
      const { sent } = words
      if (!sent || onWay || words.text.trim() !== sent.content) return
      if (stored.some(({ id, content }) => id === sent.id && content === sent.content)) set({ text: '' })
    },
  }
}

function without(text: string, question: string): string {
  const typed = text.trim()
  if (!question || typed === question) return question ? '' : text
  return typed.endsWith(`\n${question}`) ? typed.slice(0, -question.length - 1) : text
}

function joined(one: TypedQuestion, other: TypedQuestion): TypedQuestion {
  const text = mergeOrphanedTexts(one.text, other.text, '\n')
  return [other, one].find((whole) => whole.text === text) ?? { text }
}
