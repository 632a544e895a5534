/*
 * Keeps a reminder count up to date by reloading it on mount, on window focus, on a new day and
 * whenever the followed reminder list asks for it. A shared tracker lets only the latest response
 * set the count.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import { useToday } from '@/lib/clock'
import { trackLatestRequest } from '@/lib/trackLatestRequest'

/** The number of today's and missed reminders. Reloaded after each change to tasks. */
export function useReminderCount() {
  const [count, setCount] = useState(0)
  const [beginRequest] = useState(trackLatestRequest)
  const today = useToday()
  const reload = useCallback(async (): Promise<boolean> => {
    const isLatest = beginRequest()
    const overview = await api.getReminderOverview(7).catch(() => null)
    // 2 missed and 3 of today give 5. After a failure, the previous count stays.
    if (overview && isLatest()) setCount(overview.missed.length + overview.today.length)
    // Reports whether the request succeeded, even if a newer one made its response outdated.
    return overview !== null
  }, [beginRequest])

  useEffect(() => followList('reminders', reload), [reload])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads every day
  useEffect(() => {
    const refresh = () => void reload()
    refresh()
    window.addEventListener('focus', refresh)
    return () => window.removeEventListener('focus', refresh)
  }, [reload, today])
  return { count, reload }
}
