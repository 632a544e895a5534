import { api } from '@/api'
import type { NoteComment } from '@/api/routes/sharing'
import { getTokenUserId } from '@/api/session'
import { forgetChoice, readChoice } from '@/lib/choices'
import { latest } from '@/lib/latest'
import { randomUuid } from '@/lib/randomUuid'
import { textSince } from '@/lib/textSince'
import { createValue, type Value } from '@/lib/value'
import { openShelf, pageId } from '@/offline'
import { type CommentAnchor, serializeCommentAnchor } from './anchor'

/** What was written for a note and not sent yet. */
export interface CommentDraft {
  text: string
  /** The passage that it is about; null: the whole note. */
  anchor: CommentAnchor | null
  /** The thread that it answers. */
  replyTo: string | null
  /** What was sent last under which id: its answer may have got lost. */
  sent?: { content: string; id: string }
}

/** What is said beside one note. */
export interface Conversation {
  comments: NoteComment[]
  state: 'unknown' | 'known' | 'failed'
  isLoading: boolean
  isSending: boolean
  draft: CommentDraft
}

export type Conversations = ReturnType<typeof createConversations>

export const emptyDraft: CommentDraft = { text: '', anchor: null, replyTo: null }

export const emptyConversation: Conversation = {
  comments: [],
  state: 'unknown',
  isLoading: false,
  isSending: false,
  draft: emptyDraft,
}

const shelf = openShelf<CommentDraft>('comments')

/**
 * The comments of every note that was opened, each note's by itself: an answer that comes late, and words not sent yet,
 * stay with the note that they are meant for. Requests fail with their error.
 */
export function createConversations() {
  const all: Value<ReadonlyMap<string, Conversation>> = createValue(readDrafts())
  const asks = new Map<string, ReturnType<typeof latest>>()

  const get = (noteId: string) => all.get().get(noteId) ?? emptyConversation

  function change(noteId: string, fields: Partial<Conversation>): void {
    all.set(new Map(all.get()).set(noteId, { ...get(noteId), ...fields }))
  }

  /** `isSeen`: somebody looks at them, so that what was left here may go on in this window. */
  async function load(noteId: string, isSeen = true): Promise<void> {
    const ask = asks.get(noteId) ?? latest()
    asks.set(noteId, ask)
    const isLatest = ask()
    const left = isSeen && !get(noteId).draft.text ? takeOverLeft(noteId) : null
    change(noteId, { isLoading: true, ...(left && { draft: left }) })
    try {
      const answer = await api.getNoteComments(noteId)
      if (!isLatest()) return
      const known = get(noteId).comments
      const isNew = JSON.stringify(answer) !== JSON.stringify(known)
      change(noteId, { comments: isNew ? answer : known, state: 'known', isLoading: false })
      // It had arrived, though its answer got lost.
      const { draft, isSending } = get(noteId)
      const hasArrived = draft.sent !== undefined && answer.some(({ id }) => id === draft.sent?.id)
      if (hasArrived && !isSending) write(noteId, draftSince(draft))
    } catch (error) {
      if (!isLatest()) return
      change(noteId, { isLoading: false, ...(get(noteId).state === 'unknown' && { state: 'failed' }) })
      throw error
    }
  }

  /** An answer that is under way doesn't know of the change yet, so the list is asked for anew. */
  const loadAgain = (noteId: string) => load(noteId).catch(() => {})

  function write(noteId: string, fields: Partial<CommentDraft>): void {
    change(noteId, { draft: { ...get(noteId).draft, ...fields } })
    keepDraft(noteId, get(noteId).draft)
  }

  /** null: there is nothing to send, or it is on its way. */
  async function send(noteId: string): Promise<NoteComment | null> {
    const { draft, isSending } = get(noteId)
    const content = draft.text.trim()
    if (!content || isSending) return null
    const sent = draft.sent?.content === content ? draft.sent : { content, id: randomUuid() }
    write(noteId, { sent })
    change(noteId, { isSending: true })
    try {
      const created = await api.addNoteComment(noteId, {
        ...sent,
        ...(draft.replyTo
          ? { parentId: draft.replyTo }
          : draft.anchor && { anchorData: serializeCommentAnchor(draft.anchor) }),
      })
      change(noteId, { comments: [...get(noteId).comments, created] })
      write(noteId, draftSince(get(noteId).draft))
      void loadAgain(noteId)
      return created
    } finally {
      change(noteId, { isSending: false })
    }
  }

  async function remove(noteId: string, id: string): Promise<void> {
    await api.deleteNoteComment(noteId, id)
    const { comments, draft } = get(noteId)
    change(noteId, { comments: comments.filter((comment) => comment.id !== id && comment.parentId !== id) })
    if (draft.replyTo === id) write(noteId, { replyTo: null })
    void loadAgain(noteId)
  }

  async function toggleResolved(noteId: string, id: string): Promise<void> {
    const changed = await api.toggleCommentResolved(noteId, id)
    change(noteId, { comments: get(noteId).comments.map((comment) => (comment.id === id ? changed : comment)) })
    void loadAgain(noteId)
  }

  return { all, get, load, write, send, remove, toggleResolved }
}

/** Somebody may have written on while it was on its way. */
function draftSince(draft: CommentDraft): CommentDraft {
  const text = textSince(draft.sent?.content ?? '', draft.text)
  return { ...(text ? draft : emptyDraft), text, sent: undefined }
}

function keepDraft(noteId: string, draft: CommentDraft): void {
  if (draft.text.trim()) shelf.keep(noteId, draft)
  else shelf.drop(noteId)
}

function readDrafts(): ReadonlyMap<string, Conversation> {
  takeOverFormer()
  const own = shelf.list().filter(({ page }) => page === pageId)
  return new Map(own.map(({ id, words }) => [id, { ...emptyConversation, draft: words }]))
}

/** What a window has left that is gone is offered where somebody looks at the note again. */
function takeOverLeft(noteId: string): CommentDraft | null {
  const left = shelf.listLeft(noteId).at(-1)
  return left && shelf.takeOver(left) ? left.words : null
}

function takeOverFormer(): void {
  try {
    const drafts = JSON.parse(readChoice(formerKey()) ?? '[]') as [string, CommentDraft][]
    if (drafts.every(([noteId, draft]) => shelf.keep(noteId, draft))) forgetChoice(formerKey())
  } catch {
    // Written by something else.
  }
}

/** Earlier versions kept the drafts of all windows in one place. */
const formerKey = () => `sorna-comment-drafts:${getTokenUserId()}`
