import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { MindMap, MindMapFolder } from '@/api/records'
import { type TextIn, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { toast } from '@/shell/feedback'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { mindMapSaving } from '../saving'
import '../texts'

export type ListedMap = Omit<MindMap, 'data'>

export type MindMapList = ReturnType<typeof useMindMapList>

/** The maps and folders of the current space. What fails is told, and the list stays as it was. */
export function useMindMapList() {
  const [maps, setMaps] = useState<readonly ListedMap[]>()
  const [folders, setFolders] = useState<readonly MindMapFolder[]>([])
  const [hasFailed, setFailed] = useState(false)
  const [ask] = useState(latest)
  const mayWrite = useMayWriteInSpace()

  /** Answers whether nothing is left to read. */
  const load = useCallback(async (): Promise<boolean> => {
    const isLatest = ask()
    const [listed, filed] = await Promise.allSettled([api.getMindMaps(), api.getMindMapFolders()])
    if (!isLatest()) return true
    setFailed(listed.status === 'rejected')
    if (listed.status === 'fulfilled') setMaps(listed.value)
    // Without the folders, all maps stand among the uncategorised ones.
    if (filed.status === 'fulfilled') setFolders(filed.value)
    return listed.status === 'fulfilled' && filed.status === 'fulfilled'
  }, [ask])

  useEffect(() => {
    void load()
    const stop = on('sorna:workspace-changed', () => {
      setMaps(undefined)
      setFolders([])
      void load()
    })
    const stopFollowing = followList('mindmaps', load)
    return () => {
      ask()
      stop()
      stopFollowing()
    }
  }, [ask, load])

  const attempt = async (work: () => Promise<unknown>, failed: TextIn<'mindMap'>): Promise<boolean> => {
    try {
      await work()
      return true
    } catch (error) {
      toast.error(messageOf(error, t(`mindMap.${failed}`)))
      return false
    }
  }

  const change = (id: string, changes: Partial<ListedMap>) =>
    setMaps((before) => before?.map((map) => (map.id === id ? { ...map, ...changes } : map)))

  const withReload = (work: () => Promise<unknown>, failed: TextIn<'mindMap'>) =>
    attempt(async () => {
      await work()
      await load()
    }, failed)

  return {
    maps,
    folders,
    hasFailed,
    /** Whoever may only read is offered no new maps and folders. */
    mayWrite,
    load,
    change,
    add: (map: ListedMap) => setMaps((before = []) => [map, ...before.filter(({ id }) => id !== map.id)]),
    toggleStar: (id: string) =>
      attempt(async () => change(id, { starred: (await api.toggleStarMindMap(id)).starred }), 'starFailed'),
    remove: (id: string) =>
      attempt(async () => {
        await api.deleteMindMap(id)
        // Or what waits for it would come back as a map of its own.
        mindMapSaving.forget(id)
        setMaps((before) => before?.filter((map) => map.id !== id))
      }, 'deleteFailed'),
    move: (id: string, folderId: string | null) => withReload(() => api.moveMindMap(id, folderId), 'moveFailed'),
    createFolder: (name: string) => withReload(() => api.createMindMapFolder({ name }), 'folderFailed'),
    renameFolder: (id: string, name: string) => withReload(() => api.updateMindMapFolder(id, { name }), 'folderFailed'),
    removeFolder: (id: string) => withReload(() => api.deleteMindMapFolder(id), 'folderFailed'),
  }
}
