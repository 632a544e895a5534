/*
 * Shows and changes the settings of the calendar link, and offers the link for copying.
 * useCalendarFeed loads the feed when the dialog mounts and holds it, the loading state and the
 * running action. Failure and loading are decided before a missing feed, because a feed of null
 * means "not created yet" only once loading has succeeded. Each change goes through runAction,
 * which replaces the feed with the server's answer, so the link, the status and the controls
 * follow from that answer rather than from the click.
 */
import clsx from 'clsx'
import { Check, Copy } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { CalendarFeedChange } from '@/api/routes/habits'
import { getBaseUrl } from '@/api/serverAddress'
import { formatDay } from '@/lib/formatDate'
import { useCopy } from '@/platform/useCopy'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { useCalendarFeed } from './useCalendarFeed'
import '../texts'

/**
 * Each number is both the stored value and the end of a text key: 1440, a whole day, needs the
 * text `tasks.calendarFeed.alarm1440`. A new entry therefore needs its own text. The select
 * handles the numbers as strings and converts them back before sending.
 */
const alarmMinutes = [0, 5, 10, 30, 60, 1440] as const

export function CalendarFeedDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const { feed, state, action, load, runAction, create } = useCalendarFeed()
  const link = calendarLink(feed?.token, getBaseUrl(), location.origin)
  // Sends just the changed fields, for example `{ includeCompleted: true }`. The name decides
  // which control reacts: 'update' locks both checkboxes and the alarm select until the answer
  // arrives, while 'disable' only makes the disable button busy. The controls read their values
  // from the feed, so after a failure they still show the old setting.
  const update = (changes: CalendarFeedChange, name: 'update' | 'disable' = 'update') =>
    runAction(name, () => api.taskCalendarFeed.update(changes, 'one value'), 'tasks.calendarFeed.updated')

  const disable = async () => {
    const title = t('tasks.calendarFeed.disable')
    // No action is running while the question is open, so the button becomes busy only after the
    // user agrees. Declining sends nothing.
    const isAgreed = await showConfirmDialog({ title, description: t('tasks.calendarFeed.confirmDisable') })
    if (isAgreed) await update({ enabled: false }, 'disable')
  }

  const rotate = async () => {
    const title = t('tasks.calendarFeed.rotate')
    const isAgreed = await showConfirmDialog({
      title,
      description: t('tasks.calendarFeed.confirmRotate'),
      danger: true,
    })
    // The answer contains the whole feed, and its token is what calendarLink builds the new
    // addresses from.
    if (isAgreed) await runAction('rotate', () => api.taskCalendarFeed.rotateToken(), 'tasks.calendarFeed.rotated')
  }
  return (
    <Dialog
      open
      size="sm"
      onOpenChange={onClose}
      title={t('tasks.calendarFeed.title')}
      description={t('tasks.calendarFeed.description')}
    >
      {state === 'failed' ? (
        <EmptyState
          failed
          title={t('tasks.calendarFeed.error')}
          action={<Button onClick={load}>{t('tasks.reminderCenter.retry')}</Button>}
        />
      ) : state === 'loading' ? (
        <div className="grid h-40 place-items-center text-tertiary">
          <Spinner />
        </div>
      ) : !feed ? (
        <Button busy={action === 'create'} onClick={create}>
          {t('tasks.calendarFeed.enable')}
        </Button>
      ) : (
        <div className="space-y-4">
          <p className="flex items-center gap-2">
            <span aria-hidden className={clsx('size-2 rounded-full', feed.enabled ? 'bg-success' : 'bg-faint')} />
            {t(feed.enabled ? 'tasks.calendarFeed.active' : 'tasks.calendarFeed.disabled')}
            {feed.lastAccessedAt && (
              <span className="ml-auto text-sm text-tertiary">
                {`${t('tasks.calendarFeed.lastAccess')}: ${formatDay(feed.lastAccessedAt)}`}
              </span>
            )}
          </p>
          <div className="space-y-2">
            <p className="text-secondary">{t('tasks.calendarFeed.link')}</p>
            {[link, link.replace(/^https?:\/\//, 'webcal://')].map((address) => (
              <CopyableAddress key={address} address={address} />
            ))}
            <p className="text-sm text-tertiary">{t('calendarFeedHints.subscribe')}</p>
            {/localhost|127\.0\.0\.1|\[::1\]/.test(link) && (
              <p className="text-sm text-warning">{`\u26a0\ufe0f ${t('calendarFeedHints.loopback')}`}</p>
            )}
          </div>
          <div className="space-y-2.5 [&>label]:flex">
            <Checkbox
              checked={feed.includeCompleted}
              disabled={action === 'update'}
              label={t('tasks.calendarFeed.includeCompleted')}
              onCheckedChange={(includeCompleted) => void update({ includeCompleted })}
            />
            <Checkbox
              checked={feed.includeDescription}
              disabled={action === 'update'}
              label={t('tasks.calendarFeed.includeDescription')}
              onCheckedChange={(includeDescription) => void update({ includeDescription })}
            />
            <label htmlFor="calendar-alarm" className="flex items-center justify-between gap-3">
              {t('tasks.calendarFeed.defaultAlarm')}
              <Select
                id="calendar-alarm"
                value={String(feed.defaultAlarmMinutes)}
                disabled={action === 'update'}
                options={alarmMinutes.map((minutes) => ({
                  value: String(minutes),
                  label: t(`tasks.calendarFeed.alarm${minutes}`),
                }))}
                onValueChange={(value) => void update({ defaultAlarmMinutes: Number(value) })}
                className="w-44"
              />
            </label>
          </div>
          <div className="flex justify-between">
            <Button variant="outline" busy={action === 'rotate'} onClick={rotate}>
              {t('tasks.calendarFeed.rotate')}
            </Button>
            {feed.enabled ? (
              <Button variant="ghost" busy={action === 'disable'} onClick={disable}>
                {t('tasks.calendarFeed.disable')}
              </Button>
            ) : (
              <Button
                busy={action === 'enable'}
                onClick={() =>
                  void runAction(
                    'enable',
                    () => api.taskCalendarFeed.update({ enabled: true }, 'one value'),
                    'tasks.calendarFeed.enableSuccess',
                  )
                }
              >
                {t('tasks.calendarFeed.enableAgain')}
              </Button>
            )}
          </div>
          <p className="text-sm text-tertiary">{t('tasks.calendarFeed.hint')}</p>
        </div>
      )}
    </Dialog>
  )
}

/**
 * A component of its own, so that each address has its own useCopy state and the check mark
 * appears only beside the one that was copied. Focusing the field selects the whole address, which
 * leaves copying by hand possible when the button fails.
 */
function CopyableAddress({ address }: { address: string }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  const copyAddress = async () => {
    if (await copy(address)) toast.success(t('tasks.calendarFeed.copied'))
    else toast.error(t('common.copyFailed'))
  }
  return (
    <div className="flex gap-1">
      <Input
        readOnly
        value={address}
        aria-label={t('tasks.calendarFeed.link')}
        onFocus={(event) => event.target.select()}
      />
      <IconButton label={t('common.copy')} size="lg" onClick={copyAddress}>
        {isCopied ? <Check className="text-success" /> : <Copy />}
      </IconButton>
    </div>
  )
}

/** The URL from which calendar programs load the tasks; empty without a token. */
function calendarLink(token: string | undefined, baseUrl: string, origin: string): string {
  // Before loading ends, and while no feed exists, there is no token. The dialog shows the link
  // only in the branch that has a feed.
  if (!token) return ''
  // Removes a final `/api` or `/api/` from the base, because the path added here begins with
  // `/api` itself. A base of `/api` becomes empty and falls back to the origin; `/planner/api/`
  // becomes `/planner` and is resolved against the origin; a full URL keeps its own host. `href`
  // ends a bare host with a slash, which is cut so that the result has no double slash.
  return `${new URL(baseUrl.replace(/\/api\/?$/, '') || origin, origin).href.replace(/\/$/, '')}/api/calendar/ics/${token}`
}
