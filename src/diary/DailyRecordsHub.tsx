/*
 * The page for daily records: a header with three views, a row of shortcuts, and the chosen view
 * below. One view is mounted at a time, so what has to outlive a change, such as the chosen days,
 * the journal scope and the scroll target, is held here and passed down. Changes of view go
 * through `showView`, which also stores the choice and resets what belonged to the earlier view.
 * The space and scope are read from the session at the start and again after each change of
 * workspace.
 */
import { CalendarDays, Clock, NotebookPen, Zap } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { on } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { resolveJournalScope } from '@/notes/journals/journals'
import { formatLocalDateTime } from '@/notes/journals/slashItems'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { PageHeader } from '@/shell/PageHeader'
import { useAppActions } from '@/shell/store'
import { Button } from '@/ui/Button'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { switchWorkspace } from '@/workspace/workspaces'
import { DailyJournalView } from './journal/DailyJournalView'
import { MomentsCalendar } from './moments/calendar/MomentsCalendar'
import { openNewMoment } from './moments/newMoment'
import { DiaryTimeline, type MomentPosition } from './moments/timeline/DiaryTimeline'
import { useChosenDay } from './useChosenDay'
import './journal/texts'

const viewKey = 'sorna.dailyRecords.view'
/**
 * The order is that of the switch in the header. A key is also the stored value and part of a
 * translation key, so renaming one makes stored choices fall back to the moments.
 */
const tabs = [
  { key: 'moments', icon: Zap },
  { key: 'calendar', icon: CalendarDays },
  { key: 'journal', icon: NotebookPen },
] as const

type DailyRecordsView = (typeof tabs)[number]['key']

/**
 * Pairs of a translation key and the distance from today in days.
 */
const dayShortcuts = [
  ['yesterday', -1],
  ['today', 0],
  ['tomorrow', 1],
  ['dayAfterTomorrow', 2],
] as const

export function DailyRecordsHub() {
  const { t } = useTranslation()
  // Passed as a function, so the storage is read for the first render and not again.
  const [view, setView] = useState(loadDailyRecordsView)
  const journal = useChosenDay()
  const [reloadKey, setReloadKey] = useState(0)
  // Apart from the journal's day: choosing a day in the calendar doesn't move the journal.
  const calendar = useChosenDay()
  const [workspaceId, setWorkspaceId] = useState(getCurrentWorkspace)
  const [scope, setScope] = useState(() => resolveJournalScope())
  const [scrollTarget, setScrollTarget] = useState<MomentPosition | null>(null)
  /** The user wants to write a moment, so the composer gets the focus. */
  const [shouldFocusComposer, setFocusComposer] = useState(false)
  const { setViewMode } = useAppActions()
  // The date input is invisible and ignores the pointer. The button opens its picker through this
  // ref.
  const dateField = useRef<HTMLInputElement>(null)
  // `on` returns the function that removes the listener, and the effect hands it to React as its
  // cleanup. Both values are set together, so the scope doesn't stay on the space that was left.
  useEffect(
    () =>
      on('sorna:workspace-changed', () => {
        setWorkspaceId(getCurrentWorkspace())
        setScope(resolveJournalScope())
      }),
    [],
  )

  const showView = (next: DailyRecordsView) => {
    // Just for a real change of view: choosing the current view again keeps the chosen days.
    if (next !== view) for (const { followToday } of [journal, calendar]) followToday()
    setView(next)
    // Callers that want a scroll target or the focus have to set it after `showView`, because it
    // resets both.
    setScrollTarget(null)
    setFocusComposer(false)
    writeLocalStorage(viewKey, next)
  }

  /** Opens the composer for a day. For a journal of another space, the window changes to that space first. */
  const writeMomentOn = (day: string, space = workspaceId) => {
    if (space !== workspaceId) {
      switchWorkspace(space)
      setViewMode('diary')
    }
    // The composer gets its day before the timeline is shown.
    openNewMoment(space).startForDay(day)
    showView('moments')
    // After `showView`, which sets it to false. React applies the last of the two values.
    setFocusComposer(true)
  }

  const openJournalOf = (day: string) => {
    journal.choose(day)
    setReloadKey((times) => times + 1)
    showView('journal')
  }

  const copyCurrentTime = async () => {
    const text = formatLocalDateTime()
    // If the clipboard refuses, the toast shows the time itself, so the user can still read it.
    if (await copyTextToClipboard(text)) toast.success(t('dailyRecords.copied', { text }))
    else toast.info(text)
  }

  const buttonProps = { size: 'sm', variant: 'ghost', className: 'shrink-0' } as const
  // The timeline and the calendar have the workspace id as key, so a change of space builds them
  // anew and no state of the old space stays. The journal gets the id as a prop instead and keeps
  // its state. Clearing the date input gives an empty value, which is ignored, so the journal
  // doesn't get a day without a date.
  return (
    <div data-daily-records-hub className="flex min-h-0 min-w-0 flex-1 flex-col bg-bg">
      <PageHeader
        title={t('dailyRecords.title')}
        detail={<span className="hidden @2xl:inline">{t('dailyRecords.subtitle')}</span>}
      >
        <nav
          aria-label={t('dailyRecords.views')}
          className="max-md:order-last max-md:basis-full max-md:px-2 max-md:pt-1"
        >
          <SegmentedChoice
            look="raised"
            value={view}
            options={tabs.map(({ key, icon: Icon }) => ({
              value: key,
              label: t(`dailyRecords.${key}`),
              icon: <Icon className="md:@max-md:hidden" />,
            }))}
            onChange={showView}
          />
        </nav>
      </PageHeader>
      <div className="shrink-0 border-line border-b px-4 pb-1.5 md:px-6">
        <div className="-mx-2 flex flex-wrap items-center gap-0.5 max-md:-mx-4 max-md:flex-nowrap max-md:overflow-x-auto max-md:px-2 max-md:[scrollbar-width:none]">
          <Button {...buttonProps} icon={<NotebookPen />} onClick={() => openJournalOf(dateKeyFromToday())}>
            {t('dailyRecords.todayJournal')}
          </Button>
          <Button {...buttonProps} icon={<Clock />} onClick={copyCurrentTime}>
            {t('dailyRecords.now')}
          </Button>
          <span aria-hidden className="mx-1.5 h-4 shrink-0 border-line border-l max-md:hidden" />
          {dayShortcuts.map(([key, offset]) => (
            <Button key={key} {...buttonProps} onClick={() => openJournalOf(dateKeyFromToday(offset))}>
              {t(`dailyRecords.${key}`)}
            </Button>
          ))}
          <span aria-hidden className="mx-1.5 h-4 shrink-0 border-line border-l max-xl:hidden" />
          <span className="relative shrink-0">
            <Button {...buttonProps} icon={<CalendarDays />} onClick={() => dateField.current?.showPicker()}>
              {t('dailyRecords.chooseDate')}
            </Button>
            <input
              ref={dateField}
              type="date"
              tabIndex={-1}
              aria-label={t('dailyRecords.chooseDate')}
              value={journal.day}
              onChange={(event) => event.target.value && openJournalOf(event.target.value)}
              className="pointer-events-none absolute inset-0 opacity-0"
            />
          </span>
        </div>
      </div>
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        {view === 'moments' && (
          <DiaryTimeline
            key={workspaceId}
            scrollTarget={scrollTarget}
            shouldFocusComposer={shouldFocusComposer}
            onOpenCalendar={() => showView('calendar')}
          />
        )}
        {view === 'calendar' && (
          <MomentsCalendar
            key={workspaceId}
            day={calendar.day}
            onDayChange={calendar.choose}
            onClose={() => showView('moments')}
            onWriteEntry={writeMomentOn}
            onLocateItem={(item) => {
              // First the view, then the target: `showView` would clear a target that was set
              // before it.
              showView('moments')
              setScrollTarget(item)
            }}
          />
        )}
        {view === 'journal' && (
          <DailyJournalView
            selectedDate={journal.day}
            reloadKey={reloadKey}
            onDateChange={journal.choose}
            onWriteMoment={writeMomentOn}
            journalScope={scope}
            onJournalScopeChange={setScope}
            activeWorkspaceId={workspaceId === personalWorkspace ? null : workspaceId}
          />
        )}
      </div>
    </div>
  )
}

/**
 * The stored value is looked up in `tabs` and not trusted as it is. A missing value, or one such
 * as `week` that no tab has, gives the moments.
 */
function loadDailyRecordsView(): DailyRecordsView {
  const stored = readLocalStorage(viewKey)
  return tabs.find(({ key }) => key === stored)?.key ?? 'moments'
}
