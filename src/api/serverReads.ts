import type { Note, Notebook, NoteListItem, Tag } from './records'
import { apiRequest } from './request'
import { route, withQuery, workspaceQuery } from './routeHelpers'
import { personalWorkspace } from './session'

/* What the server itself has, or an error: never a copy from this device. */

export const readNoteOnServer = (noteId: string) => apiRequest<Note>(route`/notes/${noteId}`)

interface Lists {
  notebooks: Notebook[]
  notes: NoteListItem[]
  tags: Tag[]
}

/** Never from what a phone remembers of its start, either. */
export function listOnServer<Kind extends keyof Lists>(kind: Kind, workspaceId: string): Promise<Lists[Kind]> {
  return apiRequest(withQuery(`/${kind}`, workspaceQuery(workspaceId)), { cache: 'no-store' })
}

/** The notes and folders that others share with the user; null without an answer. */
export async function listSharedIds(): Promise<Set<string> | null> {
  const path = withQuery('/knowledge-tree/shared-with-me', { workspaceId: personalWorkspace })
  const answer = await apiRequest<{ nodes: { resourceId: string }[] }>(path).catch(() => null)
  return Array.isArray(answer?.nodes) ? new Set(answer.nodes.map(({ resourceId }) => resourceId)) : null
}
