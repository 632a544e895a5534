import type { Note } from '@/api/records'

/*
 * Conversion handlers of open notes. When a note is converted to another format, its pane moves unsent text into the
 * new editor; the queue must not send that text then.
 */

/** Returns false if this page has no unsent text in the old format. */
type TakeAlong = (server: Note) => boolean

const followers = new Map<string, TakeAlong>()

export function onConversion(noteId: string, takeAlong: TakeAlong): () => void {
  followers.set(noteId, takeAlong)
  return () => {
    if (followers.get(noteId) === takeAlong) followers.delete(noteId)
  }
}

export const hasConversionHandler = (noteId: string) => followers.has(noteId)

export const runConversionHandler = (server: Note) => followers.get(server.id)?.(server) ?? false
