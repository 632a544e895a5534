import { descendsFrom, rebaseOrJoin } from './ancestry'
import { draftTextFor, forceClearDraft, listLeftDrafts, type NoteDraft } from './drafts'
import { holdLocalText } from './grownFrom'
import { addWrite } from './queue/coalesce'
import {
  changeQueue,
  isVersionConflictItem,
  loadOfflineQueue,
  newQueueItemId,
  type OfflineQueueItem,
} from './queue/items'
import { withQueueLock } from './queue/replay'
import { isServerAway, readNoteFromServer } from './serverNote'
import { getNote } from './store/notes'

/*
 * A page that dies leaves its last words in a draft, and perhaps nobody opens that note again. They join the queue as if
 * the page had had the time to say goodbye. Where others have written in the same place since, their writer
 * decides: the note asks when it is opened, and joins a title that was still being typed.
 */

export const hasLeftDrafts = () => listUnqueued().length > 0

/** Those whose words the queue hasn't got. */
function listUnqueued(): NoteDraft[] {
  const drafts = listLeftDrafts()
  if (drafts.length === 0) return []
  const queue = loadOfflineQueue()
  function isQueued({ noteId, content }: NoteDraft): boolean {
    return queue.some(
      (item) =>
        item.noteId === noteId && (item.body?.content === content || descendsFrom(item.ancestry, 'content', content)),
    )
  }
  return drafts.filter((draft) => !isQueued(draft))
}

export const isLeftDraftHeldUp = () => listUnqueued().some(isHeldUp)

/** Older words of that page come first. Those that were refused don't hold up newer ones. */
function isHeldUp({ noteId, page }: NoteDraft): boolean {
  return loadOfflineQueue().some(
    (item) => item.noteId === noteId && item.page === page && (isVersionConflictItem(item) || !item.blocked),
  )
}

/** Gives whether the queue has got something of them. Rejects when the server is away. */
export async function queueLeftDrafts(): Promise<boolean> {
  // Another window may be at it, too.
  return withQueueLock(async () => {
    let isQueued = false
    for (const draft of listUnqueued()) {
      if (isHeldUp(draft)) continue
      try {
        if (await queueDraft(draft)) isQueued = true
      } catch (error) {
        if (isServerAway(error)) throw error
        console.warn('[offline] words stay in their draft:', draft.noteId, error)
      }
    }
    return isQueued
  })
}

async function queueDraft(draft: NoteDraft): Promise<boolean> {
  const { noteId, page, baseVersion, ancestry } = draft
  // The page may have died before it had kept what its words grew from.
  const copy = await getNote(noteId)
  if (copy) holdLocalText(copy)
  const server = await readNoteFromServer(noteId)
  const text = draftTextFor(draft, server)
  const { content } = text
  const isOpen = !server.isLocked && !server.isTrashed && server.contentFormat !== 'html'
  if (!isOpen || content === server.content) return false
  const { kind } = await rebaseOrJoin(text, ancestry, server, { unattended: true })
  if (kind === 'delivered') forceClearDraft(noteId, page)
  // Its writer may have come back to it meanwhile.
  const isLeft = listLeftDrafts().some(
    (left) => left.noteId === noteId && left.page === page && left.content === content,
  )
  if (kind !== 'send' || !isLeft) return false
  const now = Date.now()
  const item: OfflineQueueItem = {
    id: newQueueItemId(),
    type: 'updateNote',
    noteId,
    url: `/notes/${noteId}`,
    method: 'PUT',
    body: { contentFormat: server.contentFormat, ...text, version: baseVersion },
    enqueuedAt: now,
    writtenAt: draft.savedAt,
    retryCount: 0,
    page,
    ancestry,
  }
  return changeQueue((queue) => addWrite(queue, item))
}
