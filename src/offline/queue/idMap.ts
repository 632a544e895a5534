import { getOfflineScope } from '../device/scope'
import { readJson, removeKey, writeKey } from '../device/storageQuota'
import { changeQueue } from './items'

/* Queues of earlier clients contain notes with local ids ("local-…"), which the server replaces by its own. */

export const isLocalNoteId = (noteId: string) => noteId.startsWith('local-')

export function recordOfflineIdMapping(localId: string, serverId: string, scope?: string): void {
  try {
    writeKey(idMapKey(scope), JSON.stringify({ ...loadOfflineIdMap(scope), [localId]: serverId }))
  } catch {
    // The queue is updated below, which is sufficient.
  }
  changeQueue((items) => {
    if (!items.some(({ noteId }) => noteId === localId)) return null
    return items.map((item) =>
      item.noteId === localId ? { ...item, noteId: serverId, url: item.url.replace(localId, serverId) } : item,
    )
  }, scope)
}

const idMapKey = (scope = getOfflineScope()) => `sorna-offline-id-map:v2:${scope}`

function loadOfflineIdMap(scope?: string): Record<string, string> {
  const map = readJson<unknown>(idMapKey(scope))
  return map && typeof map === 'object' && !Array.isArray(map) ? (map as Record<string, string>) : {}
}

export function clearOfflineIdMap(): void {
  removeKey(idMapKey())
}
