import { api } from '@/api'
import type { NoteChange } from '@/api/routes/notes'
import { codeOf, messageOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { toast } from '@/shell/feedback'

export interface WriteOutcome {
  errors: unknown[]
  /** Some changes are stored on this device until the server is reachable. */
  hasQueued: boolean
}

/** Writes each note separately, a few at a time. Changes that wait for the server are reported once, not as errors. */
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
  return { errors, hasQueued: notice !== undefined }
}

/** The change is stored on this device and will be sent later. */
export const isQueuedWrite = (error: unknown) => codeOf(error) === 'OFFLINE_WRITE_QUEUED'
