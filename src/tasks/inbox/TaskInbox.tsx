/*
 * Shows captured tasks and lets the user complete them or take them out of the inbox. `load` fills
 * `loadedItems`, on mount and again on window focus, on inbox events and when the task list
 * changes. Acting on an entry marks it in `processed` before the request is sent: it leaves
 * `items`, and with that the count, at once, while `rows` from `useSteady` can still show it
 * dimmed. `processEntry` carries out both actions and takes the mark back if the request fails.
 * Its announcement on success also reaches this panel's own listener, which reloads the list.
 */
import clsx from 'clsx'
import {
  CalendarDays,
  CheckCheck,
  FolderCheck,
  Globe,
  Inbox,
  type LucideIcon,
  NotebookPen,
  NotebookText,
  Plus,
  RefreshCw,
  TextSelect,
  Zap,
} from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { TextIn } from '@/i18n'
import { useNow } from '@/lib/clock'
import { announce, on } from '@/lib/events'
import { formatRelativeHours } from '@/lib/formatDate'
import { toast } from '@/shell/feedback'
import { openTaskCapture } from '@/shell/taskCapture'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { Spinner } from '@/ui/Spinner'
import { refusalText, useMayWriteInSpace } from '@/workspace/workspaces'
import {
  deleteTaskInboxItem,
  isPendingCapture,
  listTaskInbox,
  type TaskInboxItem,
  withPendingCaptures,
} from '../capture/inbox'
import { PanelFrame, type PlanningPanelProps, useExpanded } from '../panels/PanelFrame'
import { useFreshLoad } from '../panels/useFreshLoad'
import { formatTaskDueLabel } from '../planning/dueLabel'
import { TaskCheck } from '../rows/statusAndPriority'
import { TaskTitleView } from '../rows/TaskTitleView'
import { titleText } from '../rows/titleParts'
import { useSteady } from '../rows/useSteadyOrder'
import './texts'

/**
 * Keyed by `captureSourceType`. Each label is the end of a `taskInbox.` translation key.
 */
const sources: Record<string, { icon: LucideIcon; label: TextIn<'taskInbox'> }> = {
  note: { icon: NotebookText, label: 'fromNote' },
  diary: { icon: NotebookPen, label: 'fromDiary' },
  selection: { icon: TextSelect, label: 'fromSelection' },
  global: { icon: Globe, label: 'fromAnywhere' },
}

type EntryAction = 'complete' | 'organize'

interface TaskInboxProps extends PlanningPanelProps {
  /**
   * Called after a task was completed, but not when an entry was only organized.
   */
  onTaskMutated(): void
}

/** Captured tasks that are neither completed nor organized. */
export function TaskInbox(props: TaskInboxProps) {
  const { onTaskMutated, initiallyExpanded, standalone } = props
  const { t } = useTranslation()
  const { isExpanded, toggle } = useExpanded('sorna-task-inbox-expanded', props, true)
  // A failed load leaves these as they are, so the last known entries stay visible.
  const [loadedItems, setLoadedItems] = useState<readonly TaskInboxItem[]>([])
  /** What the user has done with entries here, by their ids. */
  const [processed, setProcessed] = useState<Readonly<Record<string, EntryAction>>>({})
  // Marks are kept after a success, so a list that still contains the entry can't bring it back.
  const items = loadedItems.filter(({ id }) => !processed[id])
  // Rows with an action can only come from here, because `items` has already lost them.
  const { steady: rows, hold, settle } = useSteady(items)
  /** false: the inbox was never loaded on this device, so its content is unknown. */
  const [isLoaded, setLoaded] = useState(false)
  const [isLoading, setLoading] = useState(true)
  const { loadFresh, markChanged } = useFreshLoad()
  const mayWrite = useMayWriteInSpace()

  /** Resolves to false if the list may be outdated. */
  const load = useCallback(
    async (isForeground: boolean): Promise<boolean> => {
      // Only the first load and the refresh button show the spinner. Other reloads leave the list
      // on screen.
      if (isForeground) setLoading(true)
      let isFresh = false
      try {
        const answer = await loadFresh(listTaskInbox)
        // Without an answer there is nothing to apply, so the state stays untouched and the list
        // isn't reported as outdated.
        if (!answer) return true
        setLoadedItems(answer.value.items)
        // Kept apart from `isFresh`: entries can be known from an earlier load and still be
        // outdated.
        setLoaded(answer.value.isLoaded)
        isFresh = answer.value.isFresh
      } catch (error) {
        console.error('[TaskInbox] load failed', error)
        // A failed reload in the background is only logged, since the user didn't ask for it.
        if (isForeground) toast.error(t('taskInbox.loadFailed'))
      }
      setLoading(false)
      return isFresh
    },
    [loadFresh, t],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of language must not reload the list
  useEffect(() => {
    // The effect runs once per mount, so the listeners are registered once and removed together in
    // the cleanup.
    void load(true)
    const refresh = () => {
      // Passed as an updater, so it works on the current entries and shows pending captures
      // without waiting for the reload below.
      setLoadedItems(withPendingCaptures)
      void load(false)
    }
    // For a pending capture the held rows are released before the refresh, or the new entry could
    // be kept back. Other changes, such as a completion in this panel, leave the rows held.
    const onInboxChange = (change?: { taskId: string }) => {
      // Users look for what they have just captured.
      if (change && isPendingCapture({ id: change.taskId })) settle()
      refresh()
    }
    // `followList` receives the promise of `load` and thereby learns whether the list is fresh;
    // the other callers ignore the result.
    const unsubscribers = [on('sorna:task-inbox-changed', onInboxChange), followList('tasks', () => load(false))]
    window.addEventListener('focus', refresh)
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
      window.removeEventListener('focus', refresh)
    }
  }, [])

  /** Counts the entry as processed immediately, and restores it on failure. */
  const processEntry = async (id: string, action: EntryAction, send: () => Promise<number | undefined>) => {
    // Comes before the mark, so that the rows are already held when the entry drops out of
    // `items`.
    hold()
    // Built from the previous marks, because several entries can be in progress at once.
    setProcessed((before) => ({ ...before, [id]: action }))
    // Repeated after the request, whether it succeeded or failed, since a list fetched before or
    // during it may not show the outcome.
    markChanged()
    try {
      const count = await send()
      markChanged()
      // `count` is what the removal returned, and undefined if it returned none.
      announce('sorna:task-inbox-changed', { taskId: id, count })
    } catch (error) {
      markChanged()
      console.error(`[TaskInbox] ${action} failed`, error)
      // Removes the mark of this entry only, which puts it back into `items`. Entries still in
      // progress keep theirs.
      setProcessed(({ [id]: _, ...others }) => others)
      toast.error(refusalText(error, t(action === 'complete' ? 'taskInbox.completeFailed' : 'taskInbox.updateFailed')))
    }
  }

  // Only removes the entry from the inbox. A failure is passed on, so `processEntry` restores the
  // entry.
  const organize = (id: string) => processEntry(id, 'organize', async () => (await deleteTaskInboxItem(id)).count)

  const complete = (id: string) =>
    processEntry(id, 'complete', async () => {
      // Comes first: if it fails, the inbox entry hasn't been touched and simply returns to the
      // list.
      await api.toggleTask(id, true)
      // The task is completed by now. Passing this failure on would bring the entry back and
      // report that completing failed, so it only costs the count.
      const response = await deleteTaskInboxItem(id).catch(() => undefined)
      onTaskMutated()
      return response?.count
    })
  // The body shows the first case that applies: spinner, failure, empty inbox, list. The empty
  // case looks at `rows`, so the hint doesn't replace a processed entry that is still shown, while
  // the badge counts `items`: 99 is written out, 100 becomes '99+'. The list gets its own scroll
  // area unless the panel is standalone or initially expanded.
  return (
    <PanelFrame
      icon={
        <>
          <Inbox />
          {items.length > 0 && (
            <span className="absolute -top-1.5 left-2.5 min-w-[15px] rounded-full bg-accent-strong px-1 text-center font-semibold text-[10px] text-inverse leading-[15px]">
              {items.length > 99 ? '99+' : items.length}
            </span>
          )}
        </>
      }
      title={t('taskInbox.title')}
      detail={items.length > 0 && `${items.length} ${t('taskInbox.remaining')}`}
      subtitle={t('taskInbox.subtitle')}
      isExpanded={isExpanded}
      standalone={standalone}
      onToggle={toggle}
      actions={
        <>
          {mayWrite && (
            <Button size="sm" variant="outline" icon={<Plus />} onClick={capture}>
              <span className="max-md:sr-only">{t('taskInbox.capture')}</span>
            </Button>
          )}
          <IconButton label={t('taskInbox.refresh')} onClick={() => void load(true)}>
            <RefreshCw />
          </IconButton>
        </>
      }
    >
      {isLoading ? (
        <div className="grid h-32 place-items-center text-tertiary">
          <Spinner />
        </div>
      ) : rows.length === 0 && !isLoaded ? (
        <EmptyState failed title={t('taskInbox.loadFailed')} />
      ) : rows.length === 0 ? (
        <button
          type="button"
          disabled={!mayWrite}
          onClick={capture}
          className="w-full border-line border-t enabled:hover:bg-hover"
        >
          <EmptyState
            icon={<CheckCheck />}
            title={t('taskInbox.empty')}
            description={mayWrite && t('taskInbox.emptyHint')}
          />
        </button>
      ) : (
        <div className="border-line border-t px-4 pb-6 md:px-6">
          <ul
            className={clsx(
              'max-w-205 divide-y divide-line',
              !(initiallyExpanded || standalone) && 'max-h-[300px] overflow-y-auto',
            )}
          >
            {rows.map((item) => (
              <InboxRow
                key={item.id}
                item={item}
                action={processed[item.id]}
                onComplete={() => void complete(item.id)}
                onOrganize={() => void organize(item.id)}
              />
            ))}
          </ul>
          {mayWrite && (
            <p className="max-w-205 border-line border-t pt-3 text-sm text-tertiary">{t('taskInbox.organizeHint')}</p>
          )}
        </div>
      )}
    </PanelFrame>
  )
}

/**
 * Shared by the button in the header and the empty inbox, so both open the same kind of capture.
 */
const capture = () => openTaskCapture({ sourceType: 'manual' })

interface EntryProps {
  item: TaskInboxItem
  /** Set once the entry was processed, until it vanishes. */
  action: EntryAction | undefined
  onComplete(): void
  onOrganize(): void
}

/**
 * Draws one entry. As soon as it has an action the whole row is inert, so a second click can't
 * send another request while the first is pending.
 */
function InboxRow({ item, action, onComplete, onOrganize }: EntryProps) {
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  // The due label and the age depend on the current time.
  useNow()
  const due = formatTaskDueLabel(item)
  // Blank text becomes '' and isn't shown. Neither is an excerpt that merely repeats the title,
  // compared both as raw text and as `titleText` gives it.
  const excerpt = item.captureExcerpt?.trim()
  // 'diary' gives the notebook icon and 'fromDiary'. A type that isn't listed, such as 'manual',
  // or a missing one falls back to the lightning icon and 'fromAnywhere'.
  const { icon: Icon, label } = sources[item.captureSourceType ?? ''] ?? { icon: Zap, label: 'fromAnywhere' }
  // The title of the source wins; an empty one counts as missing and gives way to the general
  // label.
  const source = item.captureSourceTitle || t(`taskInbox.${label}`)
  // A pending capture shows a spinner in place of its checkbox and can't be organized yet.
  const isPending = isPendingCapture(item)
  // Only completing ticks the box and marks the title. An organized entry is just dimmed.
  const isCompleted = action === 'complete'
  return (
    <li inert={!!action} className="flex items-start gap-3 py-3 inert:opacity-50">
      <span className="mt-1 grid size-4 shrink-0 place-items-center">
        {isPending ? (
          <Spinner />
        ) : (
          <TaskCheck
            task={{ isCompleted: isCompleted ? 1 : 0 }}
            label={t('taskInbox.complete')}
            onToggle={onComplete}
          />
        )}
      </span>
      <div className="min-w-0 flex-1">
        <p className="flex flex-wrap items-center gap-x-2">
          <span className="min-w-0 font-medium text-md">
            <TaskTitleView title={item.title} compact isCompleted={isCompleted} />
          </span>
          {item.priority === 3 && <span className="text-danger text-sm">{t('taskInbox.high')}</span>}
          {due && (
            <span className="flex items-center gap-1 text-sm text-tertiary">
              <CalendarDays className="size-3.5" />
              {due}
            </span>
          )}
        </p>
        {excerpt && excerpt !== titleText(item.title) && excerpt !== item.title.trim() && (
          <p className="line-clamp-2 whitespace-pre-line text-secondary">{excerpt}</p>
        )}
        <p
          title={`${t('taskInbox.source')}: ${source}`}
          className="mt-0.5 flex items-center gap-1.5 text-sm text-tertiary"
        >
          <Icon aria-hidden className="size-3.5 shrink-0" />
          <span className="truncate">{source}</span>
          <span className="shrink-0">
            · {`${t('taskInbox.captured')} ${formatRelativeHours(item.inboxAt, t('taskInbox.justNow'))}`}
          </span>
        </p>
      </div>
      {mayWrite && (
        <Button
          size="sm"
          variant="ghost"
          icon={<FolderCheck />}
          disabled={isPending}
          title={t('taskInbox.organizeHint')}
          onClick={onFirstClick(onOrganize)}
        >
          <span className="max-md:sr-only">{t('taskInbox.organize')}</span>
        </Button>
      )}
    </li>
  )
}
