import { useEffect, useState } from 'react'
import { api } from '@/api'

/** More are shown as "99+". */
const maxCounted = 100

/** Number of links to the open note; null while it is loading. */
export function useBacklinkCount(noteId: string): number | null {
  const [count, setCount] = useState<number | null>(null)
  useEffect(() => {
    let isCurrent = true
    setCount(null)
    api.getBacklinks(noteId, maxCounted).then(
      ({ backlinks }) => isCurrent && setCount(backlinks.length),
      () => {}, // the panel reports the error
    )
    return () => {
      isCurrent = false
    }
  }, [noteId])

  return count
}

export const backlinkBadge = (count: number | null) => (!count ? '' : count > 99 ? '99+' : String(count))
