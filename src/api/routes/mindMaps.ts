/*
 * Sends the requests for mind maps and their folders. Lists and new entries name a workspace in
 * the query, while calls for an existing entry need only its id. Maps use `workspaceQuery` but
 * folders use `alwaysWorkspaceQuery`, so keep the two apart when adding a route.
 */
import type { Done } from '../records'
import { alwaysWorkspaceQuery, getJson, route, sendJson, withQuery, workspaceQuery } from '../routeHelpers'

export interface MindMap {
  id: string
  userId: string
  workspaceId: string | null
  title: string
  /** The document as JSON text; lists may leave it out. */
  data: string
  createdAt: string
  updatedAt: string
  starred?: boolean
  /**
   * Changed through `moveMindMap`; `updateMindMap` accepts only the title and the data.
   */
  folderId?: string | null
  creatorName?: string
}

export interface MindMapFolder {
  id: string
  name: string
  parentId: string | null
}

export const mindMapRoutes = {
  getMindMaps: () => getJson<MindMap[]>(withQuery('/mindmaps', workspaceQuery())),
  getMindMap: (id: string) => getJson<MindMap>(route`/mindmaps/${id}`),
  // `data` is already JSON text and goes into the JSON body as a string, so the caller serializes
  // the document first.
  createMindMap: (map: Pick<MindMap, 'title' | 'data'>) =>
    sendJson<MindMap>('POST', withQuery('/mindmaps', workspaceQuery()), map),
  // Send only what has changed: `{ title: 'Plan' }` leaves `data` out of the request.
  updateMindMap: (id: string, changes: Partial<Pick<MindMap, 'title' | 'data'>>) =>
    sendJson<MindMap>('PUT', route`/mindmaps/${id}`, changes),
  deleteMindMap: (id: string) => sendJson<Done>('DELETE', route`/mindmaps/${id}`),
  // The request doesn't say which state is wanted, so take the new state from `starred` in the
  // answer.
  toggleStarMindMap: (id: string) => sendJson<{ starred: boolean }>('PATCH', route`/mindmaps/${id}/star`),
  getMindMapFolders: () => getJson<MindMapFolder[]>(withQuery('/mindmap-folders', alwaysWorkspaceQuery())),
  createMindMapFolder: (folder: Pick<MindMapFolder, 'name'>) =>
    sendJson<MindMapFolder>('POST', withQuery('/mindmap-folders', alwaysWorkspaceQuery()), folder),
  updateMindMapFolder: (id: string, changes: Pick<MindMapFolder, 'name'>) =>
    sendJson<MindMapFolder>('PATCH', route`/mindmap-folders/${id}`, changes),
  deleteMindMapFolder: (id: string) => sendJson<Done>('DELETE', route`/mindmap-folders/${id}`),
  /** `null` takes the map out of every folder. */
  moveMindMap: (id: string, folderId: string | null) =>
    sendJson<Done>('PATCH', route`/mindmaps/${id}/move`, { folderId }),
}
