/*
 * Polls the server for reminders that came due and shows them as notifications while the component
 * using the hook is mounted. Each successful answer moves the start of the next request forward,
 * and ids in a set on window filter out repeats. That set has the same key as the one in
 * notifyReminders, so both share what was announced.
 */
import { useEffect } from 'react'
import { api } from '@/api'
import type { ReminderNotice } from '@/api/routes/tasks'
import { type TextKey, t } from '@/i18n'
import { titleText } from '../rows/titleParts'
import { showTaskNotification } from './notifications'

const firstPoll = 3000
const interval = 30_000

const kinds = {
  task_reminder: ['⏰', 'taskReminder'],
  dependency_ready: ['✅', 'dependencyReady'],
  overdue_daily: ['⚠️', 'overdueDaily'],
} as const

/** Asks twice a minute, while the page is in sight, what has come due, and shows each notice once. */
export function useTaskReminderPoller(): void {
  useEffect(() => {
    const shown = notified()
    // Reminders that came due before mounting aren't asked for.
    let since = Date.now()
    let timer: number | undefined

    async function poll() {
      const answer = await api.getRecentReminders(since).catch(() => null)
      // After a failure the same stretch is asked for again. The server's clock counts, not this device's.
      if (!answer) return
      // Moves on only after a successful answer, so the time spent hidden or offline is covered by
      // the next one that succeeds.
      since = answer.now ?? Date.now()
      for (const notice of answer.reminders ?? []) {
        if (shown.has(notice.reminderId)) continue
        // Remembered before showing, so overlapping stretches don't announce a notice twice.
        shown.add(notice.reminderId)
        tell(notice)
      }
    }
    function follow() {
      // The assignment keeps a running interval; without it, a repeated call would start a second
      // one and lose the id needed to stop the first.
      if (document.visibilityState === 'visible') timer ??= window.setInterval(poll, interval)
      else {
        window.clearInterval(timer)
        // Must be reset, or the assignment above would see the old id and not start polling again.
        timer = undefined
      }
    }

    // The first request doesn't wait for the interval, which fires after 30 seconds at the
    // earliest.
    const first = window.setTimeout(poll, firstPoll)
    follow()
    document.addEventListener('visibilitychange', follow)
    return () => {
      window.clearTimeout(first)
      window.clearInterval(timer)
      document.removeEventListener('visibilitychange', follow)
    }
  }, [])
}

function tell({ type = 'task_reminder', taskTitle }: ReminderNotice): void {
  // A type without an entry in the table is shown as a plain task reminder.
  const [sign, key] = kinds[type] ?? kinds.task_reminder
  const say = (part: 'Title' | 'Body') =>
    t(`tasks.notifications.${key}${part}` as TextKey, { taskTitle: titleText(taskTitle) })
  void showTaskNotification(`${sign} ${say('Title')}`, say('Body'))
}

/** Outlives the task page. */
function notified(): Set<string> {
  const page = window as unknown as { __sorna_notified_set__?: Set<string> }
  page.__sorna_notified_set__ ??= new Set()
  return page.__sorna_notified_set__
}
