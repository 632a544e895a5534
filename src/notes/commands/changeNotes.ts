import type { Note } from '@/api/records'
import { openNotes } from '@/shell/openNotes'
import type { NoteContext } from './context'
import { type NoteFlag, updateNoteOnPage } from './updateNoteOnPage'
import { type WriteOutcome, writeNotes } from './writeNotes'

type NoteFields = Partial<Pick<Note, NoteFlag | 'notebookId' | 'isTrashed'>>

interface ChangeOutcome extends WriteOutcome {
  /** Notes that were changed, or will be as soon as the server is reachable. */
  changedIds: string[]
}

/** Saves text of open notes first. Then all places that show the notes are updated, even without realtime events. */
export async function changeNotes(
  context: Pick<NoteContext, 'app' | 'getState'>,
  noteIds: readonly string[],
  fields: NoteFields,
): Promise<ChangeOutcome> {
  const textSaves = noteIds.map((id) => openNotes.flushEdits(id))
  // Locked and trashed notes reject text, so the open text has to be saved before. Other changes needn't wait.
  if (fields.isLocked || fields.isTrashed) await Promise.all(textSaves)
  const outcome = await writeNotes(noteIds, fields)
  const failed = new Set(outcome.errors.map((error) => (error as { noteId?: string }).noteId))
  const changedIds = noteIds.filter((id) => !failed.has(id))
  for (const id of changedIds) updateNoteOnPage(context, { id, ...fields })
  return { ...outcome, changedIds }
}
