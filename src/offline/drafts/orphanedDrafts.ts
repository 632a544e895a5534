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
import { hasGoneOnFrom } from '../rules'
import { hasUnsentSharedText } from '../shared/sharedNotes'
import { getNote } from '../store/notes'
import { traceStep } from '../trace'
import { draftTextFor, forceClearDraft, listOrphanedDrafts, type NoteDraft } from './drafts'

/*
 * A page that dies leaves its last words in a draft, and perhaps nobody opens that note again. They join the queue as if
 * the page had had the time to say goodbye. Where others have written in the same place since, their writer
 * decides: the note asks when it is opened, and joins a title that was still being typed. One that is gone, or closed to them,
 * can't ask: there, the words end in a copy.
 */

export const hasOrphanedDrafts = () => listUnqueued().length > 0

/** Those whose words the queue hasn't got. */
function listUnqueued(): NoteDraft[] {
  const drafts = listOrphanedDrafts()
  if (drafts.length === 0) return []
  const queue = loadOfflineQueue()
  return drafts.filter((draft) => !queue.some((item) => holdsWordsOf(item, draft)))
}

function holdsWordsOf(item: OfflineQueueItem, { noteId, content }: NoteDraft): boolean {
  return item.noteId === noteId && (item.body?.content === content || descendsFrom(item.ancestry, 'content', content))
}

/** Another window that is open has gone on with these words, and brings them to the server. */
export const isTakenElsewhere = (draft: NoteDraft) =>
  loadOfflineQueue().some((item) => isOtherPageOpen(item.page) && holdsWordsOf(item, draft))

export const hasOrphanedDraftOf = (id: string) => listUnqueued().some(({ noteId }) => noteId === id)

export const hasDeferredOrphanedDraft = () => listUnqueued().some(isHeldUp)

/** Older words of that page come first. Those that were refused don't hold up newer ones. */
function isHeldUp({ noteId, page }: NoteDraft): boolean {
  return loadOfflineQueue().some(
    (item) => item.noteId === noteId && item.page === page && (isVersionConflictItem(item) || !item.blocked),
  )
}

/** Gives whether the queue has got something of them. Rejects when the server is away. */
export async function queueOrphanedDrafts(): Promise<boolean> {
  // Another window may be at it, too.
  return withQueueLock(async () => {
    let isQueued = false
    for (const draft of listUnqueued()) {
      if (isHeldUp(draft)) continue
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

/**
 * Whoever opens a note without the server goes on in what windows that are gone had typed last, and not beside it. Where others
 * are known to have written in the same place, its writer is asked.
 */
export async function queueOrphanedDraftsOf(copy: Note): Promise<void> {
  // Words that wait in the note's document are in no draft.
  if (copy.contentFormat === 'html' || hasUnsentSharedText(copy.id)) return
  rememberText(copy.id, copy.content)
  for (const draft of listUnqueued()) {
    if (draft.noteId !== copy.id || !(await fitsOn(copy, draft))) continue
    // Another window may have been faster.
    const isLeft = listUnqueued().some((left) => isSameDraft(left, draft))
    if (isLeft && goesOnFromQueue(draft)) queueText(draft, draftTextFor(draft, copy), copy.contentFormat)
  }
}

async function fitsOn(copy: Note, draft: NoteDraft): Promise<boolean> {
  if (copy.version <= draft.baseVersion) return true
  const { kind } = await rebaseOrMerge(draftTextFor(draft, copy), draft.ancestry, copy, { isUnattended: true })
  return kind !== 'conflict'
}

/** From all that its page has left there. */
function goesOnFromQueue(draft: NoteDraft): boolean {
  const own = loadOfflineQueue().filter(({ noteId, page }) => noteId === draft.noteId && page === draft.page)
  return own.every((item) => {
    const text = queuedPayloadOf(item)
    return !isVersionConflictItem(item) && (text.content === undefined || hasGoneOnFrom(draft, text))
  })
}

function isSameDraft(a: NoteDraft, b: NoteDraft): boolean {
  return a.noteId === b.noteId && a.page === b.page && a.content === b.content
}

async function queueDraft(draft: NoteDraft): Promise<boolean> {
  const { noteId, page, ancestry } = draft
  // The page may have died before it had kept what its words grew from.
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
  // Its writer may have come back to it meanwhile.
  const isLeft = listOrphanedDrafts().some((left) => isSameDraft(left, draft))
  const isAsked = server && isWritableNote(server) && !server.isLocked && !server.isTrashed
  const mayGo = kind === 'send' || (kind === 'conflict' && !isAsked)
  return mayGo && isLeft && queueText(draft, text, server?.contentFormat)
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
