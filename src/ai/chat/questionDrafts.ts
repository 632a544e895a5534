import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { createObservableValue } from '@/lib/observableValue'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { AiChatMessage } from './messages'

interface TypedQuestion {
  text: string
  /** The last sent text and its message id, to recognize it if the server's response was lost. */
  sent?: { content: string; id: string }
}

export type QuestionDrafts = ReturnType<typeof createQuestionDrafts>

const store = openUnsentStore<TypedQuestion>('ai-questions')
/** Key for text typed without a conversation. It is moved to the next opened one. */
const noTalk = 'new'

/** Drafts of questions per conversation. They are kept until the server has stored the question. */
export function createQuestionDrafts() {
  let conversationId = noTalk
  let draft: TypedQuestion = { text: '' }
  let inFlight = ''
  const text = createObservableValue('')

  function set(next: TypedQuestion): void {
    draft = next
    if (draft.text.trim()) store.save(conversationId, draft)
    else store.delete(conversationId)
    show()
  }

  const show = () => text.set(without(draft.text, inFlight))

  return {
    /** The text in the field, without the question being sent. */
    text,
    write: (typed: string) => set({ ...(typed.trim() && draft), text: typed }),

    open(id: string | undefined) {
      // Text that isn't stored, because the device is full or its conversation was deleted, stays in the field.
      const loose = store.read(conversationId) ? { text: '' } : draft
      conversationId = id ?? noTalk
      const found = [...new Set([noTalk, conversationId])]
        .flatMap((one) => [...store.listOrphaned(one), ...store.list(one).filter(({ page }) => page === pageId)])
        .sort((a, b) => a.savedAt - b.savedAt)
      const isInPlace = (record: UnsentRecord<TypedQuestion>) => record.id === conversationId && record.page === pageId
      draft = found.map(({ content: draft }) => draft).reduce(joined, loose)
      if ((loose.text.trim() || !found.every(isInPlace)) && store.save(conversationId, draft)) {
        for (const record of found) if (!isInPlace(record)) store.delete(record.id, record)
      }
      show()
    },

    leave: (id: string) => store.delete(id),

    /** Removes the question from the field and returns its message id, the same as before if it is sent again. */
    send(question: string, newId: string): string {
      inFlight = question
      if (draft.text.trim() !== question) {
        show()
        return newId
      }
      const id = draft.sent?.id ?? newId
      set({ ...draft, sent: { content: question, id } })
      return id
    },
    taken() {
      const rest = without(draft.text, inFlight)
      inFlight = ''
      // The user may have closed and reopened the chat and continued typing.
      const kept = store.read(conversationId)
      if (kept && kept.text !== draft.text) show()
      else if (rest !== draft.text) set({ text: rest })
    },
    refused() {
      inFlight = ''
      show()
    },

    /** Clears the draft if the server has stored it, for example when its page was closed before the response. */
    compare(stored: readonly AiChatMessage[]) {
      const { sent } = draft
      if (!sent || inFlight || draft.text.trim() !== sent.content) return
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
