import type { ReminderNotice } from '@/api/routes/tasks'
import { type TextKey, t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { titleText } from '../rows/titleParts'
import { showTaskNotification } from './notifications'
import '../texts'

const kinds = {
  task_reminder: ['⏰', 'taskReminder'],
  dependency_ready: ['✅', 'dependencyReady'],
  overdue_daily: ['⚠️', 'overdueDaily'],
} as const

/** If more reminders are due, they are summarized in one notification. */
const maxAtOnce = 3
const noticeShownFor = 15_000

export function notifyReminders(notices: readonly ReminderNotice[]): void {
  const fresh = withoutRepeats(notices)
  if (fresh.length > maxAtOnce) {
    const titles = [...new Set(fresh.map(({ taskTitle }) => titleText(taskTitle)))]
    const more = titles.length > maxAtOnce ? ' …' : ''
    void say(
      `⏰ ${t('tasks.notifications.severalTitle', { count: titles.length })}`,
      titles.slice(0, maxAtOnce).join(' · ') + more,
    )
    return
  }
  for (const { type = 'task_reminder', taskTitle } of fresh) {
    const [sign, key] = kinds[type] ?? kinds.task_reminder
    function part(name: 'Title' | 'Body'): string {
      return t(`tasks.notifications.${key}${name}` as TextKey, { taskTitle: titleText(taskTitle) })
    }
    void say(`${sign} ${part('Title')}`, part('Body'))
  }
}

/** Returns and remembers those not shown yet. Only the latest daily reminder of an overdue task is returned. */
function withoutRepeats(notices: readonly ReminderNotice[]): ReminderNotice[] {
  const told = notified()
  const latest = new Map<string, ReminderNotice>()
  for (const notice of notices) {
    if (told.has(notice.reminderId)) continue
    told.add(notice.reminderId)
    latest.set(notice.type === 'overdue_daily' ? notice.reminderId.replace(/@.*/, '') : notice.reminderId, notice)
  }
  return [...latest.values()]
}

/** Shows a system notification, or a toast if that isn't possible. */
async function say(title: string, body: string): Promise<void> {
  if (!(await showTaskNotification(title, body))) toast.info(`${title}: ${body}`, noticeShownFor)
}

function notified(): Set<string> {
  const page = window as unknown as { __sorna_notified_set__?: Set<string> }
  page.__sorna_notified_set__ ??= new Set()
  return page.__sorna_notified_set__
}
