/*
 * Runs a note request at once and hands its outcome to one of two callbacks, without caching,
 * merging or cancelling.
 */
import type { Note } from '@/api/records'

// Until the note loader has landed.
interface Options {
  noteId: string
  summary: object
  request(): Promise<Note>
  onSuccess(note: Note): void
  onError(error: unknown): void
}

export const getOriginalContentFormat = (note: Note) => note.contentFormat

export const useNoteLoader = () => ({
  // Both handlers go to one `then`, so `onError` doesn't get what `onSuccess` throws.
  loadNote: ({ request, onSuccess, onError }: Options) => request().then(onSuccess, onError),
  cancelNoteLoad: () => {},
})
