import type { Note } from '@/api/records'
import { readNoteOnServer } from '@/api/serverReads'
import { codeOf, statusOf } from '@/lib/errors'
import { rememberServerText } from '../mergeBase/ancestry'

/** The server's own copy, or an error: never a copy from this device. */
export async function readNoteFromServer(noteId: string): Promise<Note> {
  const note = await readNoteOnServer(noteId)
  rememberServerText(note)
  return note
}

/** The note takes no more text of this writer: their right to it is gone, or the note itself. */
export function isNoteInaccessible(refusal: unknown): boolean {
  return statusOf(refusal) === 404 || (statusOf(refusal) === 403 && codeOf(refusal) === 'FORBIDDEN')
}
