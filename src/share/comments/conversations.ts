import { api } from '@/api'
import type { NoteComment } from '@/api/routes/sharing'
import { createListeners } from '@/lib/listeners'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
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
  state: 'unknown' | 'known' | 'failed' // 'known': `comments` were loaded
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
export const isCountKnown = ({ comments, state }: Conversation) => state === 'known' || comments.length > 0

export const commentDrafts = openUnsentStore<CommentDraft>('comments')

/** Called after an unsent comment was moved to the personal space. */
export const draftMoveListeners = createListeners<[noteId: string]>()

/** The comments of all opened notes by note id, so that late responses and drafts never appear at another note. */
export function createConversations() {
  const byNoteId: ObservableValue<ReadonlyMap<string, Conversation>> = createObservableValue(readPageDrafts())
  const requests = new Map<string, ReturnType<typeof trackLatestRequest>>()
  const sentDraftIds = new Set<string>()

  draftMoveListeners.add((noteId) => change(noteId, { draft: commentDrafts.read(noteId) ?? emptyDraft }))

  const get = (noteId: string) => byNoteId.get().get(noteId) ?? emptyConversation

  function change(noteId: string, fields: Partial<Conversation>): void {
    byNoteId.set(new Map(byNoteId.get()).set(noteId, { ...get(noteId), ...fields }))
  }

  /** Call when the panel opens. An empty list counts as unknown until it was loaded again. */
  function open(noteId: string): Promise<void> {
    if (get(noteId).comments.length === 0) change(noteId, { state: 'unknown' })
    return load(noteId)
  }

  /** `isPanelOpen`: the panel is open, so this window may take over an unsent comment of a closed window. */
  async function load(noteId: string, isPanelOpen = true): Promise<void> {
    const beginRequest = requests.get(noteId) ?? trackLatestRequest()
    requests.set(noteId, beginRequest)
    const isLatest = beginRequest()
    const orphaned = isPanelOpen && !get(noteId).draft.text ? takeOverOrphaned(noteId) : null
    change(noteId, { isLoading: true, ...(orphaned && { draft: orphaned }) })
    try {
      const loaded = await api.getNoteComments(noteId)
      if (!isLatest()) return
      const before = get(noteId).comments
      const isNew = JSON.stringify(loaded) !== JSON.stringify(before)
      change(noteId, { comments: isNew ? loaded : before, state: 'known', isLoading: false })
      // The server may have the draft already, if the response was lost or the page was closed before it arrived.
      const { draft, isSending } = get(noteId)
      const storedComment = isSending ? undefined : loaded.find(({ id }) => id === draft.id)
      const getRemainder = sentDraftIds.has(draft.id) ? remainderAfterSend : remainderAfterUnconfirmedSend
      if (storedComment) saveRemainder(noteId, getRemainder(draft, storedComment.content))
    } catch (error) {
      if (!isLatest()) return
      change(noteId, { isLoading: false, ...(get(noteId).state === 'unknown' && { state: 'failed' }) })
      throw error
    }
  }

  /** Call after each change: a list that is being loaded may not contain it yet. */
  const reload = (noteId: string) => load(noteId).catch(() => {})

  function updateDraft(noteId: string, fields: Partial<Omit<CommentDraft, 'id'>>): void {
    const draft = { ...get(noteId).draft, ...fields }
    saveDraft(noteId, withCommentText(draft, draft.text))
  }

  function saveDraft(noteId: string, draft: CommentDraft): void {
    change(noteId, { draft })
    if (draft.id) commentDrafts.save(noteId, draft)
    else commentDrafts.delete(noteId)
  }

  /** Keeps the unsent rest of a stored comment. Without a rest, the anchor and the thread are cleared, too. */
  function saveRemainder(noteId: string, remainder: CommentDraft): void {
    saveDraft(noteId, remainder.id ? remainder : emptyDraft)
  }

  /** null: the draft is empty, or being sent. */
  async function send(noteId: string): Promise<NoteComment | null> {
    const { draft, isSending } = get(noteId)
    const content = draft.text.trim()
    if (!content || isSending) return null
    change(noteId, { isSending: true })
    sentDraftIds.add(draft.id)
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
      saveRemainder(noteId, remainderAfterSend(get(noteId).draft, created.content, created.content === content))
      void reload(noteId)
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
    if (draft.replyTo === id) updateDraft(noteId, { replyTo: null })
    void reload(noteId)
  }

  /** `comment`: as the user sees it. Sends the opposite of that, even if others have changed it since. */
  async function toggleResolved(noteId: string, { id, isResolved }: NoteComment): Promise<void> {
    const changed = await api.toggleCommentResolved(noteId, id, !isResolved)
    change(noteId, { comments: get(noteId).comments.map((comment) => (comment.id === id ? changed : comment)) })
    void reload(noteId)
  }

  return { byNoteId, get, open, load, updateDraft, send, remove, toggleResolved }
}

function readPageDrafts(): ReadonlyMap<string, Conversation> {
  const pageDrafts = commentDrafts.list().filter(({ page }) => page === pageId)
  return new Map(pageDrafts.map(({ id, content: draft }) => [id, { ...emptyConversation, draft }]))
}

function takeOverOrphaned(noteId: string): CommentDraft | null {
  const orphaned = commentDrafts.listOrphaned(noteId).at(-1)
  return orphaned && commentDrafts.takeOver(orphaned) ? orphaned.content : null
}
