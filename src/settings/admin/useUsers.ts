import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { User } from '@/api/records'
import type { ManagedUser } from '@/api/routes/accounts'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { latest } from '@/lib/latest'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import './texts'

export interface UserFilters {
  q: string
  role: User['role'] | 'all'
  status: 'active' | 'disabled' | 'all'
}

const typingDelay = 200

/** The filtered accounts. undefined until they have loaded. Keeps the last ones after a failure. */
export function useUsers({ q, role, status }: UserFilters) {
  const [users, setUsers] = useState<readonly ManagedUser[]>()
  const [isLoading, setLoading] = useState(true)
  const [ask] = useState(latest)

  const load = useCallback(async () => {
    const isLatest = ask()
    setLoading(true)
    try {
      const answer = await api.adminListUsers({
        q: q || undefined,
        role: role === 'all' ? undefined : role,
        status: status === 'all' ? undefined : status,
      })
      if (isLatest()) setUsers(answer)
    } catch (error) {
      if (isLatest()) toast.error(messageOf(error, t('userManagement.loadFailed')))
    }
    if (isLatest()) setLoading(false)
  }, [ask, q, role, status])

  useEffect(() => {
    const timer = setTimeout(load, typingDelay)
    return () => clearTimeout(timer)
  }, [load])

  useEffect(() => () => void ask(), [ask])

  const newest = useLatest(load)
  return { users, isLoading, load: useCallback(() => newest.current(), []) }
}
