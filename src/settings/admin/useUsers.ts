/*
 * Fetches the accounts that match the filters and fetches again when a filter changes, after a
 * short wait. Each request is tracked, so that only the newest one may set the list, report an
 * error or end the loading state. The returned load skips the wait and is meant for retries and
 * for reloads after a change.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { User } from '@/api/records'
import type { ManagedUser } from '@/api/routes/accounts'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import './texts'

export interface UserFilters {
  q: string
  role: User['role'] | 'all'
  status: 'active' | 'disabled' | 'all'
}

/**
 * In milliseconds, counted from the last filter change.
 */
const searchDelay = 200

/** The filtered accounts. undefined until they have loaded. Keeps the last ones after a failure. */
export function useUsers({ q, role, status }: UserFilters) {
  const [users, setUsers] = useState<readonly ManagedUser[]>()
  const [isLoading, setLoading] = useState(true)
  const [startRequest] = useState(trackLatestRequest)

  const load = useCallback(async () => {
    const isLatest = startRequest()
    setLoading(true)
    try {
      // An empty search and 'all' are sent as undefined, which leaves that filter unset.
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
  }, [startRequest, q, role, status])

  // `load` is new whenever a filter changes, and the cleanup stops the timer of the previous one:
  // typing 'm' and then 'mi' within 200 ms sends just one request, for 'mi'. The first load waits
  // as well.
  useEffect(() => {
    const timer = setTimeout(load, searchDelay)
    return () => clearTimeout(timer)
  }, [load])

  // Makes pending requests outdated on unmount, so that late answers are ignored.
  useEffect(() => () => void startRequest(), [startRequest])

  // Gives callers a function that stays the same across renders yet runs with the current filters.
  const latestLoad = useLatest(load)
  return { users, isLoading, load: useCallback(() => latestLoad.current(), []) }
}
