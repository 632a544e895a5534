import { api } from '@/api'
import type { NoteComment } from '@/api/routes/sharing'
import { latest } from '@/lib/latest'
import { createListeners } from '@/lib/listeners'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { openUnsentStore, pageId } from '@/offline'
import {
  emptyComment,
  remainderAfterSend,
  remainderAfterUnconfirmedSend,
  type UnsentComment,
  withCommentText,
} from '../unsentComment'
import { type CommentAnchor, serializeCommentAnchor } from './anchor'

/** What was written for a note and not sent yet. */
export interface CommentDraft extends UnsentComment {
  /** The passage that it is about; null: the whole note. */
  anchor: CommentAnchor | null
  /** The thread that it answers. */
  replyTo: string | null
  /** What the note was called then, should it be out of reach later. */
  noteTitle?: string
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

export const emptyDraft: CommentDraft = { ...emptyComment, anchor: null, replyTo: null }

export const emptyConversation: Conversation = {
  comments: [],
  state: 'unknown',
  isLoading: false,
  isSending: false,
  draft: emptyDraft,
}

/** Before that, nobody is told "0 discussions". */
export const isKnown = ({ comments, state }: Conversation) => state === 'known' || comments.length > 0

export const commentDrafts = openUnsentStore<CommentDraft>('comments')

/** Told with the id of a note whose draft lies elsewhere now. */
export const draftMoveListeners = createListeners<[noteId: string]>()

/**
 * The comments of every note that was opened, each note's by itself: an answer that comes late, and words not sent yet,
 * stay with the note that they are meant for. Requests fail with their error.
 */
export function createConversations() {
  const all: ObservableValue<ReadonlyMap<string, Conversation>> = createObservableValue(readDrafts())
  const asks = new Map<string, ReturnType<typeof latest>>()
  /** The drafts that this page has sent, by their ids. */
  const sent = new Set<string>()

  draftMoveListeners.add((noteId) => change(noteId, { draft: commentDrafts.read(noteId) ?? emptyDraft }))

  const get = (noteId: string) => all.get().get(noteId) ?? emptyConversation

  function change(noteId: string, fields: Partial<Conversation>): void {
    all.set(new Map(all.get()).set(noteId, { ...get(noteId), ...fields }))
  }

  /** Somebody begins to look. That there was nothing a while ago says nothing of now: others may have written since. */
  function open(noteId: string): Promise<void> {
    if (get(noteId).comments.length === 0) change(noteId, { state: 'unknown' })
    return load(noteId)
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
      // It had arrived, though its answer got lost, or the page that had sent it.
      const { draft, isSending } = get(noteId)
      const arrived = isSending ? undefined : answer.find(({ id }) => id === draft.id)
      const restOf = sent.has(draft.id) ? remainderAfterSend : remainderAfterUnconfirmedSend
      if (arrived) keepRest(noteId, restOf(draft, arrived.content))
    } catch (error) {
      if (!isLatest()) return
      change(noteId, { isLoading: false, ...(get(noteId).state === 'unknown' && { state: 'failed' }) })
      throw error
    }
  }

  /** An answer that is under way doesn't know of the change yet, so the list is asked for anew. */
  const loadAgain = (noteId: string) => load(noteId).catch(() => {})

  function write(noteId: string, fields: Partial<Omit<CommentDraft, 'id'>>): void {
    const draft = { ...get(noteId).draft, ...fields }
    keep(noteId, withCommentText(draft, draft.text))
  }

  function keep(noteId: string, draft: CommentDraft): void {
    change(noteId, { draft })
    if (draft.id) commentDrafts.keep(noteId, draft)
    else commentDrafts.drop(noteId)
  }

  /** What is left once some of it is on the server. With the last words, what they were about goes, too. */
  function keepRest(noteId: string, rest: CommentDraft): void {
    keep(noteId, rest.id ? rest : emptyDraft)
  }

  /** null: there is nothing to send, or it is on its way. */
  async function send(noteId: string): Promise<NoteComment | null> {
    const { draft, isSending } = get(noteId)
    const content = draft.text.trim()
    if (!content || isSending) return null
    change(noteId, { isSending: true })
    sent.add(draft.id)
    let created: NoteComment
    try {
      created = await api.addNoteComment(noteId, {
        id: draft.id,
        content,
        ...(draft.replyTo
          ? { parentId: draft.replyTo }
          : draft.anchor && { anchorData: serializeCommentAnchor(draft.anchor) }),
      })
      change(noteId, { comments: [...get(noteId).comments.filter(({ id }) => id !== created.id), created] })
      keepRest(noteId, remainderAfterSend(get(noteId).draft, created.content))
      void loadAgain(noteId)
    } finally {
      change(noteId, { isSending: false })
    }
    // An earlier attempt had arrived with another text, which stays: this one is a comment of its own.
    return created.content === content ? created : ((await send(noteId)) ?? created)
  }

  async function remove(noteId: string, id: string): Promise<void> {
    await api.deleteNoteComment(noteId, id)
    const { comments, draft } = get(noteId)
    change(noteId, { comments: comments.filter((comment) => comment.id !== id && comment.parentId !== id) })
    if (draft.replyTo === id) write(noteId, { replyTo: null })
    void loadAgain(noteId)
  }

  /** `comment`: as it was shown to whoever means the opposite. */
  async function toggleResolved(noteId: string, { id, isResolved }: NoteComment): Promise<void> {
    const changed = await api.toggleCommentResolved(noteId, id, !isResolved)
    change(noteId, { comments: get(noteId).comments.map((comment) => (comment.id === id ? changed : comment)) })
    void loadAgain(noteId)
  }

  return { all, get, open, load, write, send, remove, toggleResolved }
}

function readDrafts(): ReadonlyMap<string, Conversation> {
  const own = commentDrafts.list().filter(({ page }) => page === pageId)
  return new Map(own.map(({ id, words }) => [id, { ...emptyConversation, draft: words }]))
}

/** What a window has left that is gone is offered where somebody looks at the note again. */
function takeOverLeft(noteId: string): CommentDraft | null {
  const left = commentDrafts.listLeft(noteId).at(-1)
  return left && commentDrafts.takeOver(left) ? left.words : null
}
