import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { User } from '@/api/records'
import { tokenKey } from '@/api/session'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'

/** Who is signed in, as the server says it; null until it has answered. Follows a change of account, also in other tabs. */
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
