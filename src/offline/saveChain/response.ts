import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { makeCodedError } from './codedError'
import type { UpdateNote } from './install'

const isText = (value: unknown) => typeof value === 'string'
const isFilled = (value: unknown) => typeof value === 'string' && value !== ''

/** A note as only the server gives it. Optimistic answers and notes kept on the device lack their owner. */
export function isCompleteNoteResponse(value: unknown, noteId?: string): value is Note {
  const note = (value ?? {}) as Record<string, unknown>
  return (
    isFilled(note.id) &&
    (noteId === undefined || note.id === noteId) &&
    [note.userId, note.notebookId, note.createdAt, note.updatedAt].every(isFilled) &&
    [note.title, note.content, note.contentText].every(isText) &&
    Number.isFinite(note.version)
  )
}

export function announcePendingSave(detail: { noteId: string } & Record<string, unknown>): void {
  announce('sorna:note-sync-pending', { ...detail, queued: true })
}

/** Only a complete note of the requested id counts as saved. */
export const responseGuard =
  (next: UpdateNote): UpdateNote =>
  async (noteId, payload) => {
    const answer = await next(noteId, payload)
    if (isCompleteNoteResponse(answer, noteId)) return answer
    announcePendingSave({ noteId, responseIncomplete: true })
    throw makeCodedError('OFFLINE_WRITE_QUEUED', t('fixed.offline.save.queued'), { queued: true, noteId })
  }
