/*
 * Puts a bar of saved views and filter tools above a page, and swaps the page for a flat list of
 * matching tasks while the filter holds at least one criterion. The shell owns the filter, the
 * open view and the dialogs; the metadata store holds labels, views, projects and tasks and
 * carries out the writes. A click on a saved view copies its filters into the shell's state, and
 * the list filters and sorts the store's tasks by them. Opening a result clears the filter and
 * hands the task's id to the page.
 */
import clsx from 'clsx'
import { Bookmark, ChevronDown, Folder, ListPlus, SlidersHorizontal, Tag, Tags, X } from 'lucide-react'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { TaskSavedView, TaskSmartFilter } from '@/api/routes/taskLabels'
import type { Task } from '@/api/routes/tasks'
import { useNow } from '@/lib/clock'
import { showConfirmDialog, showPromptDialog } from '@/shell/feedback'
import { PageHeader } from '@/shell/PageHeader'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { useIsPhone } from '@/ui/useIsPhone'
import { VirtualRows } from '@/ui/VirtualRows'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { isDone } from '../model/tree'
import { PriorityFlag, TaskCheck } from '../rows/statusAndPriority'
import { TaskTitleView } from '../rows/TaskTitleView'
import { descriptionLine, titleText } from '../rows/titleParts'
import { useSteadyOrder } from '../rows/useSteadyOrder'
import { contrastingTextClass } from './contrastingTextClass'
import { FilterPanel } from './FilterPanel'
import { AssignLabelsDialog, LabelsDialog } from './LabelDialogs'
import {
  countActiveFilterGroups,
  emptyTaskSmartFilter,
  filterTasksBySmartFilter,
  formatSmartViewDue,
  isSmartFilterActive,
  sortSmartViewTasks,
} from './smartFilter'
import { type TaskMetadataStore, useTaskMetadata } from './useTaskMetadata'
import '../texts'

/**
 * Pixels, used both for the inline height of a row and for the layout by VirtualRows, so the two
 * stay in step. Content that needs more room doesn't stretch its row.
 */
const rowHeight = 60
/**
 * One shared array, so the steady order gets the same reference on each render while no list is
 * loaded. A literal in the call would be a new array each time.
 */
const noTasks: readonly Task[] = []

/** A bar of saved views above the task page. An active view or filter replaces the page with its results. */
export function TaskSmartViewShell({ children }: { children(initialTaskId: string | null): ReactNode }) {
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  const store = useTaskMetadata()
  // Gates the label buttons in the toolbar and the filter panel. Saving a view doesn't depend on
  // it, because views belong to the account rather than the workspace.
  const mayWrite = useMayWriteInSpace()
  const { metadata, projects, loadTasks, attempt } = store
  // The function itself is passed, so React calls it for the first render only.
  const [filter, setFilter] = useState<TaskSmartFilter>(emptyTaskSmartFilter)
  /** The open view with a snapshot of its filters, which another device may change. */
  const [openView, setOpenView] = useState<{ id: string; baseFilter: TaskSmartFilter } | null>(null)
  const [isPanelOpen, setPanelOpen] = useState(false)
  // 'labels' is the label manager, an object the assign dialog with its initial search text, ''
  // for none. With a single state, opening one dialog replaces the other.
  const [dialog, setDialog] = useState<'labels' | { assign: string } | null>(null)
  // The filter alone decides whether results are shown. A saved view without any criterion is
  // marked as open but leaves the page in place.
  const isActive = isSmartFilterActive(filter)
  // Looked up by id on each render, so a new name appears after a reload. If the view has been
  // deleted on another device this is undefined: the filter stays in effect, the title falls back
  // to the general one, and the filter can only be saved as a new view.
  const activeView = metadata.views.find(({ id }) => id === openView?.id)
  // TypeScript narrows the dialog state through this constant, which is what allows reading
  // dialog.assign further down.
  const isAssigning = dialog !== null && dialog !== 'labels'

  // The dependencies are two booleans, so editing an active filter works on the loaded list
  // without a new request. Opening or closing the assign dialog over the results does load again.
  useEffect(() => {
    if (isActive || isAssigning) void loadTasks()
  }, [isActive, isAssigning, loadTasks])

  /** The task whose details the page should open. */
  const [initialTaskId, setInitialTaskId] = useState<string | null>(null)
  // Also resets the initial task when called without an id, so a task opened earlier doesn't open
  // again. Click handlers must wrap this in a function, or the click event would arrive as the
  // task id.
  const leaveSmartView = (taskId: string | null = null) => {
    setInitialTaskId(taskId)
    setFilter(emptyTaskSmartFilter())
    setOpenView(null)
    setPanelOpen(false)
  }

  const saveView = async () => {
    const name = await showPromptDialog({ title: t('tasks.smart.saveView'), placeholder: t('tasks.smart.viewName') })
    // Covers both a cancelled prompt and a name of nothing but spaces.
    if (!name?.trim()) return
    await attempt(async () => {
      const { view } = await api.taskMetadata.createView({ name, filters: filter })
      // Stands inside the attempted work, so a failed request leaves the open view as it was. The
      // filter is the one from the moment of the click, so the base equals what was sent even if
      // the filter changes meanwhile.
      setOpenView({ id: view.id, baseFilter: filter })
    })
  }

  const updateView = async () => {
    if (!openView) return
    const { id, baseFilter } = openView
    // Sends the snapshot along with the edited filter, so the request tells what the edit started
    // from.
    const isSaved = await attempt(() => api.taskMetadata.updateView(id, filter, baseFilter))
    // The user may have opened another view during the request. Its base must not be overwritten,
    // so the saved filter becomes the new base only if the same view is still open.
    if (isSaved) setOpenView((now) => (now?.id === id ? { id, baseFilter: filter } : now))
  }

  const removeView = async ({ id, name }: TaskSavedView) => {
    const isAgreed = await showConfirmDialog({
      title: t('tasks.smart.deleteView', { name }),
      confirmText: t('common.delete'),
      danger: true,
    })
    // The order matters: the request is sent only after the user has agreed, and a failed one ends
    // here with the view still open.
    if (!isAgreed || !(await attempt(() => api.taskMetadata.deleteView(id)))) return
    // Deleting the open view also drops its filter and returns to the page; deleting another one
    // leaves the current results alone.
    if (id === openView?.id) leaveSmartView()
  }

  // Rendered in two places, in the toolbar for wide screens and in the filter panel for narrow
  // ones, with CSS hiding one of them. It is false without an active filter, which React renders
  // as nothing.
  const saveButtons = isActive && (
    <>
      {activeView && (
        <Button size="sm" variant="ghost" onClick={updateView}>
          {t('tasks.smart.updateView')}
        </Button>
      )}
      <Button size="sm" variant="ghost" onClick={saveView}>
        {t(activeView ? 'tasks.smart.saveAs' : 'tasks.smart.saveView')}
      </Button>
    </>
  )
  // False without saved views. The phone layout then drops the whole row, while the wide one puts
  // in a spacer that keeps the tools on the right.
  const viewButtons = metadata.views.length > 0 && (
    <>
      <Bookmark aria-label={t('tasks.smart.title')} className="mr-1 size-4 shrink-0 text-faint" />
      <div className="flex min-w-0 flex-1 items-center gap-1 overflow-x-auto [scrollbar-width:none]">
        {metadata.views.map((view) => (
          <span
            key={view.id}
            className={clsx(
              'ui-host flex h-7 shrink-0 items-center rounded-button pr-1 pl-2.5 font-medium text-sm',
              view.id === openView?.id ? 'bg-active text-accent-strong' : 'hover:bg-hover',
            )}
          >
            <button
              type="button"
              aria-pressed={view.id === openView?.id}
              onClick={() => {
                // The clone keeps the filter's arrays separate from those of the stored view. The
                // empty filter underneath supplies criteria that the view lacks: one stored as
                // just { keyword: 'tax' } still gets labelIds: [], whose length is read when the
                // active groups are counted.
                const baseFilter = { ...emptyTaskSmartFilter(), ...structuredClone(view.filters) }
                setFilter(baseFilter)
                // Filter and base can share one object, because changes from the panel and the
                // label dialog build a new filter instead of editing this one.
                setOpenView({ id: view.id, baseFilter })
                setPanelOpen(false)
              }}
            >
              {view.name}
            </button>
            <button
              type="button"
              aria-label={`${t('common.delete')} ${view.name}`}
              onClick={() => void removeView(view)}
              className="ui-tools ml-1 grid size-4 place-items-center rounded-full"
            >
              <X className="size-3" />
            </button>
          </span>
        ))}
      </div>
    </>
  )
  // Used in the page header on a phone and at the end of the bar elsewhere. The badge counts
  // groups of criteria, not values: three labels and one priority give 2.
  const tools = (
    <>
      <Button
        size="sm"
        variant="ghost"
        icon={<SlidersHorizontal />}
        aria-expanded={isPanelOpen}
        onClick={() => setPanelOpen(!isPanelOpen)}
        className={clsx((isPanelOpen || isActive) && 'text-accent-strong')}
      >
        <span className="max-md:sr-only">{t('tasks.smart.filter')}</span>
        {isActive && <Badge>{countActiveFilterGroups(filter)}</Badge>}
        <ChevronDown className={clsx('size-3.5 transition-transform', isPanelOpen && 'rotate-180')} />
      </Button>
      {mayWrite && (
        <>
          <IconButton label={t('tasks.smart.manageLabels')} onClick={() => setDialog('labels')}>
            <Tags />
          </IconButton>
          <IconButton
            label={t('tasks.smart.assignLabels')}
            onClick={() => setDialog({ assign: '' })}
            className="max-md:hidden"
          >
            <ListPlus />
          </IconButton>
        </>
      )}
      {isActive && (
        <>
          <span className="contents max-md:hidden">{saveButtons}</span>
          <IconButton label={t('tasks.smart.clear')} onClick={() => leaveSmartView()}>
            <X />
          </IconButton>
        </>
      )}
    </>
  )
  // The page is rendered only while no filter is active, so showing results unmounts it and its
  // local state starts afresh afterwards. This is why the task to open can be handed over as an
  // initial value.
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {isPhone ? (
        <>
          <PageHeader title={t('tasks.title')}>{tools}</PageHeader>
          {viewButtons && <div className="flex h-11 shrink-0 items-center gap-1 px-4">{viewButtons}</div>}
        </>
      ) : (
        <div className="flex h-11 shrink-0 items-center gap-1 border-line border-b pr-3 pl-4">
          {viewButtons || <span className="flex-1" />}
          {tools}
        </div>
      )}
      {isPanelOpen && (
        <FilterPanel
          filter={filter}
          labels={metadata.labels}
          projects={projects}
          onChange={(change) => setFilter((before) => ({ ...before, ...change }))}
          onManageLabels={mayWrite ? () => setDialog('labels') : undefined}
        >
          <div className="flex flex-wrap gap-1 md:hidden">
            {saveButtons}
            {mayWrite && (
              <Button size="sm" variant="ghost" onClick={() => setDialog({ assign: '' })}>
                {t('tasks.smart.assignLabels')}
              </Button>
            )}
          </div>
        </FilterPanel>
      )}
      {isActive ? (
        <SmartView
          title={activeView?.name ?? t('tasks.smart.title')}
          filter={filter}
          store={store}
          onAssign={(task) => setDialog({ assign: titleText(task.title) })}
          onOpen={({ id }) => leaveSmartView(id)}
          onClear={() => leaveSmartView()}
        />
      ) : (
        children(initialTaskId)
      )}
      {dialog === 'labels' && (
        <LabelsDialog
          store={store}
          onClose={() => setDialog(null)}
          onDeleted={(id) =>
            setFilter((before) => ({ ...before, labelIds: before.labelIds.filter((one) => one !== id) }))
          }
        />
      )}
      {isAssigning && (
        <AssignLabelsDialog
          store={store}
          search={dialog.assign}
          onManage={() => setDialog('labels')}
          onClose={() => setDialog(null)}
        />
      )}
    </div>
  )
}

/**
 * The list reports which task was clicked and leaves the reaction to the shell. Both onOpen and
 * onClear empty the filter there, which unmounts the list.
 */
interface SmartViewProps {
  title: string
  filter: TaskSmartFilter
  /**
   * Handed down rather than obtained from the hook again, since each call of the hook keeps
   * separate state and would load its own copy.
   */
  store: TaskMetadataStore
  onAssign(task: Task): void
  onOpen(task: Task): void
  onClear(): void
}

/**
 * Tasks are null during the first load, 'failed' if there is no list to show, and an array
 * otherwise. The header with its way back to the page stays visible in all three cases; the count
 * appears only with an array.
 */
function SmartView({ title, filter, store, onAssign, onOpen, onClear }: SmartViewProps) {
  const { t } = useTranslation()
  const { tasks, metadata, projects, toggle, loadTasks } = store
  // The header lies inside this element too, so it scrolls away together with the rows.
  const scroller = useRef<HTMLDivElement>(null)
  const now = useNow()
  const { hold, orderSteadily } = useSteadyOrder(Array.isArray(tasks) ? tasks : noTasks, filter)
  // Filtering comes first, so only the matches are sorted. The tasks come in through
  // orderSteadily, which is why they aren't among the dependencies themselves.
  const shownTasks = useMemo(
    () => orderSteadily((all) => sortSmartViewTasks(filterTasksBySmartFilter(all, filter, metadata.assignments, now))),
    [filter, metadata.assignments, now, orderSteadily],
  )
  return (
    <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto pb-4">
      <PageHeader
        isSubheader
        title={title}
        detail={Array.isArray(tasks) && t('tasks.visibleTaskCount', { count: shownTasks.length })}
      >
        <Button size="sm" variant="ghost" onClick={onClear}>
          {t('tasks.smart.normal')}
        </Button>
      </PageHeader>
      {tasks === null && <Spinner label={t('common.loading')} className="mx-auto my-10 size-5" />}
      {tasks === 'failed' && (
        <EmptyState
          failed
          title={t('tasks.smart.loadFailed')}
          action={
            <Button size="sm" variant="outline" onClick={loadTasks}>
              {t('tasks.reminderCenter.retry')}
            </Button>
          }
        />
      )}
      {Array.isArray(tasks) && shownTasks.length === 0 && <EmptyState title={t('tasks.smart.noResults')} />}
      <VirtualRows
        count={shownTasks.length}
        rowHeight={rowHeight}
        scroller={scroller}
        row={(index) => {
          const task = shownTasks[index]
          // An index beyond the end of the list gives an empty row instead of an error on the
          // task's fields.
          if (!task) return null
          const project = projects.find(({ id }) => id === task.projectId)
          // Goes through the label list rather than the assigned ids: the chips follow the order
          // of that list, and an assigned id without a label in it is skipped. A task without an
          // entry gets no chips.
          const labels = metadata.labels.filter(({ id }) => metadata.assignments[task.id]?.includes(id))
          const due = formatSmartViewDue(task)
          return (
            <article
              key={task.id}
              style={{ height: rowHeight }}
              className="ui-host mx-4 flex items-center gap-3 border-line border-b md:mx-6"
            >
              <TaskCheck
                task={task}
                label={titleText(task.title)}
                onToggle={() => {
                  // Must come before the toggle, which changes the list at once: a finished task
                  // sorts last and may no longer match the filter, so its row could jump away
                  // under the pointer.
                  hold()
                  void toggle(task)
                }}
              />
              <button
                type="button"
                onClick={() => onOpen(task)}
                className="min-w-0 flex-1 text-left [&>span:first-child]:line-clamp-1"
              >
                <TaskTitleView title={task.title} compact isCompleted={isDone(task)} />
                <span className="flex items-center gap-1.5 overflow-hidden whitespace-nowrap text-tertiary text-xs">
                  {project && (
                    <span className="flex items-center gap-1">
                      <Folder aria-hidden style={{ color: project.color }} className="size-3" />
                      {project.name}
                    </span>
                  )}
                  {labels.map(({ id, name, color }) => (
                    <span
                      key={id}
                      style={{ backgroundColor: color }}
                      className={clsx('rounded-full px-1.5', contrastingTextClass(color))}
                    >
                      {name}
                    </span>
                  ))}
                  {due && <span className="tabular-nums">{due}</span>}
                  <span className="truncate">{descriptionLine(task.description)}</span>
                </span>
              </button>
              <IconButton label={t('tasks.smart.assignLabels')} onClick={() => onAssign(task)} className="ui-tools">
                <Tag />
              </IconButton>
              <PriorityFlag priority={task.priority} />
            </article>
          )
        }}
      />
    </div>
  )
}
