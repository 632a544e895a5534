import type { MindMap, MindMapFolder, SuccessResponse } from '../records'
import { alwaysWorkspaceQuery, getJson, getList, route, sendJson, withQuery, workspaceQuery } from '../routeHelpers'
import { type UpdateMergeBase, withBase } from '../updateBody'

interface MindMapChange extends Partial<Pick<MindMap, 'title' | 'data' | 'version'>> {
  /** Write stamp of the title (`nextWriteStamp`). */
  titleStep?: string
  /** Id of the title's edit until the server confirms it, so that no text is merged twice. */
  writer?: string
}

/** `workspaceId`: the current workspace by default, null for the personal space. */
interface NewMindMap {
  title: string
  data?: string
  workspaceId?: string | null
}

export const mindMapRoutes = {
  getMindMaps: () => getList<MindMap>(withQuery('/mindmaps', workspaceQuery())),
  getMindMap: (id: string) => getJson<MindMap>(route`/mindmaps/${id}`),
  createMindMap: ({ workspaceId, ...map }: NewMindMap) =>
    sendJson<MindMap>('POST', withQuery('/mindmaps', workspaceQuery(workspaceId)), map),
  updateMindMap: (id: string, changes: MindMapChange, base: UpdateMergeBase<MindMapChange>) =>
    sendJson<MindMap>('PUT', route`/mindmaps/${id}`, withBase(changes, base)),
  deleteMindMap: (id: string) => sendJson<SuccessResponse>('DELETE', route`/mindmaps/${id}`),
  toggleStarMindMap: (id: string) => sendJson<{ starred: boolean }>('PATCH', route`/mindmaps/${id}/star`),
  getMindMapFolders: () => getList<MindMapFolder>(withQuery('/mindmap-folders', alwaysWorkspaceQuery())),
  createMindMapFolder: (folder: Pick<MindMapFolder, 'name'>) =>
    sendJson<MindMapFolder>('POST', withQuery('/mindmap-folders', alwaysWorkspaceQuery()), folder),
  updateMindMapFolder: (id: string, changes: Pick<MindMapFolder, 'name'>) =>
    sendJson<MindMapFolder>('PATCH', route`/mindmap-folders/${id}`, withBase(changes, 'one value')),
  deleteMindMapFolder: (id: string) => sendJson<SuccessResponse>('DELETE', route`/mindmap-folders/${id}`),
  /** null removes the map from its folder. */
  moveMindMap: (id: string, folderId: string | null) =>
    sendJson<SuccessResponse>('PATCH', route`/mindmaps/${id}/move`, withBase({ folderId }, 'one value')),
}
