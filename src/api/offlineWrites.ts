import { statusOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { isAbort } from './callServer'
import type { Note } from './records'
import { apiServices } from './services'
import { getTokenUserId, personalWorkspace } from './session'

/** Responses that the queue created in place of the server. */
const queuedResponses = new WeakSet<object>()

/** Whether the write was queued on this device and the server hasn't received it yet. */
export const isQueuedResponse = (answer: unknown) =>
  typeof answer === 'object' && answer !== null && queuedResponses.has(answer)

export function markQueuedResponse<T extends object>(answer: T): T {
  queuedResponses.add(answer)
  return answer
}

/** Returns a response like the server's. null: not stored, report it. `workspaceId`: open when the write began. */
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
  const fields: Record<string, unknown> | undefined = bodyText ? JSON.parse(bodyText) : undefined
  // If the folder has been deleted meanwhile, the server puts the note into this workspace.
  const body = type === 'createNote' ? { ...(workspaceId !== personalWorkspace && { workspaceId }), ...fields } : fields
  const noteId = type === 'createNote' ? String(fields?.id || (createClientUuid ?? randomUuid)()) : lastSegment(path)
  if (enqueueOfflineWrite({ type, noteId, url: path, method, body, why: getSendFailureReason(failure) }) === false)
    return null
  announce('sorna:offline-queued')
  const now = new Date().toISOString()
  // The text is safe in the queue, so a failure only leaves the offline copy out of date.
  updateLocalCopy(type, noteId, body ?? {}, now).catch(() => {})
  if (type === 'deleteNote') return markQueuedResponse({})
  if (type === 'updateNote') return markQueuedResponse({ id: noteId, version: 1, updatedAt: now, title: '', ...body })
  return markQueuedResponse({ id: noteId, ...emptyNote(now), ...body })
}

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
    // If the full text isn't known, keep the old copy: an empty text would look like the note's content.
    if (content !== undefined) await cacheNoteContent?.({ ...note, updatedAt: now, ...body, content })
  }
}

/** Drops the queued writes of permanently deleted notes. Notes in the trash keep theirs, since they can be restored. */
export function pruneQueueAfterWrite(path: string, method: string, answer: unknown): void {
  if (method !== 'DELETE') return
  const deleted = /^\/notes\/trash\/empty(\?|$)/.test(path)
    ? ((answer as { noteIds?: unknown } | null)?.noteIds ?? [])
    : /^\/notes\/[^/?]+$/.test(path)
      ? [lastSegment(path)]
      : []
  const noteIds = Array.isArray(deleted) ? deleted.filter((id): id is string => typeof id === 'string') : []
  if (noteIds.length > 0) apiServices().removeQueuedWritesForNotes?.(noteIds)
}
