import type { Note } from '@/api/records'

/*
 * Notes on screen. When one of them gets another format, whoever writes in it is taken along into the new editor, with all
 * that the server hasn't got: nobody else may bring these words there.
 */

/** false: nothing that was written in the older format waits on this page. */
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
