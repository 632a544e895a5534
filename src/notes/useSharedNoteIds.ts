import { useEffect, useState } from 'react'
import { api } from '@/api'
import { on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'

/** Milliseconds to wait for a list that arrives in several steps. */
const settlingDelay = 400

/** The notes with an active share link, as far as the user may see them. A failed request keeps the previous result. */
export function useSharedNoteIds(rows: readonly { id: string }[]): ReadonlySet<string> {
  const [ids, setIds] = useState<ReadonlySet<string>>(() => new Set())
  const [beginRequest] = useState(trackLatestRequest)
  // Saving changes a row, and perhaps the order, but not which notes are listed.
  const [listedIds, setListedIds] = useState<ReadonlySet<string>>(() => new Set())
  useEffect(() => {
    setListedIds((before) => {
      const isSame = rows.length === before.size && rows.every(({ id }) => before.has(id))
      return isSame ? before : new Set(rows.map(({ id }) => id))
    })
  }, [rows])

  // biome-ignore lint/correctness/useExhaustiveDependencies: loads again for other notes
  useEffect(() => {
    const load = async () => {
      const isLatest = beginRequest()
      const next = await api.getSharedNoteIds().catch(() => null)
      if (!next || !isLatest()) return
      setIds((before) => (next.length === before.size && next.every((id) => before.has(id)) ? before : new Set(next)))
    }
    const timer = setTimeout(load, settlingDelay)
    const stop = on('sorna:note-shares-changed', load)
    return () => {
      clearTimeout(timer)
      stop()
    }
  }, [listedIds, beginRequest])

  return ids
}
