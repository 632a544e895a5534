import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { NoteVersion } from '@/api/routes/sharing'
import { latest } from '@/lib/latest'

interface Versions {
  versions: NoteVersion[]
  /** Number of versions on the server, including those not loaded yet. */
  total: number
  mayClear: boolean
  state: 'loading' | 'failed' | 'ready'
}

export type NoteVersions = ReturnType<typeof useVersions>

const pageSize = 20
const none: Versions = { versions: [], total: 0, mayClear: false, state: 'loading' }

/** Loads the versions of a note page by page, newest first. */
export function useVersions(noteId: string) {
  const [list, setList] = useState(none)
  const [ask] = useState(latest)

  const load = useCallback(
    async (known: Versions) => {
      const isLatest = ask()
      setList({ ...known, state: 'loading' })
      try {
        const page = await api.getNoteVersions(noteId, pageSize, known.versions.length)
        if (!isLatest()) return
        // A version added since the last request shifts the pages, so skip duplicates.
        const more = page.versions.filter(({ id }) => !known.versions.some((version) => version.id === id))
        const { total, mayClear = true } = page
        setList({ versions: [...known.versions, ...more], total, mayClear, state: 'ready' })
      } catch (error) {
        console.error('加载版本历史失败:', error)
        if (isLatest()) setList({ ...known, state: 'failed' })
      }
    },
    [noteId, ask],
  )

  useEffect(() => {
    void load(none)
    return () => void ask()
  }, [load, ask])

  return {
    ...list,
    loadMore: () => load(list),
    forgetAll: () => {
      ask()
      setList({ ...none, state: 'ready' })
    },
  }
}
