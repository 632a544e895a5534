/*
 * Remembers the last title seen for each note in one map, filled from the answers of the wrapped
 * API calls and of saves. A save's returned title is compared with the remembered one, and a
 * difference is announced as an event. A note without a remembered title causes no event.
 */
import type { Api } from '@/api/client'
import { wrapApiMember } from '@/api/middleware'
import { announce } from '@/lib/events'
import type { UpdateNote } from './updateNote'

const titles = new Map<string, string>()

export function watchTitles(api: Api): void {
  wrapApiMember(api, 'getNote', rememberTitlesOf)
  wrapApiMember(api, 'getNotes', rememberTitlesOf)
  wrapApiMember(api, 'search', rememberTitlesOf)
  wrapApiMember(api, 'createNote', rememberTitlesOf)
}

function rememberTitlesOf<Args extends unknown[], Answer>(next: (...args: Args) => Promise<Answer>): typeof next {
  return async (...args) => {
    const answer = await next(...args)
    rememberTitles(answer)
    return answer
  }
}

function rememberTitles(answer: unknown): void {
  // An array has no id or title itself, so the lines below store nothing for it.
  if (Array.isArray(answer)) for (const note of answer) rememberTitles(note)
  const { id, title } = (answer ?? {}) as { id?: unknown; title?: unknown }
  if (typeof id === 'string' && typeof title === 'string') titles.set(id, title)
}

/** Notifies the knowledge tree when a save has changed a note's title. */
export function titleSync(next: UpdateNote): UpdateNote {
  return async (noteId, payload) => {
    // Must be read before the save, because rememberTitles overwrites the entry afterwards.
    const before = titles.get(noteId)
    const note = await next(noteId, payload)
    rememberTitles({ id: note.id || noteId, title: note.title })
    if (before !== undefined && typeof note.title === 'string' && note.title !== before) {
      const { title, updatedAt } = note
      const detail = { reason: 'note-title-updated', resourceId: noteId, title, updatedAt }
      announce('sorna:knowledge-tree-changed', detail)
    }
    return note
  }
}
