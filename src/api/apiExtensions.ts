/*
 * Adds behavior around API calls: events after successful changes, restored completion times and
 * default dates. The wrappers take a member and return a function that is called the same way, so
 * callers needn't know about them. Announcements wait until the member has resolved; a rejection
 * goes to the caller and nothing is announced. Uploads, confirmed note writes and task history
 * build their own requests instead of wrapping a member.
 */
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { registerSignedAttachmentUrls } from './attachmentAccess'
import { confirmedRequest, requestJson } from './plainRequest'
import type { Attachment, Note } from './records'
import { cacheNoteAnswer, route, withQuery, workspaceQuery } from './routeHelpers'
import type { NewNote, NoteChange } from './routes/notes'
import type { Task } from './routes/tasks'
import { getBaseUrl, getServerUrl } from './serverAddress'
import {
  isDesktopLocalServer,
  shouldRefuseOfflineUpload,
  UploadRequestError,
  uploadTimeout,
  uploadWithTimeout,
} from './upload'

/* Wrappers around plain members of `api`, and writes that are never queued. */

type Member<Args extends unknown[], Answer> = (...args: Args) => Promise<Answer>

export interface TaskActivityEvent {
  id: string
  taskId: string
  taskTitle: string
  eventType: 'created' | 'completed'
  userId: string
  workspaceId: string | null
  projectId: string | null
  occurredAt: string
  createdAt: string
}

/** Announces that the notebook tree has changed, once the call has succeeded. */
export function invalidatingNotebooks<Args extends unknown[], Answer>(
  reason: string,
  member: Member<Args, Answer>,
  isAffected: (...args: Args) => boolean = () => true,
): Member<Args, Answer> {
  return async (...args) => {
    const answer = await member(...args)
    // The check gets the arguments of the call, not its answer. With a check for the key parentId,
    // { parentId: null } is announced and { icon: 'x' } isn't.
    if (isAffected(...args)) notifyNotebooksInvalidated(reason)
    return answer
  }
}

function notifyNotebooksInvalidated(reason = 'unknown'): void {
  announce('sorna:notebooks-invalidated', { reason })
}

/** Announces that files were added or removed, once the call has succeeded. */
export function notifyingStorageChange<Args extends unknown[], Answer>(
  reason: string,
  member: Member<Args, Answer>,
): Member<Args, Answer> {
  return async (...args) => {
    const answer = await member(...args)
    announce('sorna:storage-changed', { reason })
    return answer
  }
}

/**
 * Stores a file as an attachment of a note. The offline check comes first, so a refused upload
 * sends nothing and fails with a code and a retryable flag that callers can tell from other
 * errors. The check is also told whether a desktop app is using its local server.
 */
export async function uploadAttachment(noteId: string, file: File): Promise<Attachment> {
  const isLocal = isDesktopLocalServer(getServerUrl(), !!getDesktopBridge()?.isDesktop)
  if (shouldRefuseOfflineUpload(navigator.onLine, isLocal)) {
    const message = t('editor.uploadOffline')
    throw new UploadRequestError(message, { code: 'OFFLINE', retryable: true })
  }
  // No Content-Type is set for this body: the browser has to add it, together with the multipart
  // boundary it has chosen.
  const body = new FormData()
  body.append('file', file)
  body.append('noteId', noteId)
  const url = `${getBaseUrl()}/attachments`
  const attachment = await uploadWithTimeout<Attachment>(
    url,
    { method: 'POST', body },
    {
      timeout: uploadTimeout(file),
      timeoutMessage: t('api.uploadTimeout'),
      httpErrorMessage: t('api.attachmentFailed'),
    },
  )
  // This happens before the return, so the signed URLs are registered by the time the caller can
  // show the attachment.
  registerSignedAttachmentUrls(attachment?.accessUrls, url)
  return attachment
}

/** Note writes that are never queued: they resolve only after the server has stored the note. */
export const confirmedNoteWrites = {
  createNoteConfirmed: async (note: NewNote): Promise<Note> => {
    // The ID comes after the spread, so that a new UUID replaces an empty or missing one. The note
    // thus has an ID before it is sent.
    const body = JSON.stringify({ ...note, id: note.id || randomUuid() })
    return cacheNoteAnswer(await confirmedRequest<Note>('/notes', { method: 'POST', body }))
  },
  updateNoteConfirmed: async (id: string, patch: NoteChange): Promise<Note> => {
    const body = JSON.stringify(patch)
    return cacheNoteAnswer(await confirmedRequest<Note>(route`/notes/${id}`, { method: 'PUT', body }))
  },
}

export const taskHistory = {
  getTaskActivityEvents: ({ from, to, limit }: { from?: string; to?: string; limit?: number } = {}) =>
    requestJson<TaskActivityEvent[]>(
      withQuery('/tasks/stats/activity-events', { ...workspaceQuery(), from, to, limit }),
    ),
  restoreTaskCompletedAt: (id: string, completedAt: string) =>
    requestJson<Task>(route`/tasks/${id}/completed-at`, { method: 'PATCH', body: JSON.stringify({ completedAt }) }),
}

/** Restores the completion time of an imported task, which the server would set to now. */
export function restoringCompletedAt<T extends { completedAt?: string | null }>(
  createTask: (task: T) => Promise<Task>,
): (task: T) => Promise<Task> {
  return async (input) => {
    const task = await createTask(input)
    // Date.parse('') is NaN, so a missing time takes the same early return as an unreadable one.
    const time = Date.parse(input.completedAt ?? '')
    if (!task.isCompleted || Number.isNaN(time)) return task
    try {
      // The await is needed here: without it, a rejection would bypass the catch block and reach
      // the caller. A completedAt of '2024-01-02' is sent as '2024-01-02T00:00:00.000Z'.
      return await taskHistory.restoreTaskCompletedAt(task.id, new Date(time).toISOString())
    } catch (error) {
      // The task has been created. An error would make the caller create it again.
      console.warn('[task-import] old backend cannot restore completedAt; keeping imported task', error)
      return task
    }
  }
}

/**
 * Limits the log to the current year where the caller gives no dates. Start and end are filled in
 * separately: { from: '2020-05-01' } keeps its start and gets 31 December of this year as its end,
 * so the range can span several years.
 */
export function defaultingToThisYear<Options extends { from?: string; to?: string }, Answer>(
  getHabitCheckinLog: (options?: Options) => Promise<Answer>,
): (options?: Options) => Promise<Answer> {
  return (options) => {
    // The year is read at each call, so an app left open over New Year moves on to the new one.
    const year = new Date().getFullYear()
    const range = { from: options?.from || `${year}-01-01`, to: options?.to || `${year}-12-31` }
    // The range is spread last, so its dates also win over empty strings or undefined values in
    // the options.
    return getHabitCheckinLog({ ...options, ...range } as Options)
  }
}
