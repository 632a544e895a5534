import type { Note } from '@/api/records'
import { readNoteOnServer } from '@/api/serverReads'
import { codeOf, statusOf } from '@/lib/errors'
import { rememberServerText } from '../mergeBase/ancestry'

/** Reads a note from the server. Throws if that fails, and never returns a local copy. */
export async function readNoteFromServer(noteId: string): Promise<Note> {
  const note = await readNoteOnServer(noteId)
  rememberServerText(note)
  return note
}

/** Whether the note was deleted, or the user may no longer edit it. */
export function isNoteInaccessible(refusal: unknown): boolean {
  return statusOf(refusal) === 404 || (statusOf(refusal) === 403 && codeOf(refusal) === 'FORBIDDEN')
}
