import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { User } from '@/api/records'
import { tokenKey } from '@/api/session'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'

/** The signed-in user. null until loaded. Follows account changes, also in other tabs. */
export function useCurrentUser(): User | null {
  const [user, setUser] = useState<User | null>(null)
  useEffect(() => {
    const ask = latest()
    const load = () => {
      const isLatest = ask()
      api.getMe().then(
        (answer) => isLatest() && setUser(answer),
        () => isLatest() && setUser(null),
      )
    }
    load()
    const followOtherTabs = ({ key, newValue }: StorageEvent) => {
      if (key !== tokenKey) return
      if (!newValue) setUser(null)
      load()
    }
    const stop = on('sorna:token-changed', load)
    window.addEventListener('storage', followOtherTabs)
    return () => {
      ask()
      stop()
      window.removeEventListener('storage', followOtherTabs)
    }
  }, [])

  return user
}
