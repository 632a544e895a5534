import { api } from '@/api/client'
import { classifyFailure } from '@/api/failures'
import type { Note } from '@/api/records'
import { statusOf } from '@/lib/errors'
import { rememberServerText } from '../mergeBase/ancestry'
import { keepSent, prepareMerge } from '../mergeBase/mergeBases'
import type { OfflineQueueItem } from '../queue/items'
import { readNoteFromServer } from '../reading/serverNote'
import { traceStep } from '../trace'
import type { LocalText } from './copies'

const maxAttempts = 5

/** Call once the whole text is saved in its copy. Returns the note as stored on the server afterwards. */
export async function sendNonConflictingText(
  note: Note,
  local: LocalText,
  { ancestry }: OfflineQueueItem,
): Promise<Note> {
  if (!ancestry?.base) return note
  const merge = await prepareMerge(note.id, ancestry)
  let server = note
  for (let attempt = 1; attempt <= maxAttempts; attempt += 1) {
    const merged = merge(local, server, true)
    if (!merged || merged.isDelivered) break
    // An editor that still shows this text must recognise these changes as its own.
    keepSent(note.id, local.content, ancestry)
    const { content, contentText } = merged
    traceStep(note.id, 'conflict.restBrought', { own: local, joined: merged, server })
    const { contentFormat, version } = server
    try {
      const change = { content, contentText, contentFormat, version, unlessLocked: true }
      server = await api.updateNoteConfirmed(note.id, change)
      rememberServerText(server)
      break
    } catch (error) {
      // The next sync tries again.
      if (classifyFailure(error) !== 'rejected') throw error
      if (statusOf(error) !== 409) {
        console.warn('[offline] a text in conflict stays in its copy alone:', error)
        break
      }
      server = await readNoteFromServer(note.id)
    }
  }
  return server
}
