import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteVersion } from '@/api/routes/sharing'
import { trackLatestRequest } from '@/lib/trackLatestRequest'

interface Versions {
  versions: NoteVersion[]
  /** Number of versions on the server, including those not loaded yet. */
  total: number
  mayClear: boolean
  state: 'loading' | 'failed' | 'ready'
}

export type NoteVersions = ReturnType<typeof useVersions>

const pageSize = 20
const emptyList: Versions = { versions: [], total: 0, mayClear: false, state: 'loading' }

/** Loads the versions of a note page by page, newest first. */
export function useVersions(noteId: string) {
  const [list, setList] = useState(emptyList)
  const [beginRequest] = useState(trackLatestRequest)

  const load = useCallback(
    async (loaded: Versions) => {
      const isLatest = beginRequest()
      setList({ ...loaded, state: 'loading' })
      try {
        const page = await api.getNoteVersions(noteId, pageSize, loaded.versions.length)
        if (!isLatest()) return
        // A version added since the last request shifts the pages, so skip duplicates.
        const more = page.versions.filter(({ id }) => !loaded.versions.some((version) => version.id === id))
        const { total, mayClear = true } = page
        setList({ versions: [...loaded.versions, ...more], total, mayClear, state: 'ready' })
      } catch (error) {
        console.error('加载版本历史失败:', error)
        if (isLatest()) setList({ ...loaded, state: 'failed' })
      }
    },
    [noteId, beginRequest],
  )

  useEffect(() => {
    void load(emptyList)
    return () => void beginRequest()
  }, [load, beginRequest])

  return {
    ...list,
    loadMore: () => load(list),
    clearList: () => {
      beginRequest()
      setList({ ...emptyList, state: 'ready' })
    },
  }
}
