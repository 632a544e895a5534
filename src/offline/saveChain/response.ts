import { isQueuedResponse } from '@/api/offlineWrites'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { makeCodedError } from './codedError'
import type { UpdateNote } from './updateNote'

/** Whether the value is a complete note from the server. Local copies may lack the owner or the text. */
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

const isText = (value: unknown) => typeof value === 'string'

const isFilled = (value: unknown) => typeof value === 'string' && value !== ''

export function announcePendingSave(detail: { noteId: string } & Record<string, unknown>): void {
  announce('sorna:note-sync-pending', { ...detail, queued: true })
}

/** The result of a save. A refused save throws instead. */
type SaveAnswer = { state: 'saved'; note: Note } | { state: 'waiting'; updatedAt?: string }

/** Only a complete note with the requested id counts as saved; an incomplete response confirms nothing. */
export function readSaveAnswer(answer: unknown, noteId: string): SaveAnswer {
  if (!isQueuedResponse(answer) && isCompleteNoteResponse(answer, noteId)) return { state: 'saved', note: answer }
  const updatedAt = (answer as Partial<Note> | null)?.updatedAt
  return { state: 'waiting', ...(updatedAt && { updatedAt }) }
}

/** Returns the saved note, or throws an error if the text was queued. */
export function responseGuard(next: UpdateNote): UpdateNote {
  return async (noteId, payload) => {
    const answer = readSaveAnswer(await next(noteId, payload), noteId)
    if (answer.state === 'saved') return answer.note
    announcePendingSave({ noteId, responseIncomplete: true })
    throw makeCodedError('OFFLINE_WRITE_QUEUED', t('offline.save.queued'), { queued: true, noteId })
  }
}
