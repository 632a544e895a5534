import { statusOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { isAbort } from './callServer'
import type { Note } from './records'
import { apiServices } from './services'
import { getTokenUserId, personalWorkspace } from './session'

/** Answers that the queue gave in the server's place. They have the form that callers know from the server. */
const waiting = new WeakSet<object>()

/** The write is safe on this device, and the server hasn't seen it yet. */
export const isQueuedResponse = (answer: unknown) =>
  typeof answer === 'object' && answer !== null && waiting.has(answer)

export function markQueuedResponse<T extends object>(answer: T): T {
  waiting.add(answer)
  return answer
}

/**
 * Hands a note write to the offline queue and answers as the server would. Gives nothing when the queue could not store
 * the write: then its caller must hear of the failure. `workspaceId`: the space that was open when it was begun.
 */
export function optimisticOfflineWrite(
  path: string,
  method: string,
  bodyText: string | undefined,
  workspaceId: string,
  failure: unknown,
): Record<string, unknown> | null {
  const { classifyNoteWrite, createClientUuid, enqueueOfflineWrite } = apiServices()
  const type = classifyNoteWrite?.(path, method)
  if (!type || !enqueueOfflineWrite) return null
  const given: Record<string, unknown> | undefined = bodyText ? JSON.parse(bodyText) : undefined
  // The folder may be gone when the note arrives, and its space isn't.
  const body = type === 'createNote' ? { ...(workspaceId !== personalWorkspace && { workspaceId }), ...given } : given
  const noteId = type === 'createNote' ? String(given?.id || (createClientUuid ?? randomUuid)()) : lastSegment(path)
  if (enqueueOfflineWrite({ type, noteId, url: path, method, body, why: getSendFailureReason(failure) }) === false)
    return null
  announce('sorna:offline-queued')
  const now = new Date().toISOString()
  // The queue holds the text; a failing local copy only costs the view of it.
  updateLocalCopy(type, noteId, body ?? {}, now).catch(() => {})
  if (type === 'deleteNote') return markQueuedResponse({})
  if (type === 'updateNote') return markQueuedResponse({ id: noteId, version: 1, updatedAt: now, title: '', ...body })
  return markQueuedResponse({ id: noteId, ...emptyNote(now), ...body })
}

/** In a word, for the trace. */
export function getSendFailureReason(failure: unknown): string | number {
  const status = statusOf(failure)
  if (status) return status
  if (navigator.onLine === false) return 'offline'
  return isAbort(failure) ? 'timeout' : 'noAnswer'
}

const lastSegment = (path: string) => decodeURIComponent(path.slice(path.lastIndexOf('/') + 1))

function emptyNote(now: string) {
  return {
    title: '',
    content: '',
    contentText: '',
    version: 1,
    createdAt: now,
    updatedAt: now,
  }
}

async function updateLocalCopy(type: string, noteId: string, body: Partial<Note>, now: string): Promise<void> {
  const { cacheNoteContent, deleteNote, getNote } = apiServices()
  if (type === 'deleteNote') await deleteNote?.(noteId)
  else if (type === 'createNote') {
    const flags = { isPinned: 0, isFavorite: 0, isLocked: 0, isArchived: 0, isTrashed: 0 } as const
    await cacheNoteContent?.({
      id: noteId,
      userId: getTokenUserId() ?? '',
      notebookId: '',
      ...emptyNote(now),
      ...flags,
      ...body,
    })
  } else {
    const cached = await getNote?.(noteId)
    if (!cached) return
    const { __detailCached, __earlier, ...note } = cached
    const content = body.content ?? (__detailCached === false ? undefined : note.content)
    // Without its full text the note stays as it is: an empty one would pass for the truth.
    if (content !== undefined) await cacheNoteContent?.({ ...note, updatedAt: now, ...body, content })
  }
}

/** Drops the queued writes of notes that were just deleted for good. Trashed notes keep theirs: they may come back. */
export function pruneQueueAfterWrite(path: string, method: string, answer: unknown): void {
  if (method !== 'DELETE') return
  const gone = /^\/notes\/trash\/empty(\?|$)/.test(path)
    ? ((answer as { noteIds?: unknown } | null)?.noteIds ?? [])
    : /^\/notes\/[^/?]+$/.test(path)
      ? [lastSegment(path)]
      : []
  const noteIds = Array.isArray(gone) ? gone.filter((id): id is string => typeof id === 'string') : []
  if (noteIds.length > 0) apiServices().removeQueuedWritesForNotes?.(noteIds)
}
