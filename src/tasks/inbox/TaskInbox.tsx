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
import './texts'

const sources: Record<string, { icon: LucideIcon; label: TextIn<'taskInbox'> }> = {
  note: { icon: NotebookText, label: 'fromNote' },
  diary: { icon: NotebookPen, label: 'fromDiary' },
  selection: { icon: TextSelect, label: 'fromSelection' },
  global: { icon: Globe, label: 'fromAnywhere' },
}

interface TaskInboxProps extends PlanningPanelProps {
  onTaskMutated(): void
}

/** Captured tasks that are neither completed nor organized. */
export function TaskInbox(props: TaskInboxProps) {
  const { onTaskMutated, initiallyExpanded, standalone } = props
  const { t } = useTranslation()
  const { isExpanded, toggle } = useExpanded('sorna-task-inbox-expanded', props, true)
  const [items, setItems] = useState<readonly TaskInboxItem[]>([])
  /** false: the inbox was never loaded on this device, so its content is unknown. */
  const [isLoaded, setLoaded] = useState(false)
  const [isLoading, setLoading] = useState(true)
  const [busyId, setBusyId] = useState<string | null>(null)
  const { loadFresh, markChanged } = useFreshLoad()
  const mayWrite = useMayWriteInSpace()

  /** Resolves to false if the list may be outdated. */
  const load = useCallback(
    async (isForeground: boolean): Promise<boolean> => {
      if (isForeground) setLoading(true)
      let isFresh = false
      try {
        const answer = await loadFresh(listTaskInbox)
        if (!answer) return true
        setItems(answer.value.items)
        setLoaded(answer.value.isLoaded)
        isFresh = answer.value.isFresh
      } catch (error) {
        console.error('[TaskInbox] load failed', error)
        if (isForeground) toast.error(t('taskInbox.loadFailed'))
      }
      setLoading(false)
      return isFresh
    },
    [loadFresh, t],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of language must not reload the list
  useEffect(() => {
    void load(true)
    const refresh = () => {
      setItems(withPendingCaptures)
      void load(false)
    }
    const unsubscribers = [on('sorna:task-inbox-changed', refresh), followList('tasks', () => load(false))]
    window.addEventListener('focus', refresh)
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
      window.removeEventListener('focus', refresh)
    }
  }, [])

  /** Removes the entry immediately, and restores it at its position on failure. */
  const removeOptimistically = async (
    item: TaskInboxItem,
    send: () => Promise<number | undefined>,
    failureTexts: [string, TextIn<'taskInbox'>],
  ) => {
    if (busyId) return
    setBusyId(item.id)
    const position = items.indexOf(item)
    setItems((before) => before.filter(({ id }) => id !== item.id))
    markChanged()
    try {
      const count = await send()
      markChanged()
      announce('sorna:task-inbox-changed', { taskId: item.id, count })
    } catch (error) {
      markChanged()
      console.error(failureTexts[0], error)
      setItems((before) => {
        if (before.some(({ id }) => id === item.id)) return before
        return [...before.slice(0, position), item, ...before.slice(position)]
      })
      toast.error(refusalText(error, t(`taskInbox.${failureTexts[1]}`)))
    }
    setBusyId(null)
  }

  const organize = (item: TaskInboxItem) =>
    removeOptimistically(item, async () => (await deleteTaskInboxItem(item.id)).count, [
      '[TaskInbox] organize failed',
      'updateFailed',
    ])

  const complete = (item: TaskInboxItem) =>
    removeOptimistically(item, async () => {
      await api.toggleTask(item.id, true)
      const response = await deleteTaskInboxItem(item.id).catch(() => undefined)
      onTaskMutated()
      return response?.count
    }, ['[TaskInbox] complete failed', 'completeFailed'])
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
      ) : items.length === 0 && !isLoaded ? (
        <EmptyState failed title={t('taskInbox.loadFailed')} />
      ) : items.length === 0 ? (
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
            {items.map((item) => (
              <InboxRow
                key={item.id}
                item={item}
                busy={busyId === item.id || isPendingCapture(item)}
                onComplete={() => void complete(item)}
                onOrganize={() => void organize(item)}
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

const capture = () => openTaskCapture({ sourceType: 'manual' })

interface EntryProps {
  item: TaskInboxItem
  busy: boolean
  onComplete(): void
  onOrganize(): void
}

function InboxRow({ item, busy, onComplete, onOrganize }: EntryProps) {
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  // The due label and the age depend on the current time.
  useNow()
  const due = formatTaskDueLabel(item)
  const excerpt = item.captureExcerpt?.trim()
  const { icon: Icon, label } = sources[item.captureSourceType ?? ''] ?? { icon: Zap, label: 'fromAnywhere' }
  const source = item.captureSourceTitle || t(`taskInbox.${label}`)
  return (
    <li className="flex items-start gap-3 py-3">
      <span className="mt-1 grid size-4 shrink-0 place-items-center">
        {busy ? <Spinner /> : <TaskCheck task={item} label={t('taskInbox.complete')} onToggle={onComplete} />}
      </span>
      <div className="min-w-0 flex-1">
        <p className="flex flex-wrap items-center gap-x-2">
          <span className="min-w-0 font-medium text-md">
            <TaskTitleView title={item.title} compact isCompleted={false} />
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
          disabled={busy}
          title={t('taskInbox.organizeHint')}
          onClick={onFirstClick(onOrganize)}
        >
          <span className="max-md:sr-only">{t('taskInbox.organize')}</span>
        </Button>
      )}
    </li>
  )
}
