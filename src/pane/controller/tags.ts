/*
 * Hands `followList` a function that rereads the note's tags and copies them into the session only
 * while it is shown and they differ.
 */
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { followList } from '@/api/followList'
import { personalWorkspace } from '@/api/session'
import { updateFields } from './remote'
import type { NoteSession } from './state'

/** Updates the open note's tags when they are changed elsewhere. */
export function followTags(session: NoteSession): () => void {
  async function read(): Promise<boolean> {
    try {
      const { tags = [] } = await api.getNoteSlim(session.noteId)
      // The order counts: the same tags in another order are a change. A missing list equals an
      // empty one.
      const isSame = JSON.stringify(tags) === JSON.stringify(session.note.tags ?? [])
      if (session.isShown && !isSame) updateFields(session, { tags })
      return true
    } catch (error) {
      // A rejected read returns true like a successful one; other failures return false.
      return classifyFailure(error) === 'rejected'
    }
  }

  return followList('tags', read, session.note.workspaceId ?? personalWorkspace)
}
