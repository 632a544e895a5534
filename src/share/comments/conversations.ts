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

export interface CommentDraft extends UnsentComment {
  /** null: the comment refers to the whole note. */
  anchor: CommentAnchor | null
  /** Id of the thread. null: the comment starts a new one. */
  replyTo: string | null
  /** For the note that the comment becomes if its author loses access. */
  noteTitle?: string
}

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

/** Until then, don't show "0 discussions". */
export const isKnown = ({ comments, state }: Conversation) => state === 'known' || comments.length > 0

export const commentDrafts = openUnsentStore<CommentDraft>('comments')

/** Called after an unsent comment was moved to the personal space. */
export const draftMoveListeners = createListeners<[noteId: string]>()

/**
 * The comments of all notes that were opened, by note id, so that late responses and unsent comments never appear at
 * another note. Functions throw the error of their request.
 */
export function createConversations() {
  const all: ObservableValue<ReadonlyMap<string, Conversation>> = createObservableValue(readDrafts())
  const requests = new Map<string, ReturnType<typeof latest>>()
  /** Ids of the drafts that this page has sent. */
  const sent = new Set<string>()

  draftMoveListeners.add((noteId) => change(noteId, { draft: commentDrafts.read(noteId) ?? emptyDraft }))

  const get = (noteId: string) => all.get().get(noteId) ?? emptyConversation

  function change(noteId: string, fields: Partial<Conversation>): void {
    all.set(new Map(all.get()).set(noteId, { ...get(noteId), ...fields }))
  }

  /** Call when the panel opens. An empty list counts as unknown until it was loaded again. */
  function open(noteId: string): Promise<void> {
    if (get(noteId).comments.length === 0) change(noteId, { state: 'unknown' })
    return load(noteId)
  }

  /** `isSeen`: the panel is open, so this window may take over an unsent comment of a closed window. */
  async function load(noteId: string, isSeen = true): Promise<void> {
    const ask = requests.get(noteId) ?? latest()
    requests.set(noteId, ask)
    const isLatest = ask()
    const orphaned = isSeen && !get(noteId).draft.text ? takeOverOrphaned(noteId) : null
    change(noteId, { isLoading: true, ...(orphaned && { draft: orphaned }) })
    try {
      const answer = await api.getNoteComments(noteId)
      if (!isLatest()) return
      const before = get(noteId).comments
      const isNew = JSON.stringify(answer) !== JSON.stringify(before)
      change(noteId, { comments: isNew ? answer : before, state: 'known', isLoading: false })
      // The server may have the draft already, if the response was lost or the page was closed before it arrived.
      const { draft, isSending } = get(noteId)
      const arrived = isSending ? undefined : answer.find(({ id }) => id === draft.id)
      const remainderOf = sent.has(draft.id) ? remainderAfterSend : remainderAfterUnconfirmedSend
      if (arrived) keepRemainder(noteId, remainderOf(draft, arrived.content))
    } catch (error) {
      if (!isLatest()) return
      change(noteId, { isLoading: false, ...(get(noteId).state === 'unknown' && { state: 'failed' }) })
      throw error
    }
  }

  /** Call after each change: a list that is being loaded may not contain it yet. */
  const loadAgain = (noteId: string) => load(noteId).catch(() => {})

  function write(noteId: string, fields: Partial<Omit<CommentDraft, 'id'>>): void {
    const draft = { ...get(noteId).draft, ...fields }
    keep(noteId, withCommentText(draft, draft.text))
  }

  function keep(noteId: string, draft: CommentDraft): void {
    change(noteId, { draft })
    if (draft.id) commentDrafts.save(noteId, draft)
    else commentDrafts.delete(noteId)
  }

  /** Keeps the unsent rest of a stored comment. Without a rest, the anchor and the thread are cleared, too. */
  function keepRemainder(noteId: string, remainder: CommentDraft): void {
    keep(noteId, remainder.id ? remainder : emptyDraft)
  }

  /** null: the draft is empty, or being sent. */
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
      keepRemainder(noteId, remainderAfterSend(get(noteId).draft, created.content))
      void loadAgain(noteId)
    } finally {
      change(noteId, { isSending: false })
    }
    // If the server had already stored an earlier attempt with another text, the rest is sent as a new comment.
    return created.content === content ? created : ((await send(noteId)) ?? created)
  }

  async function remove(noteId: string, id: string): Promise<void> {
    await api.deleteNoteComment(noteId, id)
    const { comments, draft } = get(noteId)
    change(noteId, { comments: comments.filter((comment) => comment.id !== id && comment.parentId !== id) })
    if (draft.replyTo === id) write(noteId, { replyTo: null })
    void loadAgain(noteId)
  }

  /** `comment`: as the user sees it. Sends the opposite of that, even if others have changed it since. */
  async function toggleResolved(noteId: string, { id, isResolved }: NoteComment): Promise<void> {
    const changed = await api.toggleCommentResolved(noteId, id, !isResolved)
    change(noteId, { comments: get(noteId).comments.map((comment) => (comment.id === id ? changed : comment)) })
    void loadAgain(noteId)
  }

  return { all, get, open, load, write, send, remove, toggleResolved }
}

function readDrafts(): ReadonlyMap<string, Conversation> {
  const own = commentDrafts.list().filter(({ page }) => page === pageId)
  return new Map(own.map(({ id, content: words }) => [id, { ...emptyConversation, draft: words }]))
}

/** Moves the latest orphaned draft of the note to this window. */
function takeOverOrphaned(noteId: string): CommentDraft | null {
  const orphaned = commentDrafts.listOrphaned(noteId).at(-1)
  return orphaned && commentDrafts.takeOver(orphaned) ? orphaned.content : null
}
