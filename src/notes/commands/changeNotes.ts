import type { Note } from '@/api/records'
import { openNotes } from '@/shell/openNotes'
import type { NoteContext } from './context'
import { type NoteFlag, noteChanged } from './noteChanged'
import { type WriteOutcome, writeNotes } from './writeNotes'

/** A note's place and flags, but nothing of its text. */
type NoteFields = Partial<Pick<Note, NoteFlag | 'notebookId' | 'isTrashed'>>

interface ChangeOutcome extends WriteOutcome {
  /** Those that have the new fields, or will once the server is back. */
  changedIds: string[]
}

/**
 * The one way to change fields of notes, from lists as from the open note. What is typed there is handed over first, as a
 * step of its own; every place on the page that shows the notes follows, with or without a live line to the server.
 */
export async function changeNotes(
  context: Pick<NoteContext, 'app' | 'getState'>,
  noteIds: readonly string[],
  fields: NoteFields,
): Promise<ChangeOutcome> {
  const settled = noteIds.map((id) => openNotes.settle(id))
  // A locked note, and one in the trash, takes no more text. Other changes only stand in line behind it.
  if (fields.isLocked || fields.isTrashed) await Promise.all(settled)
  const outcome = await writeNotes(noteIds, fields)
  const failed = new Set(outcome.errors.map((error) => (error as { noteId?: string }).noteId))
  const changedIds = noteIds.filter((id) => !failed.has(id))
  for (const id of changedIds) noteChanged(context, { id, ...fields })
  return { ...outcome, changedIds }
}
