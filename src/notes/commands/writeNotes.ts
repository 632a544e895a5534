import { api } from '@/api'
import type { Note } from '@/api/records'
import type { NoteChange } from '@/api/routes/notes'
import type { HiddenNotes } from '@/api/routes/tree'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { toast } from '@/shell/feedback'

export interface WriteOutcome {
  errors: unknown[]
  /** Something is kept on this device until the server can be reached. */
  waits: boolean
}

/** Each note by itself, a few at a time. What waits for the server is no failure: it is told, once. */
export async function writeNotes(noteIds: readonly string[], change: NoteChange): Promise<WriteOutcome> {
  const errors: unknown[] = []
  let notice: string | undefined
  let closed = 0
  await forEachConcurrent(noteIds, async (noteId) => {
    try {
      const answer: Note & Partial<HiddenNotes> = await api.updateNote(noteId, change)
      closed += answer.closedShares ?? 0
    } catch (error) {
      if (isQueuedWrite(error)) notice = messageOf(error, '')
      else errors.push(Object.assign(error instanceof Error ? error : new Error(String(error)), { noteId }))
    }
  })
  if (notice) toast.info(notice)
  if (closed > 0) {
    toast.info(t('tree.move.closedShares', { count: closed }))
    announce('sorna:note-shares-changed')
  }
  return { errors, waits: notice !== undefined }
}

/** The change is safe on this device and reaches the server later: nothing has failed. */
export const isQueuedWrite = (error: unknown) => codeOf(error) === 'OFFLINE_WRITE_QUEUED'
