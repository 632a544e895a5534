/*
 * The signature that lets each save step wrap the next.
 */
import type { Note } from '@/api/records'
import type { NoteChange } from '@/api/routes/notes'

export type UpdateNote = (noteId: string, payload: NoteChange) => Promise<Note>
