import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { createObservableValue } from '@/lib/observableValue'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { AiChatMessage } from './messages'

interface TypedQuestion {
  text: string
  /** What was sent last under which id: the server's answer may have got lost. */
  sent?: { content: string; id: string }
}

export type QuestionDrafts = ReturnType<typeof createQuestionDrafts>

const shelf = openUnsentStore<TypedQuestion>('ai-questions')
/** What is typed before there is a conversation goes on in the one that opens next. */
const noTalk = 'new'

/** The field of the chat. Each conversation has words of its own, kept until the server has taken them. */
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
    /** As the field shows it: without the question that is on its way. */
    text,
    write: (typed: string) => set({ ...(typed.trim() && words), text: typed }),

    open(id: string | undefined) {
      // On a full device, or when their conversation is deleted, words stay in the field.
      const loose = shelf.read(talk) ? { text: '' } : words
      talk = id ?? noTalk
      const found = [...new Set([noTalk, talk])]
        .flatMap((one) => [...shelf.listLeft(one), ...shelf.list(one).filter(({ page }) => page === pageId)])
        .sort((a, b) => a.keptAt - b.keptAt)
      const isInPlace = (record: UnsentRecord<TypedQuestion>) => record.id === talk && record.page === pageId
      words = found.map(({ words }) => words).reduce(joined, loose)
      if ((loose.text.trim() || !found.every(isInPlace)) && shelf.keep(talk, words)) {
        for (const record of found) if (!isInPlace(record)) shelf.drop(record.id, record)
      }
      show()
    },

    /** The conversation is deleted. */
    leave: (id: string) => shelf.drop(id),

    /** Answers with the message's id: the same one for the same words, so that the server has them once. */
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
      // Who has left the chat and come back may have typed on.
      const kept = shelf.read(talk)
      if (kept && kept.text !== words.text) show()
      else if (rest !== words.text) set({ text: rest })
    },
    refused() {
      onWay = ''
      show()
    },

    /** These are on the server. One of them may have been sent by a page that didn't live to hear of it. */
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
