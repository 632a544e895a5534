import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { createObservableValue } from '@/lib/observableValue'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { AiChatMessage } from './messages'

interface QuestionDraft {
  text: string
  /** The last sent text and its message id, to recognize it if the server's response was lost. */
  sent?: { content: string; id: string }
}

export type QuestionDrafts = ReturnType<typeof createQuestionDrafts>

const store = openUnsentStore<QuestionDraft>('ai-questions')
/** Key for text typed without a conversation. It is moved to the next opened one. */
const newConversationKey = 'new'

/** Drafts of questions per conversation. They are kept until the server has stored the question. */
export function createQuestionDrafts() {
  let conversationId = newConversationKey
  let draft: QuestionDraft = { text: '' }
  let questionInFlight = ''
  const text = createObservableValue('')

  function setDraft(next: QuestionDraft): void {
    draft = next
    if (draft.text.trim()) store.save(conversationId, draft)
    else store.delete(conversationId)
    updateText()
  }

  const updateText = () => text.set(removeQuestion(draft.text, questionInFlight))

  return {
    /** The text in the field, without the question being sent. */
    text,
    setText: (typed: string) => setDraft({ ...(typed.trim() && draft), text: typed }),

    open(id: string | undefined) {
      // Text that isn't stored, because the device is full or its conversation was deleted, stays in the field.
      const unstoredDraft = store.read(conversationId) ? { text: '' } : draft
      conversationId = id ?? newConversationKey
      const records = [...new Set([newConversationKey, conversationId])]
        .flatMap((one) => [...store.listOrphaned(one), ...store.list(one).filter(({ page }) => page === pageId)])
        .sort((a, b) => a.savedAt - b.savedAt)
      const isCurrent = (record: UnsentRecord<QuestionDraft>) => record.id === conversationId && record.page === pageId
      draft = records.map(({ content: draft }) => draft).reduce(mergeDrafts, unstoredDraft)
      if ((unstoredDraft.text.trim() || !records.every(isCurrent)) && store.save(conversationId, draft)) {
        for (const record of records) if (!isCurrent(record)) store.delete(record.id, record)
      }
      updateText()
    },

    deleteDraft: (id: string) => store.delete(id),

    /** Removes the question from the field and returns its message id, the same as before if it is sent again. */
    startSending(question: string, newId: string): string {
      questionInFlight = question
      if (draft.text.trim() !== question) {
        updateText()
        return newId
      }
      const id = draft.sent?.id ?? newId
      setDraft({ ...draft, sent: { content: question, id } })
      return id
    },
    onAccepted() {
      const rest = removeQuestion(draft.text, questionInFlight)
      questionInFlight = ''
      // The user may have closed and reopened the chat and continued typing.
      const storedDraft = store.read(conversationId)
      if (storedDraft && storedDraft.text !== draft.text) updateText()
      else if (rest !== draft.text) setDraft({ text: rest })
    },
    onRejected() {
      questionInFlight = ''
      updateText()
    },

    /** Clears the draft if the server has stored it, for example when its page was closed before the response. */
    clearIfStored(stored: readonly AiChatMessage[]) {
      const { sent } = draft
      if (!sent || questionInFlight || draft.text.trim() !== sent.content) return
      if (stored.some(({ id, content }) => id === sent.id && content === sent.content)) setDraft({ text: '' })
    },
  }
}

function removeQuestion(text: string, question: string): string {
  const typed = text.trim()
  if (!question || typed === question) return question ? '' : text
  return typed.endsWith(`\n${question}`) ? typed.slice(0, -question.length - 1) : text
}

function mergeDrafts(one: QuestionDraft, other: QuestionDraft): QuestionDraft {
  const text = mergeOrphanedTexts(one.text, other.text, '\n')
  return [other, one].find((whole) => whole.text === text) ?? { text }
}
