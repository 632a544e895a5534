import { useEffect, useState } from 'react'
import { api } from '@/api'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'

/** A list may arrive in several steps. */
const settlingDelay = 400

/** The notes that have a living share link, as far as the user may know. A failure leaves what was known. */
export function useSharedNoteIds(rows: readonly { id: string }[]): ReadonlySet<string> {
  const [ids, setIds] = useState<ReadonlySet<string>>(() => new Set())
  const [ask] = useState(latest)
  // Every save changes a row, and perhaps the order, but not which notes there are.
  const [shown, setShown] = useState<ReadonlySet<string>>(() => new Set())
  useEffect(() => {
    setShown((before) => {
      const isSame = rows.length === before.size && rows.every(({ id }) => before.has(id))
      return isSame ? before : new Set(rows.map(({ id }) => id))
    })
  }, [rows])

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked anew for other notes
  useEffect(() => {
    const load = async () => {
      const isLatest = ask()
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
  }, [shown, ask])

  return ids
}
