/*
 * Renders two menu buttons: one for the calendar link, the other for the calendar copies. The
 * first loads the feed itself, and its label, icon and click follow from the result. Dialogs are
 * opened through the shared value in openDialog.
 */
import clsx from 'clsx'
import { CalendarSync, CloudUpload } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Spinner } from '@/ui/Spinner'
import { showCalendarDialog } from './openDialog'
import { useCalendarFeed } from './useCalendarFeed'
import '../texts'

/** The menu entry; its dialog is rendered outside the menu. */
export function CalendarFeedPanel() {
  const { t } = useTranslation()
  const { feed, state, action, load, create } = useCalendarFeed()
  // Creating a link leaves `state` at 'ready', so the running action has to be checked separately.
  const isBusy = state === 'loading' || action === 'create'
  const label = {
    loading: t('tasks.calendarFeed.loading'),
    failed: `${t('tasks.calendarFeed.title')}: ${t('tasks.reminderCenter.retry')}`,
    ready: t(feed ? 'tasks.calendarFeed.title' : 'tasks.calendarFeed.enable'),
  }[state]
  // Failure comes first: the feed is also null after a failed first load, and the click would
  // otherwise create a link instead of loading again.
  const onClick = state === 'failed' ? load : feed ? () => showCalendarDialog('feed') : create
  return (
    <button type="button" disabled={isBusy} onClick={onClick} className="ui-menu-item w-full">
      {isBusy ? <Spinner /> : <CalendarSync className={clsx(feed?.enabled && 'text-accent')} />}
      {label}
    </button>
  )
}

export function CalendarExportTargetsPanel() {
  const { t } = useTranslation()
  return (
    <button type="button" onClick={() => showCalendarDialog('copies')} className="ui-menu-item w-full">
      <CloudUpload />
      {t('calendarCopies.title')}
    </button>
  )
}
