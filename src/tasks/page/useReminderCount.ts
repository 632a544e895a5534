import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'

/** How many reminders want to be seen today. */
export function useReminderCount() {
  const [count, setCount] = useState(0)
  const reload = useCallback(async () => {
    const overview = await api.getReminderOverview(7).catch(() => null)
    if (overview) setCount(overview.missed.length + overview.today.length)
  }, [])

  useEffect(() => void reload(), [reload])
  return { count, reload }
}
