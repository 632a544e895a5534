import { api } from '@/api/client'
import { classifyFailure } from '@/api/failures'
import type { Note } from '@/api/records'
import { statusOf } from '@/lib/errors'
import { rememberServerText } from '../mergeBase/ancestry'
import { keepSent, prepareMerge } from '../mergeBase/mergeBases'
import type { OfflineQueueItem } from '../queue/items'
import { readNoteFromServer } from '../reading/serverNote'
import { traceStep } from '../trace'
import type { LocalSide } from './copies'

const maxAttempts = 5

/**
 * Once a text in conflict is safe in its copy, the note gets all of it that clashes with nothing. Gives the note as the server
 * has it then.
 */
export async function sendNonConflictingText(
  note: Note,
  local: LocalSide,
  { ancestry }: OfflineQueueItem,
): Promise<Note> {
  if (!ancestry?.base) return note
  const join = await prepareMerge(note.id, ancestry)
  let server = note
  for (let attempt = 1; attempt <= maxAttempts; attempt += 1) {
    const joined = join(local, server, true)
    if (!joined || joined.isDelivered) break
    // Whoever types on there has the words that arrive now from this text.
    keepSent(note.id, local.content, ancestry)
    const { content, contentText } = joined
    traceStep(note.id, 'conflict.restBrought', { own: local, joined, server })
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
