/*
 * Turns a batch of reminder notices into system notifications, with a toast as the fallback.
 * Notices whose ids were handled earlier are dropped first, then the rest are shown one by one or,
 * above the limit, as a single summary. The handled ids sit in a set on window that the reminder
 * poller also uses under the same key, so a notice announced by one isn't repeated by the other.
 */
import type { ReminderNotice } from '@/api/routes/tasks'
import { type TextKey, t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { titleText } from '../rows/titleParts'
import { showTaskNotification } from './notifications'
import '../texts'

const textsByType = {
  task_reminder: ['⏰', 'taskReminder'],
  dependency_ready: ['✅', 'dependencyReady'],
  overdue_daily: ['⚠️', 'overdueDaily'],
} as const

/** If more reminders are due, they are summarized in one notification. */
const maxAtOnce = 3
const toastDuration = 15_000

export function notifyReminders(notices: readonly ReminderNotice[]): void {
  const newNotices = takeNewNotices(notices)
  if (newNotices.length > maxAtOnce) {
    // Tasks with the same title count once: 5 notices with 4 different titles give a count of 4,
    // three listed titles and the ellipsis.
    const titles = [...new Set(newNotices.map(({ taskTitle }) => titleText(taskTitle)))]
    const ellipsis = titles.length > maxAtOnce ? ' …' : ''
    void notifyUser(
      `⏰ ${t('tasks.notifications.severalTitle', { count: titles.length })}`,
      titles.slice(0, maxAtOnce).join(' · ') + ellipsis,
    )
    return
  }
  for (const { type = 'task_reminder', taskTitle } of newNotices) {
    // The default above covers a missing type; this fallback covers a type that has no entry in
    // the table.
    const [icon, textKey] = textsByType[type] ?? textsByType.task_reminder
    function translate(name: 'Title' | 'Body'): string {
      return t(`tasks.notifications.${textKey}${name}` as TextKey, { taskTitle: titleText(taskTitle) })
    }
    void notifyUser(`${icon} ${translate('Title')}`, translate('Body'))
  }
}

/** Returns and remembers those not shown yet. Only the latest daily reminder of an overdue task is returned. */
function takeNewNotices(notices: readonly ReminderNotice[]): ReminderNotice[] {
  const notifiedIds = getNotifiedIds()
  const latest = new Map<string, ReminderNotice>()
  for (const notice of notices) {
    // Ids are remembered before anything is displayed, including those of notices that a later one
    // replaces below, so none of them comes up again.
    if (notifiedIds.has(notice.reminderId)) continue
    notifiedIds.add(notice.reminderId)
    // Dropping everything from the first "@" gives the daily reminders of one task a common key.
    // With "a@1" and "a@2", the second overwrites the first, so the order of the input decides
    // which one counts as the latest.
    latest.set(notice.type === 'overdue_daily' ? notice.reminderId.replace(/@.*/, '') : notice.reminderId, notice)
  }
  return [...latest.values()]
}

async function notifyUser(title: string, body: string): Promise<void> {
  // The toast appears if the notification call resolves to a falsy value.
  if (!(await showTaskNotification(title, body))) toast.info(`${title}: ${body}`, toastDuration)
}

function getNotifiedIds(): Set<string> {
  const globals = window as unknown as { __sorna_notified_set__?: Set<string> }
  globals.__sorna_notified_set__ ??= new Set()
  return globals.__sorna_notified_set__
}
