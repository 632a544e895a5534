import { api } from '@/api'
import type { MindMap, MindMapFolder } from '@/api/records'
import { readNetworkFirst } from '@/api/routeHelpers'
import type { OnSlowResponse } from '@/api/services'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { getMeta, setMeta } from '@/offline'
import './texts'

/* Local copies of opened maps and of the lists of maps, for use without the server. */

export type ListedMap = Omit<MindMap, 'data'>

export interface MapLists {
  maps: readonly ListedMap[]
  /** Without folders, all maps are shown as uncategorized. */
  folders?: readonly MindMapFolder[]
}

const mapKey = (id: string) => `mindmap:${id}`
const listKey = (workspaceId: string) => `mindmaps:${workspaceId}`

export const keepMap = (map: MindMap) => setMeta({ [mapKey(map.id)]: map })

/** Reads a map. `onSlowResponse` is called if the local copy is returned because the server is slow. */
export function readMap(id: string, onSlowResponse?: OnSlowResponse<MindMap>): Promise<MindMap> {
  async function loadMap(): Promise<MindMap> {
    try {
      return await api.getMindMap(id)
    } catch (error) {
      if ([403, 404].includes(statusOf(error) ?? 0)) void setMeta({ [mapKey(id)]: null })
      throw error
    }
  }
  return readNetworkFirst(loadMap, () => readCopy<MindMap>(mapKey(id)), onSlowResponse)
}

/** Stores the lists, and deletes the copies of maps that are no longer listed. */
export async function keepLists(workspaceId: string, lists: MapLists): Promise<void> {
  const key = listKey(workspaceId)
  const previous = (await getMeta(key)) as MapLists | undefined
  const listedIds = new Set(lists.maps.map(({ id }) => id))
  const deleted = previous?.maps.filter(({ id }) => !listedIds.has(id)) ?? []
  await setMeta({ [key]: lists, ...Object.fromEntries(deleted.map(({ id }) => [mapKey(id), null])) })
}

/** Reads the maps and folders of a space. `isCopy` marks local copies. */
export function readLists(
  workspaceId: string,
  onSlowResponse: OnSlowResponse<MapLists>,
): Promise<MapLists & { isCopy?: boolean }> {
  async function loadLists(): Promise<MapLists> {
    const [maps, folders] = await Promise.all([api.getMindMaps(), api.getMindMapFolders().catch(() => undefined)])
    return { maps, folders }
  }
  return readNetworkFirst<MapLists & { isCopy?: boolean }>(
    loadLists,
    async () => ({ ...(await readCopy<MapLists>(listKey(workspaceId))), isCopy: true }),
    onSlowResponse,
  )
}

async function readCopy<T>(key: string): Promise<T> {
  const copy = (await getMeta(key)) as T | null | undefined
  if (!copy) throw new Error(t('mindMap.notHere'))
  return copy
}
