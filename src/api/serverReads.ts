import type { Note, Notebook, NoteListItem, Tag } from './records'
import { apiRequest } from './request'
import { route, withQuery, workspaceQuery } from './routeHelpers'
import { personalWorkspace } from './session'

/* Reads that always come from the server, never from a copy on this device. */

export const readNoteOnServer = (noteId: string) => apiRequest<Note>(route`/notes/${noteId}`)

interface Lists {
  notebooks: Notebook[]
  notes: NoteListItem[]
  tags: Tag[]
}

/** `no-store` also bypasses the lists that a phone loads at its start (`mobileBootstrap.ts`). */
export function listOnServer<Kind extends keyof Lists>(kind: Kind, workspaceId: string): Promise<Lists[Kind]> {
  return apiRequest(withQuery(`/${kind}`, workspaceQuery(workspaceId)), { cache: 'no-store' })
}

/** Ids of the notes and folders that others share with the user. null if the server doesn't respond. */
export async function listSharedIds(): Promise<Set<string> | null> {
  const path = withQuery('/knowledge-tree/shared-with-me', { workspaceId: personalWorkspace })
  const answer = await apiRequest<{ nodes: { resourceId: string }[] }>(path).catch(() => null)
  return Array.isArray(answer?.nodes) ? new Set(answer.nodes.map(({ resourceId }) => resourceId)) : null
}
