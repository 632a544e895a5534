/*
 * Loads the calendar feed on mounting and runs the changes to it. Each component that calls the
 * hook has its own copy of the feed. `state` describes loading only; a failed change shows a toast
 * and leaves `state` alone.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { CalendarFeed } from '@/api/routes/habits'
import { type TextKey, t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { useFreshLoad } from '../panels/useFreshLoad'
import '../texts'

type FeedAction = 'create' | 'update' | 'disable' | 'enable' | 'rotate'

export function useCalendarFeed() {
  const [feed, setFeed] = useState<CalendarFeed | null>(null)
  const [state, setState] = useState<'loading' | 'failed' | 'ready'>('loading')
  const [action, setAction] = useState<FeedAction | null>(null)
  const { loadFresh, markChanged } = useFreshLoad()

  const load = useCallback(async () => {
    setState('loading')
    try {
      const answer = await loadFresh(() => api.taskCalendarFeed.get())
      // Without an answer, neither the feed nor the state is touched.
      if (!answer) return
      setFeed(answer.value.feed)
      setState('ready')
    } catch (error) {
      console.error('[tasks] failed to load the calendar link:', error)
      setState('failed')
    }
  }, [loadFresh])

  useEffect(() => void load(), [load])

  const runAction = async (name: FeedAction, send: () => Promise<{ feed: CalendarFeed }>, successKey: TextKey) => {
    setAction(name)
    markChanged()
    try {
      // Assigned only after the request succeeds, so a failure keeps the last known feed. Errors
      // end in the catch below, which is why callers may ignore the returned promise.
      setFeed((await send()).feed)
      toast.success(t(successKey))
    } catch (error) {
      console.error('[tasks] failed to change the calendar link:', error)
      toast.error(t('tasks.calendarFeed.error'))
    }
    markChanged()
    setAction(null)
  }

  const create = () => runAction('create', () => api.taskCalendarFeed.create(), 'tasks.calendarFeed.created')

  return { feed, state, action, load, runAction, create }
}
