import { api } from '@/api'
import type { NoteChange } from '@/api/routes/notes'
import { codeOf, messageOf } from '@/lib/errors'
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
  await forEachConcurrent(noteIds, async (noteId) => {
    try {
      await api.updateNote(noteId, change)
    } catch (error) {
      if (isQueuedWrite(error)) notice = messageOf(error, '')
      else errors.push(Object.assign(error instanceof Error ? error : new Error(String(error)), { noteId }))
    }
  })
  if (notice) toast.info(notice)
  return { errors, waits: notice !== undefined }
}

/** The change is safe on this device and reaches the server later: nothing has failed. */
export const isQueuedWrite = (error: unknown) => codeOf(error) === 'OFFLINE_WRITE_QUEUED'
