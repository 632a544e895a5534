import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import { planningScreens } from './planningScreens'

/** How many reminders want to be seen today; asked for only while there is a place that shows them. */
export function useReminderCount() {
  const [count, setCount] = useState(0)
  const reload = useCallback(async () => {
    if (!planningScreens.ReminderCenter) return
    const overview = await api.getReminderOverview(7).catch(() => null)
    if (overview) setCount(overview.missed.length + overview.today.length)
  }, [])
  useEffect(() => {
    void reload()
  }, [reload])
  return { count, reload }
}
