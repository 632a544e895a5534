/*
 * Keeps the maps and folders of the current workspace in React state for the views that list them.
 * Each load reads network first, may show a local copy and later the slow response, and changes
 * the state only while it is the latest request. Accepted lists, and later changes to them, are
 * written back to the local copies. Starring and deleting patch the state once the server has
 * answered, whereas moves and folder commands load both lists again.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { MindMapFolder } from '@/api/records'
import { getCurrentWorkspace } from '@/api/session'
import { type TextIn, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { keepLists, type ListedMap, type MapLists, readLists } from '../localCopies'
import { mindMapSaving } from '../saving'
import '../texts'

export type MindMapList = ReturnType<typeof useMindMapList>

/** The maps and folders of the current space. Errors are shown, and the list stays unchanged. */
export function useMindMapList() {
  // Undefined means not loaded yet, which differs from an empty list.
  const [maps, setMaps] = useState<readonly ListedMap[]>()
  const [folders, setFolders] = useState<readonly MindMapFolder[]>([])
  const [hasFailed, setFailed] = useState(false)
  const [beginRequest] = useState(trackLatestRequest)
  const mayWrite = useMayWriteInSpace()
  // The space that `maps` belongs to. The current workspace may already be another one when the
  // lists are stored.
  const loadedSpace = useRef<string>(null)

  /** Loads the lists. Returns whether it succeeded. */
  const load = useCallback(async (): Promise<boolean> => {
    const isLatest = beginRequest()
    const workspaceId = getCurrentWorkspace()
    // May run twice for one load: first with the local copy, then with the late response.
    const show = ({ maps, folders }: MapLists) => {
      if (!isLatest()) return
      loadedSpace.current = workspaceId
      setFailed(false)
      setMaps(maps)
      // A failed folder request gives undefined, and the folders shown before stay.
      if (folders) setFolders(folders)
    }
    try {
      const { isCopy, ...lists } = await readLists(workspaceId, (lateResponse) => lateResponse.then(show, () => {}))
      show(lists)
      // A local copy or missing folders are shown too, but don't count as success.
      return !isCopy && lists.folders !== undefined
    } catch {
      if (isLatest()) setFailed(true)
      // A failure that a newer request has overtaken isn't reported, since the newer one decides.
      return !isLatest()
    }
  }, [beginRequest])

  // Also runs after a star, an addition or a removal, so the copies follow the state. After a
  // change of workspace, the null ref keeps the emptied lists from being stored.
  useEffect(() => {
    if (maps && loadedSpace.current) void keepLists(loadedSpace.current, { maps, folders })
  }, [maps, folders])

  useEffect(() => {
    void load()
    const stop = on('sorna:workspace-changed', () => {
      loadedSpace.current = null
      setMaps(undefined)
      setFolders([])
      void load()
    })
    const stopFollowing = followList('mindmaps', load)
    return () => {
      beginRequest() // drops pending responses
      stop()
      stopFollowing()
    }
  }, [beginRequest, load])

  const runOrToast = async (work: () => Promise<unknown>, errorKey: TextIn<'mindMap'>): Promise<boolean> => {
    try {
      await work()
      return true
    } catch (error) {
      toast.error(messageOf(error, t(`mindMap.${errorKey}`)))
      return false
    }
  }

  const update = (id: string, changes: Partial<ListedMap>) =>
    setMaps((before) => before?.map((map) => (map.id === id ? { ...map, ...changes } : map)))

  // `load` catches failed reads itself, so the toast is about `work`.
  const withReload = (work: () => Promise<unknown>, errorKey: TextIn<'mindMap'>) =>
    runOrToast(async () => {
      await work()
      await load()
    }, errorKey)

  return {
    maps,
    folders,
    hasFailed,
    mayWrite,
    load,
    update,
    // An entry with the same id is replaced and moves to the front, so ids stay unique.
    addToList: (map: ListedMap) => setMaps((before = []) => [map, ...before.filter(({ id }) => id !== map.id)]),
    toggleStar: (id: string) =>
      runOrToast(async () => update(id, { starred: (await api.toggleStarMindMap(id)).starred }), 'starFailed'),
    remove: (id: string) =>
      runOrToast(async () => {
        // The server comes first: if it refuses, the unsent changes and the list entry remain.
        await api.deleteMindMap(id)
        // Otherwise, its unsent changes would be saved as a new map.
        mindMapSaving.discard(id)
        setMaps((before) => before?.filter((map) => map.id !== id))
      }, 'deleteFailed'),
    move: (id: string, folderId: string | null) => withReload(() => api.moveMindMap(id, folderId), 'moveFailed'),
    createFolder: (name: string) => withReload(() => api.createMindMapFolder({ name }), 'folderFailed'),
    renameFolder: (id: string, name: string) => withReload(() => api.updateMindMapFolder(id, { name }), 'folderFailed'),
    removeFolder: (id: string) => withReload(() => api.deleteMindMapFolder(id), 'folderFailed'),
  }
}
