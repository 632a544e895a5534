import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { User } from '@/api/records'
import { tokenKey } from '@/api/session'
import { on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'

/** The signed-in user. null until loaded. Follows account changes, also in other tabs. */
export function useCurrentUser(): User | null {
  const [user, setUser] = useState<User | null>(null)
  useEffect(() => {
    const startRequest = trackLatestRequest()
    const load = () => {
      const isLatest = startRequest()
      api.getMe().then(
        (answer) => isLatest() && setUser(answer),
        () => isLatest() && setUser(null),
      )
    }
    load()
    const onStorage = ({ key, newValue }: StorageEvent) => {
      if (key !== tokenKey) return
      if (!newValue) setUser(null)
      load()
    }
    const stop = on('sorna:token-changed', load)
    window.addEventListener('storage', onStorage)
    return () => {
      startRequest()
      stop()
      window.removeEventListener('storage', onStorage)
    }
  }, [])

  return user
}
