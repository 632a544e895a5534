/*
 * Shows the reminders of all groups in a dialog, where they can be snoozed, disabled, enabled or
 * followed to their task. While the dialog is open, the overview is loaded and then kept up to
 * date through followList. A change is sent to the server first, then reported to the parent and
 * followed by a reload; the list isn't altered in advance. Rows are placed by the steady copy of
 * the overview, but their contents come from the newest one, so the two can differ for a while.
 */
import clsx from 'clsx'
import { AlarmClock, Bell, BellOff, BellRing, CalendarClock, ChevronDown, Ellipsis, RefreshCw } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { ReminderChange, ReminderOverview, ReminderOverviewItem } from '@/api/routes/tasks'
import { formatDayAndTime } from '@/lib/formatDate'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuItem, MenuSub } from '@/ui/Menu'
import { Spinner } from '@/ui/Spinner'
import { refusalText } from '@/workspace/workspaces'
import { useFreshLoad } from '../panels/useFreshLoad'
import { notificationState } from '../reminders/notifications'
import { titleText } from '../rows/titleParts'
import { useSteady } from '../rows/useSteadyOrder'
import { formatReminderOffsetLabel, REMINDER_CENTER_GROUPS, SNOOZE_PRESETS } from './reminders'
import '../texts'

interface ReminderCenterProps {
  open: boolean
  onClose(): void
  onSelectTask(taskId: string): void
  /** Called after a reminder of the task was enabled, disabled or snoozed. */
  onChanged(taskId: string): void
}

/**
 * Both maps are indexed by the names in REMINDER_CENTER_GROUPS. A new group needs an entry in
 * each, and a text key of the same name.
 */
const groupIcons = { missed: BellRing, today: AlarmClock, upcoming: CalendarClock, disabled: BellOff }
const groupTones = { missed: 'danger', today: 'warning', upcoming: 'plain', disabled: 'plain' } as const

export function ReminderCenter({ open, onClose, onSelectTask, onChanged }: ReminderCenterProps) {
  const { t } = useTranslation()
  const [overview, setOverview] = useState<ReminderOverview | null>(null)
  const [hasFailed, setFailed] = useState(false)
  // Starts as true because the first load begins in an effect, after the first render.
  const [isLoading, setLoading] = useState(true)
  // The reminder whose change is being sent. Its menu button is disabled and shows a spinner.
  const [busyId, setBusyId] = useState<string | null>(null)
  // Holds the closed groups rather than the open ones, so all groups start open.
  const [collapsedGroups, setCollapsedGroups] = useState<ReadonlySet<string>>(new Set())
  const { loadFresh, markChanged } = useFreshLoad()
  const { steady, hold } = useSteady(overview)
  // Finds the newest data of a reminder by its id, whichever group it is in now. Empty until the
  // first overview has arrived.
  const currentById = new Map(
    Object.values(overview ?? {}).flatMap((group) => group.map((one) => [one.reminderId, one])),
  )

  /** Resolves to false if the reminders may be outdated. */
  const load = useCallback(async (): Promise<boolean> => {
    setLoading(true)
    setFailed(false)
    let isLoaded = false
    try {
      const answer = await loadFresh(() => api.getReminderOverview(7))
      // A missing answer isn't treated as a failure: nothing is stored and the loading flag is
      // left as it is.
      if (!answer) return true
      setOverview(answer.value)
      isLoaded = true
    } catch (error) {
      console.error('[tasks] failed to load reminders:', error)
      // The error replaces the list even if an earlier overview is present. That overview is kept,
      // and the next load shows it again by resetting the flag.
      setFailed(true)
    }
    setLoading(false)
    return isLoaded
  }, [loadFresh])

  // Each opening loads anew. The value returned by followList serves as the cleanup, so following
  // ends when the dialog closes. The old overview isn't cleared, so while the component stays
  // mounted, reopening shows it until the answer arrives.
  useEffect(() => {
    if (!open) return undefined
    void load()
    return followList('reminders', load)
  }, [open, load])

  // Sends one change and resolves after failures as well, since they end in a toast. The reminder
  // passed in may come from the steady copy; only its ids are used here.
  const change = async (reminder: ReminderOverviewItem, fields: ReminderChange) => {
    setBusyId(reminder.reminderId)
    // Called before the request and again after its success, so that loadFresh learns of the
    // change at both ends. The second call has to precede the reload below.
    markChanged()
    try {
      await api.updateTaskReminder(reminder.reminderId, fields, 'one value')
      markChanged()
      // Must come before the reload, whose answer may move the reminder to another group.
      hold()
      onChanged(reminder.taskId)
      // Not awaited, so the row is usable again as soon as the change itself is done.
      void load()
    } catch (error) {
      console.error('[tasks] failed to change a reminder:', error)
      toast.error(refusalText(error, t('tasks.toast.updateFailed')))
    }
    // Reached after success and failure alike, because the catch block doesn't throw the error
    // again.
    setBusyId(null)
  }

  const openTask = (taskId: string) => {
    onClose()
    onSelectTask(taskId)
  }

  // Upcoming and disabled reminders don't count: 2 missed, 3 for today and 10 upcoming give 5. The
  // badge is hidden at 0.
  const urgentCount = overview ? overview.missed.length + overview.today.length : 0
  // Null without an overview, which is why the check for a missing overview comes first in the
  // output below.
  const isEmpty = overview && REMINDER_CENTER_GROUPS.every((group) => overview[group].length === 0)
  // Shared by the error state and the empty state; the label changes to a retry after a failure.
  const refreshButton = (
    <Button size="sm" variant="outline" busy={isLoading} onClick={load}>
      {t(hasFailed ? 'tasks.reminderCenter.retry' : 'tasks.reminderCenter.refresh')}
    </Button>
  )
  // The order of the cases matters. A failure wins over old data, and the large spinner appears
  // just while there is no overview, so a refresh leaves the present list visible and merely turns
  // the icon.
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      icon={<Bell />}
      title={
        <span className="flex items-center gap-2">
          {t('tasks.reminderCenter.title')}
          {urgentCount > 0 && <Badge tone="warning">{urgentCount}</Badge>}
        </span>
      }
    >
      <div className="flex items-center gap-2 pb-3">
        <div className="min-w-0 flex-1">
          <NotificationStrip />
        </div>
        <IconButton label={t('tasks.reminderCenter.refresh')} disabled={isLoading} onClick={load}>
          <RefreshCw className={clsx(isLoading && 'animate-spin')} />
        </IconButton>
      </div>
      {hasFailed ? (
        <EmptyState failed title={t('tasks.reminderCenter.loadFailed')} action={refreshButton} />
      ) : !overview ? (
        <div className="grid h-40 place-items-center text-tertiary">
          <Spinner />
        </div>
      ) : isEmpty ? (
        <EmptyState
          icon={<Bell />}
          title={t('tasks.reminderCenter.emptyTitle')}
          description={t('tasks.reminderCenter.emptyDescription')}
          action={refreshButton}
        />
      ) : (
        REMINDER_CENTER_GROUPS.map((group) => {
          const Icon = groupIcons[group]
          // The placement and the number in the badge come from the steady copy. Each row then
          // looks up its newest data and falls back to the steady one if the reminder has vanished
          // from the overview. Whether it is disabled is read from the newest overview, so a row
          // can turn grey while still standing in its former group.
          const reminders = (steady ?? overview)[group]
          const isOpen = !collapsedGroups.has(group)
          return (
            <section key={group} className="pb-2">
              <button
                type="button"
                aria-expanded={isOpen}
                onClick={() =>
                  setCollapsedGroups(
                    new Set(isOpen ? [...collapsedGroups, group] : [...collapsedGroups].filter((one) => one !== group)),
                  )
                }
                className="flex h-9 w-full items-center gap-2 rounded-button text-left font-medium hover:bg-hover"
              >
                <ChevronDown className={clsx('size-3.5 text-faint', !isOpen && '-rotate-90')} />
                <Icon aria-hidden className="size-4 text-tertiary" />
                {t(`tasks.reminderCenter.${group}`)}
                <Badge tone={reminders.length > 0 ? groupTones[group] : 'plain'}>{reminders.length}</Badge>
              </button>
              {isOpen && reminders.length === 0 && (
                <p className="py-1 pl-6 text-tertiary">{t('tasks.reminderCenter.empty')}</p>
              )}
              {isOpen &&
                reminders.map((reminder) => (
                  <ReminderLine
                    key={reminder.reminderId}
                    reminder={currentById.get(reminder.reminderId) ?? reminder}
                    isDisabled={overview.disabled.some(({ reminderId }) => reminderId === reminder.reminderId)}
                    busy={busyId === reminder.reminderId}
                    onOpenTask={() => openTask(reminder.taskId)}
                    onChange={(fields) => void change(reminder, fields)}
                  />
                ))}
            </section>
          )
        })
      )}
    </Dialog>
  )
}

interface ReminderLineProps {
  /**
   * Tells whether the reminder is in the disabled group of the newest overview. This is separate
   * from the reminder's own enabled value.
   */
  reminder: ReminderOverviewItem
  isDisabled: boolean
  busy: boolean
  onOpenTask(): void
  onChange(fields: ReminderChange): void
}

/**
 * The menu depends on both flags. Outside the disabled group it offers snoozing and disabling.
 * Inside, enabling is offered only if the reminder's own value isn't 1 already; otherwise going to
 * the task is all that remains.
 */
function ReminderLine({ reminder, isDisabled, busy, onOpenTask, onChange }: ReminderLineProps) {
  const { t } = useTranslation()
  // A due time such as "2030-01-01 09:30" becomes "2030-01-01T09:30", which Date parses as local
  // time because it has no zone. Without a time the plain due date is shown.
  const { snoozedUntil, reminderAt, dueAt, dueDate, offsetMinutes, enabled } = reminder
  // Due times are in local time, the other times in UTC.
  const due = dueAt ? formatDayAndTime(new Date(dueAt.replace(' ', 'T'))) : dueDate
  // A snooze replaces the reminder time and also hides the offset, which no longer describes when
  // the reminder comes. Missing parts are filtered out so that no stray separators appear.
  const details = [
    snoozedUntil
      ? `${t('tasks.reminderCenter.snoozedUntil')}: ${formatDayAndTime(snoozedUntil)}`
      : reminderAt && `${t('tasks.reminderCenter.reminderAt')}: ${formatDayAndTime(reminderAt)}`,
    due && `${t('tasks.reminderCenter.dueAt')}: ${due}`,
    !snoozedUntil && formatReminderOffsetLabel(offsetMinutes, t),
  ].filter(Boolean)
  return (
    <div className={clsx('flex items-center gap-1 rounded-button pl-6 hover:bg-hover', isDisabled && 'text-tertiary')}>
      <button type="button" onClick={onOpenTask} className="min-w-0 flex-1 py-1.5 text-left">
        <span className="block truncate">{titleText(reminder.taskTitle)}</span>
        <span className="block truncate text-sm text-tertiary">{details.join(' · ')}</span>
      </button>
      <Menu
        align="end"
        trigger={
          <IconButton label={t('tasks.reminderCenter.moreActions')} disabled={busy}>
            {busy ? <Spinner /> : <Ellipsis />}
          </IconButton>
        }
      >
        <MenuItem onSelect={onOpenTask}>{t('tasks.reminderCenter.goToTask')}</MenuItem>
        {!isDisabled && (
          <MenuSub label={t('tasks.reminderCenter.snooze')}>
            {SNOOZE_PRESETS.map(({ key, label, compute }) => (
              <MenuItem key={key} onSelect={() => onChange({ enabled: true, snoozedUntil: compute() })}>
                {t(label)}
              </MenuItem>
            ))}
          </MenuSub>
        )}
        {!isDisabled && (
          <MenuItem onSelect={() => onChange({ enabled: false })}>{t('tasks.reminderCenter.disableReminder')}</MenuItem>
        )}
        {isDisabled && enabled !== 1 && (
          <MenuItem onSelect={() => onChange({ enabled: true })}>{t('tasks.reminderCenter.enableReminder')}</MenuItem>
        )}
      </Menu>
    </div>
  )
}

/**
 * Shows the notification permission as text once it is settled, or else a button that asks for it.
 */
function NotificationStrip() {
  const { t } = useTranslation()
  // The function is passed uncalled, so the state is read once on mount. A permission changed
  // later in the browser settings isn't noticed until the next mount.
  const [state, setState] = useState(notificationState)
  const requestPermission = async () => {
    // The button is shown in this state, too. It has to return here because there is no
    // Notification object to ask.
    if (state === 'unsupported') {
      toast.info(t('tasks.reminder.noPermission'))
      return
    }
    // If the request is rejected, the state stays as it was. The cast holds because only "default"
    // gets this far: the settled states show no button.
    setState(await Notification.requestPermission().catch(() => state as NotificationPermission))
  }

  const textKeys = {
    desktop: 'tasks.reminderCenter.desktopNotificationEnabled',
    granted: 'tasks.reminderCenter.permissionEnabled',
    denied: 'tasks.reminderCenter.permissionDenied',
  } as const
  // Narrows the type to the keys of textKeys; the remaining states have no text and get the
  // button.
  if (state === 'desktop' || state === 'granted' || state === 'denied') {
    return <p className={clsx('text-sm', state === 'denied' ? 'text-danger' : 'text-success')}>{t(textKeys[state])}</p>
  }
  return (
    <Button size="sm" variant="outline" onClick={requestPermission}>
      {t('tasks.reminderCenter.enableNotification')}
    </Button>
  )
}
