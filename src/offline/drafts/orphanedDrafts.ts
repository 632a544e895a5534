import { classifyFailure } from '@/api/failures'
import { isWritableNote, type Note } from '@/api/records'
import { isOtherPageOpen } from '../device/page'
import { descendsFrom } from '../mergeBase/ancestry'
import type { NotePayload } from '../mergeBase/ancestryRecords'
import { keepMergeBase, rememberDraftMergeBase, rememberLocalText, rememberText } from '../mergeBase/mergeBases'
import { rebaseOrMerge } from '../mergeBase/rebase'
import { addWrite } from '../queue/coalesce'
import {
  changeQueue,
  isVersionConflictItem,
  loadOfflineQueue,
  newQueueItemId,
  type OfflineQueueItem,
  queuedPayloadOf,
} from '../queue/items'
import { withQueueLock } from '../queue/replay'
import { isNoteInaccessible, readNoteFromServer } from '../reading/serverNote'
import { continuesText } from '../rules'
import { hasUnsentSharedText } from '../shared/sharedNotes'
import { getNote } from '../store/notes'
import { traceStep } from '../trace'
import { draftTextFor, forceClearDraft, listOrphanedDrafts, type NoteDraft } from './drafts'

/*
 * Queues drafts of pages that closed before they could save, even if the note is never opened again. If others have
 * changed the same text, the author is asked on opening the note. If they can no longer edit it, it becomes a copy.
 */

export const hasOrphanedDrafts = () => listUnqueued().length > 0

/** Orphaned drafts whose text isn't in the queue. */
function listUnqueued(): NoteDraft[] {
  const drafts = listOrphanedDrafts()
  if (drafts.length === 0) return []
  const queue = loadOfflineQueue()
  return drafts.filter((draft) => !queue.some((item) => hasTextOf(item, draft)))
}

function hasTextOf(item: OfflineQueueItem, { noteId, content }: NoteDraft): boolean {
  return item.noteId === noteId && (item.body?.content === content || descendsFrom(item.ancestry, 'content', content))
}

/** Whether another open window has taken over this text and will send it. */
export const isQueuedByOtherWindow = (draft: NoteDraft) =>
  loadOfflineQueue().some((item) => isOtherPageOpen(item.page) && hasTextOf(item, draft))

export const hasOrphanedDraftOf = (id: string) => listUnqueued().some(({ noteId }) => noteId === id)

export const hasDeferredOrphanedDraft = () => listUnqueued().some(isBlockedByOlderText)

/** Whether older text of that page, or the new note itself, must be sent first. What was refused blocks nothing. */
function isBlockedByOlderText({ noteId, page }: NoteDraft): boolean {
  return loadOfflineQueue().some(
    (item) =>
      item.noteId === noteId &&
      (item.page === page || item.type === 'createNote') &&
      (isVersionConflictItem(item) || !item.blocked),
  )
}

/** Returns whether any draft was queued. Rejects if the server can't be reached. */
export async function queueOrphanedDrafts(): Promise<boolean> {
  // Another window may be doing the same.
  return withQueueLock(async () => {
    let isQueued = false
    for (const draft of listUnqueued()) {
      if (isBlockedByOlderText(draft)) continue
      try {
        if (await queueDraft(draft)) isQueued = true
      } catch (error) {
        if (classifyFailure(error) !== 'rejected') throw error
        console.warn('[offline] words stay in their draft:', draft.noteId, error)
      }
    }
    return isQueued
  })
}

/** Queues the drafts of a note that is opened offline, so that the user sees them. Conflicting ones stay drafts. */
export async function queueOrphanedDraftsOf(copy: Note): Promise<void> {
  // Unsent text in the note's shared document isn't stored in drafts.
  if (copy.contentFormat === 'html' || hasUnsentSharedText(copy.id)) return
  rememberText(copy.id, copy.content)
  for (const draft of listUnqueued()) {
    if (draft.noteId !== copy.id || !(await canApplyTo(copy, draft))) continue
    // Another window may have queued it in the meantime.
    const isStillUnqueued = listUnqueued().some((other) => isSameDraft(other, draft))
    if (isStillUnqueued && continuesQueuedText(draft)) queueText(draft, draftTextFor(draft, copy), copy.contentFormat)
  }
}

async function canApplyTo(copy: Note, draft: NoteDraft): Promise<boolean> {
  if (copy.version <= draft.baseVersion) return true
  const { kind } = await rebaseOrMerge(draftTextFor(draft, copy), draft.ancestry, copy, { isUnattended: true })
  return kind !== 'conflict'
}

function continuesQueuedText(draft: NoteDraft): boolean {
  const own = loadOfflineQueue().filter(({ noteId, page }) => noteId === draft.noteId && page === draft.page)
  return own.every((item) => {
    const text = queuedPayloadOf(item)
    return !isVersionConflictItem(item) && (text.content === undefined || continuesText(draft, text))
  })
}

function isSameDraft(a: NoteDraft, b: NoteDraft): boolean {
  return a.noteId === b.noteId && a.page === b.page && a.content === b.content
}

async function queueDraft(draft: NoteDraft): Promise<boolean> {
  const { noteId, page, ancestry } = draft
  // The page may have been closed before it had stored the merge base.
  const copy = await getNote(noteId)
  if (copy) rememberLocalText(copy)
  const server = await readNoteFromServer(noteId).catch((error) => {
    if (!isNoteInaccessible(error)) throw error
    return null
  })
  const text = draftTextFor(draft, server ?? { contentFormat: 'tiptap-json' })
  if (server?.contentFormat === 'html' || text.content === server?.content) return false
  const { kind } = server ? await rebaseOrMerge(text, ancestry, server, { isUnattended: true }) : { kind: 'conflict' }
  if (kind === 'delivered') forceClearDraft(noteId, page)
  // The user may have opened the note in the meantime.
  const isStillUnqueued = listOrphanedDrafts().some((other) => isSameDraft(other, draft))
  const canAskUser = server && isWritableNote(server) && !server.isLocked && !server.isTrashed
  const canBeQueued = kind === 'send' || (kind === 'conflict' && !canAskUser)
  return canBeQueued && isStillUnqueued && queueText(draft, text, server?.contentFormat)
}

function queueText(draft: NoteDraft, text: NotePayload, contentFormat: Note['contentFormat']): boolean {
  const { noteId, page, baseVersion, savedAt, ancestry } = draft
  rememberDraftMergeBase(draft)
  traceStep(noteId, 'draft.queued', { draft: text, base: ancestry?.base })
  keepMergeBase(noteId, ancestry)
  const now = Date.now()
  const item: OfflineQueueItem = {
    id: newQueueItemId(),
    type: 'updateNote',
    noteId,
    url: `/notes/${noteId}`,
    method: 'PUT',
    body: { contentFormat, ...text, version: baseVersion },
    enqueuedAt: now,
    writtenAt: savedAt,
    retryCount: 0,
    page,
    ancestry,
  }
  return changeQueue((queue) => addWrite(queue, item))
}
