import { api } from '@/api/client'
import { optimisticOfflineWrite } from '@/api/offlineWrites'
import type { Note } from '@/api/records'
import type { NewNote } from '@/api/routes/notes'
import { getCurrentWorkspace } from '@/api/session'
import { announce } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { isCreationQueued, loadOfflineQueue } from './queue/items'
import { sendQueue } from './sync/syncEngine'

/**
 * Creates a note on this device, so that the user can write without waiting for the server, and queues the request that
 * creates it there. Waits for the server only if the request can't be stored.
 */
export async function createNoteAtOnce(fields: NewNote, workspaceId = getCurrentWorkspace()): Promise<Note> {
  const note = { ...fields, id: fields.id ?? randomUuid() }
  const created = optimisticOfflineWrite('/notes', 'POST', JSON.stringify(note), workspaceId, null)
  if (!created) return api.createNote(note)
  if (navigator.onLine !== false) void sendUntilCreated([note.id]).then(announceNewNote)
  return created as unknown as Note
}

/** Called before each request. Returns undefined if its address and the values of its body name no new note. */
export function sendNewNotes(address: string, body: unknown): Promise<void> | undefined {
  const queued = loadOfflineQueue().filter(({ type, blocked }) => type === 'createNote' && !blocked)
  if (queued.length === 0) return undefined
  const values = body instanceof FormData ? JSON.stringify([...body.values()]) : String(body)
  // Links within a text don't match, since its quotes are escaped.
  const isNamed = (id: string) => address.includes(id) || values.includes(`"${id}"`) || values.includes(`:${id}"`)
  const names = queued.map(({ noteId }) => noteId).filter(isNamed)
  return names.length > 0 ? sendUntilCreated(names) : undefined
}

async function sendUntilCreated(noteIds: readonly string[]): Promise<void> {
  // A running replay may have begun before the note was queued.
  for (let attempt = 0; attempt < 2 && noteIds.some(isCreationQueued); attempt += 1) await sendQueue()
}

/** The server's lists have the user's permissions and the folder's number of notes. */
function announceNewNote(): void {
  announce('sorna:notes-changed')
  announce('sorna:knowledge-tree-changed', { reason: 'note-created' })
}
