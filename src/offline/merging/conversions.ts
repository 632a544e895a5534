import type { Note } from '@/api/records'

/* When a note is converted, its pane moves unsent text into the new editor, and the queue must not send that text. */

/** Returns false if this page has no unsent text in the old format. */
type ConversionHandler = (server: Note) => boolean

const handlers = new Map<string, ConversionHandler>()

export function onConversion(noteId: string, handler: ConversionHandler): () => void {
  handlers.set(noteId, handler)
  return () => {
    if (handlers.get(noteId) === handler) handlers.delete(noteId)
  }
}

export const hasConversionHandler = (noteId: string) => handlers.has(noteId)

export const runConversionHandler = (server: Note) => handlers.get(server.id)?.(server) ?? false
