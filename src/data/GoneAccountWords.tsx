import { useEffect, useState } from 'react'
import { api } from '@/api'
import { whenIdle } from '@/lib/whenIdle'
import { useQuietMoment } from '@/ui/useQuietMoment'
import type { LeftWords } from './goneAccounts'

const maxDelay = 3000

/** Offers what accounts have left on this device that the server doesn't know any more. */
export function GoneAccountWords(): null {
  const [left, setLeft] = useState<LeftWords[]>([])
  const isQuiet = useQuietMoment(left.length > 0)
  useEffect(() => {
    let isCurrent = true
    async function look(): Promise<void> {
      const { findLeftWords } = await import('./goneAccounts')
      const found = await findLeftWords((ids) => api.findGoneAccounts(ids))
      if (isCurrent) setLeft(found)
    }
    // Without the server, the next start asks again.
    const stop = whenIdle(() => void look().catch(() => {}), maxDelay)
    return () => {
      isCurrent = false
      stop()
    }
  }, [])

  useEffect(() => {
    if (!isQuiet) return
    import('./goneAccounts').then(({ offerLeftWords }) => offerLeftWords(left), console.error)
    setLeft([])
  }, [isQuiet, left])

  return null
}
