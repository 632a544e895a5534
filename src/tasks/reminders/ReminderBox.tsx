/*
 * Lists the reminders of one task and lets the user add, switch and delete them. Switching and
 * deleting show the result at once and undo it on failure, while adding waits for the server,
 * which assigns the id. Each new list passes through applyReminders, which also reports the number
 * of enabled reminders to the parent. That number is expected back in the task; a difference means
 * that the reminders were changed elsewhere and triggers a reload.
 */
import clsx from 'clsx'
import { Bell, BellOff, Plus, X } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { Task, TaskReminder } from '@/api/routes/tasks'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { NumberInput } from '@/ui/NumberInput'
import { onFirstClick } from '@/ui/onFirstClick'
import { refusalText } from '@/workspace/workspaces'
import { taskDueDay } from '../model/fields'
import { useFreshLoad } from '../panels/useFreshLoad'
import { notificationState, testTaskNotification } from './notifications'
import { customOffsetMinutes, describeReminderOffset, REMINDER_PRESETS } from './offsets'
import '../texts'

interface ReminderBoxProps {
  task: Task
  /**
   * The parent has to put the count into task.activeReminderCount. Otherwise the box regards its
   * own list as stale.
   */
  onCountChange(taskId: string, count: number): void
}

/**
 * The names are also the keys of the form's state. Hours and minutes stop at 23 and 59, as larger
 * values belong in the next field.
 */
const offsetFields = [
  { name: 'days', max: 366, unit: 'tasks.reminder.daysUnit' },
  { name: 'hours', max: 23, unit: 'tasks.reminder.hoursUnit' },
  { name: 'minutes', max: 59, unit: 'tasks.reminder.minutesUnit' },
] as const

export function ReminderBox({ task, onCountChange }: ReminderBoxProps) {
  const { t } = useTranslation()
  const [reminders, setReminders] = useState<TaskReminder[] | null>(null)
  /** Responses may arrive before the next render. */
  const latestReminders = useRef<TaskReminder[]>([])
  const [hasFailed, setFailed] = useState(false)
  const [isAdding, setAdding] = useState(false)
  const taskId = task.id
  const { loadFresh, markChanged } = useFreshLoad()

  // Keeps the ref, the state and the parent's count in step. Setting the state alone would leave
  // later additions working with an old list.
  const applyReminders = useCallback(
    (next: TaskReminder[]) => {
      latestReminders.current = next
      setReminders(next)
      onCountChange(taskId, countEnabled(next))
    },
    [taskId, onCountChange],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new callback for the count must not reload the reminders
  const load = useCallback(async (): Promise<boolean> => {
    // Null marks a failure. Any other empty answer stores nothing but still counts as a success,
    // so the list on screen stays.
    const answer = await loadFresh(() => api.getTaskReminders(taskId)).catch(() => null)
    setFailed(answer === null)
    if (answer) applyReminders(answer.value)
    return answer !== null
  }, [taskId, loadFresh])

  // The callback changes with the task id, so this also loads the reminders when another task is
  // shown.
  useEffect(() => void load(), [load])
  // The effect returns what followList returns, as its cleanup.
  useEffect(() => followList('reminders', load), [load])
  // The reminder center can change reminders, too.
  const isStale = reminders !== null && countEnabled(reminders) !== task.activeReminderCount
  // Runs when the flag turns true, not after each render, so counts that still differ after a
  // reload don't cause an endless loop. With 2 enabled reminders here and 3 in the task, one load
  // is started.
  useEffect(() => {
    if (isStale) void load()
  }, [isStale, load])

  // Shows the next list before the request is sent. Meant for changes whose result is known in
  // advance, such as switching or deleting.
  const changeReminders = async (next: TaskReminder[], send: () => Promise<unknown>) => {
    // The list as it was rendered when the handler was made, for restoring it after a failure.
    const before = list
    markChanged()
    applyReminders(next)
    try {
      await send()
      // No reload is needed after a success, since the new list is already shown.
      markChanged()
    } catch (error) {
      toast.error(refusalText(error, t('tasks.toast.updateFailed')))
      // Restores the old list at once, then asks the server, because a failed request doesn't
      // prove that nothing was changed.
      applyReminders(before)
      await load()
    }
  }

  const add = async (minutes: number) => {
    try {
      const reminder = await api.createTaskReminder(taskId, minutes)
      markChanged()
      // Reads the ref, as the list of this render may lack a reminder whose answer has just
      // arrived. If 5 and 60 minutes are added together, the second answer must keep the first.
      // Removing the same id avoids a duplicate if a load was faster.
      const others = latestReminders.current.filter(({ id }) => id !== reminder.id)
      // Ordered by offset, smallest first: adding 5 to [60] gives [5, 60].
      applyReminders([...others, reminder].sort((a, b) => a.offsetMinutes - b.offsetMinutes))
      // After a failure the form stays open with its values.
      setAdding(false)
    } catch (error) {
      console.error('Failed to create reminder:', error)
      toast.error(refusalText(error, t('tasks.toast.updateFailed')))
    }
  }

  // Lets the code below treat a list that hasn't loaded as empty. The messages still check for
  // null, so that loading isn't mistaken for having no reminders.
  const list = reminders ?? []
  // Without a due day there is only a hint, since offsets need a date to count back from.
  // Reminders that are loaded are then hidden, not removed.
  return (
    <div className="space-y-1">
      <div className="flex items-center gap-2">
        <h3 className="ui-caption">{t('tasks.reminder.title')}</h3>
        <NotificationPermissionHint />
        <span className="flex-1" />
        <Button
          size="sm"
          variant="ghost"
          onClick={() => void testTaskNotification(t('tasks.reminder.title'), t('tasks.reminder.testBody'))}
        >
          {t('tasks.reminder.testNotification')}
        </Button>
      </div>
      {!taskDueDay(task) ? (
        <p className="text-quaternary text-sm">{t('tasks.reminder.needDueDate')}</p>
      ) : (
        <>
          {reminders === null && (
            <p className="text-quaternary text-sm">
              {t(hasFailed ? 'tasks.reminderCenter.loadFailed' : 'common.loading')}
            </p>
          )}
          {reminders?.length === 0 && !isAdding && (
            <p className="text-quaternary text-sm">{t('tasks.reminder.noReminders')}</p>
          )}
          <ul className="space-y-1 empty:hidden">
            {list.map((reminder) => {
              // The list stores this as 0 or 1, while the update request takes a boolean.
              const isEnabled = !!reminder.enabled
              // Compares objects, not ids, which works because the reminder comes from this very
              // list.
              const others = list.filter((one) => one !== reminder)
              const label = describeReminderOffset(reminder.offsetMinutes, t)
              return (
                <li key={reminder.id} className="flex h-7 items-center gap-2">
                  <IconButton
                    label={t(isEnabled ? 'tasks.reminder.disableReminder' : 'tasks.reminder.enableReminder')}
                    onClick={() =>
                      void changeReminders(
                        list.map((one) => (one === reminder ? { ...one, enabled: isEnabled ? 0 : 1 } : one)),
                        () => api.updateTaskReminder(reminder.id, { enabled: !isEnabled }, 'one value'),
                      )
                    }
                  >
                    {isEnabled ? <Bell /> : <BellOff />}
                  </IconButton>
                  <span className={clsx('flex-1', !isEnabled && 'text-tertiary line-through')}>{label}</span>
                  <IconButton
                    label={t('common.delete')}
                    onClick={onFirstClick(() => changeReminders(others, () => api.deleteTaskReminder(reminder.id)))}
                  >
                    <X />
                  </IconButton>
                </li>
              )
            })}
          </ul>
          {isAdding ? (
            <NewReminderForm
              existingOffsets={list.map(({ offsetMinutes }) => offsetMinutes)}
              onAdd={add}
              onCancel={() => setAdding(false)}
            />
          ) : (
            <Button size="sm" variant="ghost" icon={<Plus />} onClick={() => setAdding(true)}>
              {t('tasks.reminder.addReminder')}
            </Button>
          )}
        </>
      )}
    </div>
  )
}

/**
 * Used both for the reported count and for the check whether the list is stale. The two must count
 * alike, or each report would look like a change from elsewhere.
 */
const countEnabled = (reminders: readonly TaskReminder[]) => reminders.filter(({ enabled }) => !!enabled).length

interface NewReminderFormProps {
  existingOffsets: readonly number[]
  onAdd(minutes: number): void
  onCancel(): void
}

/**
 * Offers fixed offsets and a custom one. Offsets that the task already has are disabled in both
 * places.
 */
function NewReminderForm({ existingOffsets, onAdd, onCancel }: NewReminderFormProps) {
  const { t } = useTranslation()
  const [custom, setCustom] = useState({ days: 0, hours: 0, minutes: 10 })
  // Null means that the three values give no usable offset; the button is then disabled.
  const minutes = customOffsetMinutes(custom.days, custom.hours, custom.minutes)
  // Compared in total minutes, so a custom offset that comes to 60 is a duplicate of an existing
  // preset of 60.
  const isDuplicate = minutes !== null && existingOffsets.includes(minutes)
  return (
    <div className="space-y-2 rounded-card border border-line p-2">
      <div className="flex flex-wrap gap-1">
        {REMINDER_PRESETS.map((preset) => (
          <Button
            key={preset.minutes}
            size="sm"
            variant="outline"
            disabled={existingOffsets.includes(preset.minutes)}
            onClick={() => onAdd(preset.minutes)}
          >
            {t(preset.labelKey)}
          </Button>
        ))}
      </div>
      <div className="flex flex-wrap items-center gap-1.5 text-sm text-tertiary">
        {offsetFields.map(({ name, max, unit }) => (
          <span key={name} className="flex items-center gap-1">
            <NumberInput
              min={0}
              max={max}
              value={custom[name]}
              aria-label={t(unit)}
              onChange={(value) => setCustom({ ...custom, [name]: value })}
              className="w-14"
            />
            {t(unit)}
          </span>
        ))}
        <Button size="sm" disabled={minutes === null || isDuplicate} onClick={() => minutes !== null && onAdd(minutes)}>
          {t(isDuplicate ? 'tasks.reminder.alreadyExists' : 'tasks.reminder.addCustom')}
        </Button>
        <Button size="sm" variant="ghost" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
      </div>
    </div>
  )
}

/** Explains why notifications can't be shown. */
function NotificationPermissionHint() {
  const { t } = useTranslation()
  // Read on each render rather than kept in state, so a changed permission shows up the next time
  // this renders.
  const state = notificationState()
  if (state === 'unsupported') return <span className="text-danger text-xs">{t('tasks.reminder.noPermission')}</span>
  if (state === 'denied') return <span className="text-warning text-xs">{t('tasks.reminder.permissionDenied')}</span>
  return null
}
