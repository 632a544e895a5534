import clsx from 'clsx'
import { Clock, Inbox, ListChecks, Maximize2, Minimize2 } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task, TaskFilter } from '@/api/routes/tasks'
import { PageHeader } from '@/shell/PageHeader'
import { openTaskCapture } from '@/shell/taskCapture'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { SearchField } from '@/ui/SearchField'
import { Spinner } from '@/ui/Spinner'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { parseQuickCapture, quickAddViewDefaults, toTaskCreatePatch } from '../capture/parser'
import { useNow } from '../clock'
import { TaskDetailPanel } from '../detail/TaskDetailPanel'
import { TaskInput } from '../input/TaskInput'
import { taskDueDay, taskTimePart } from '../model/fields'
import { computeTaskStats, matchesTaskFilter } from '../model/filter'
import {
  buildTaskTree,
  compareTasksByDue,
  flattenVisibleTaskTree,
  orderForTree,
  orderTasksIncompleteFirst,
  type VisibleTask,
} from '../model/tree'
import { ProjectList } from '../projects/ProjectList'
import { ProjectChip, ProjectPickerSheet } from '../projects/ProjectPickerSheet'
import { useTaskProjects } from '../projects/useTaskProjects'
import { TaskEmptyState } from '../rows/TaskEmptyState'
import { TaskTemplatesDialog } from '../templates/TaskTemplatesDialog'
import { BatchBar } from './BatchBar'
import { HabitsTab } from './HabitsTab'
import { MoreTools, NextViewKind } from './MoreTools'
import { offeredViewKinds, type TaskTab, type TaskViewKind, taskFilters } from './navigation'
import { planningScreens } from './planningScreens'
import { StatsTab } from './StatsTab'
import { TaskNavigation, TaskStrip } from './TaskNavigation'
import { TaskRows } from './TaskRows'
import { useHabits } from './useHabits'
import { useReminderCount } from './useReminderCount'
import { useTaskList } from './useTaskList'
import { useTypingKeys } from './useTypingKeys'

/** Tasks of the current space, and the screens that plan them. */
export function TaskCenterPage() {
  const { t } = useTranslation()
  const isPhone = useMediaQuery('(max-width: 767.98px)')
  const [tab, setTab] = useState<TaskTab>('tasks')
  const [filter, setFilter] = useState<TaskFilter>('all')
  const [viewKind, setViewKind] = useState<TaskViewKind>('list')
  const [search, setSearch] = useState('')
  const [openId, setOpenId] = useState<string | null>(null)
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string> | null>(null)
  const [expandedIds, setExpandedIds] = useState<ReadonlySet<string>>(new Set())
  const [isSortedByDue, setSortedByDue] = useState(false)
  const [isFullscreen, setFullscreen] = useState(false)
  const [dialog, setDialog] = useState<'templates' | 'reminders' | 'projects' | null>(null)
  const [typed, setTyped] = useState('')
  /** Changed or made here since the list was chosen: these stay in sight until then. */
  const [touchedIds, setTouchedIds] = useState<ReadonlySet<string>>(new Set())
  const input = useRef<HTMLInputElement>(null)
  const searchField = useRef<HTMLInputElement>(null)

  const projects = useTaskProjects()
  const { selectedProjectId, setSelectedProjectId } = projects
  const reminders = useReminderCount()
  /** The server's ids of what was made without it. The open panel and its text stay as they are meanwhile. */
  const [idOf, setIdOf] = useState<(id: string) => string>(() => (id: string) => id)
  const list = useTaskList(
    () => void projects.refreshCounts(),
    (next) => {
      const withNew = (ids: ReadonlySet<string>) => new Set([...ids].map(next))
      setIdOf(() => next)
      setExpandedIds(withNew)
      setTouchedIds(withNew)
      setChosenIds((ids) => ids && withNew(ids))
    },
  )
  const habits = useHabits(planningScreens.HabitRow !== undefined)

  const { tasks, dependencies } = list
  const now = useNow()
  const mayWrite = useMayWriteInSpace()
  const touch = useCallback((id: string) => setTouchedIds((known) => new Set([...known, id])), [])

  const stats = useMemo(() => computeTaskStats(tasks, now), [tasks, now])
  const listed = useMemo(() => {
    const query = search.trim().toLowerCase()
    return tasks.filter(
      (task) =>
        (matchesTaskFilter(task, filter, now) || touchedIds.has(task.id)) &&
        (!selectedProjectId || task.projectId === selectedProjectId) &&
        (!query || `${task.title}\n${task.description ?? ''}`.toLowerCase().includes(query)),
    )
  }, [tasks, filter, search, selectedProjectId, touchedIds, now])

  const isTree = filter === 'all' && viewKind === 'list' && !search.trim()
  const compareRoots = isSortedByDue ? compareTasksByDue : undefined
  const tree = useMemo(
    () => (isTree ? buildTaskTree(orderForTree(listed, compareRoots)) : []),
    [isTree, listed, compareRoots],
  )
  const rows = useMemo<VisibleTask[]>(() => {
    if (isTree) return flattenVisibleTaskTree(tree, expandedIds)
    return orderTasksIncompleteFirst(listed, compareRoots).map((task) => ({
      node: { ...task, children: [] },
      depth: 0,
      isLastChild: true,
    }))
  }, [isTree, tree, listed, expandedIds, compareRoots])

  const openTask = openId ? tasks.find(({ id }) => id === idOf(openId)) : undefined
  const isListShown = tab === 'tasks'

  function show(next: { tab?: TaskTab; filter?: TaskFilter; projectId?: string | null }) {
    setTab(next.tab ?? 'tasks')
    if (next.filter) setFilter(next.filter)
    setSelectedProjectId(next.projectId ?? null)
    setOpenId(null)
    setSearch('')
    setChosenIds(null)
    setTouchedIds(new Set())
  }

  // One press ends one of them, in this order.
  const steps = [
    { isOn: isListShown && chosenIds !== null, end: () => setChosenIds(null) },
    { isOn: isListShown && openTask !== undefined, end: () => setOpenId(null) },
    { isOn: isListShown && search !== '', end: () => setSearch('') },
    { isOn: isFullscreen, end: () => setFullscreen(false) },
  ]
  const nextStep = steps.find(({ isOn }) => isOn)
  useLayer(nextStep !== undefined, () => nextStep?.end(), 'page')
  useTypingKeys({ n: input, '/': searchField }, isListShown)

  /** Whatever is hidden by another list or a search is no longer chosen. */
  useEffect(() => {
    setChosenIds((chosen) => {
      if (!chosen) return chosen
      const shown = new Set(rows.map(({ node }) => node.id))
      const left = [...chosen].filter((id) => shown.has(id))
      return left.length === chosen.size ? chosen : new Set(left)
    })
  }, [rows])

  async function quickAdd(pictureIds: string[]): Promise<boolean> {
    const text = typed.trim()
    if (!text) return false
    // Out at once: a second Enter makes no second task, and typing goes on meanwhile.
    setTyped('')
    const parse = parseQuickCapture(text)
    const task = await list.create(
      {
        title: parse.cleanTitle || text,
        ...(selectedProjectId && { projectId: selectedProjectId }),
        ...quickAddViewDefaults(filter),
        ...toTaskCreatePatch(parse),
      },
      parse.reminderOffsets,
      pictureIds,
    )
    if (task) touch(task.id)
    else setTyped((since) => [text, since].filter(Boolean).join(' '))
    return task !== null
  }

  async function addChild(title: string, parentId: string): Promise<boolean> {
    const parse = parseQuickCapture(title)
    const projectId = tasks.find(({ id }) => id === parentId)?.projectId ?? selectedProjectId
    const task = await list.create(
      { title: parse.cleanTitle || title, parentId, ...(projectId && { projectId }), ...toTaskCreatePatch(parse) },
      parse.reminderOffsets,
    )
    if (task) touch(task.id)
    return task !== null
  }

  async function remove(ids: readonly string[]) {
    const gone = await list.remove(ids)
    if (!gone) return
    setChosenIds(null)
    setOpenId((id) => (id && gone.has(id) ? null : id))
  }

  const toggle = (id: string) => {
    touch(id)
    list.toggle(id)
  }
  const press = (task: Task) => {
    if (!chosenIds) setOpenId(task.id)
    else if (chosenIds.has(task.id)) setChosenIds(new Set([...chosenIds].filter((id) => id !== task.id)))
    else setChosenIds(new Set([...chosenIds, task.id]))
  }
  const openById = (id: string) => {
    if (!listed.some((task) => task.id === id)) show({ filter: 'all' })
    setOpenId(id)
  }
  const expand = (id: string, isExpanded = !expandedIds.has(id)) => {
    const others = [...expandedIds].filter((one) => one !== id)
    setExpandedIds(new Set(isExpanded ? [...others, id] : others))
  }
  const moveToDay = (id: string, day: string) => {
    const task = tasks.find((one) => one.id === id)
    if (!task || taskDueDay(task) === day) return
    const time = taskTimePart(task.dueAt)
    touch(id)
    void list.update(id, { dueDate: day, ...(time && { dueAt: `${day}T${time}` }) }, t('tasks.toast.updateFailed'))
  }

  const navigation = {
    tab,
    filter,
    hasProject: selectedProjectId !== null,
    stats,
    openHabits: habits.habits.filter((habit) => !habit.archivedAt && !habit.todayStatus).length,
    onFilter: (next: TaskFilter) => show({ filter: next }),
    onTab: (next: TaskTab) => show({ tab: next }),
  }
  const filterLabel = taskFilters.find(({ value }) => value === filter)?.labelKey ?? 'tasks.allTasks'
  const title = selectedProjectId
    ? (projects.projects.find(({ id }) => id === selectedProjectId)?.name ?? t('tasks.allTasks'))
    : t(filterLabel)
  const { TaskKanbanBoard, TaskMonthCalendar, TaskGanttView, TaskInbox, MyDay, TaskTimePlanner, ReminderCenter } =
    planningScreens
  const panel = { initiallyExpanded: true, standalone: true, onTaskMutated: () => void list.reload() }
  const kinds = offeredViewKinds()
  const moreTools = (
    <MoreTools
      badge={reminders.count}
      onTemplates={() => setDialog('templates')}
      onReminders={() => setDialog('reminders')}
    />
  )

  return (
    <div
      className={clsx(
        'flex min-h-0 min-w-0 flex-1 bg-bg md:@container/tasks',
        isFullscreen ? 'fixed inset-0 z-drawer' : 'relative',
      )}
    >
      <TaskNavigation {...navigation}>
        <ProjectList
          store={projects}
          isActive={({ id }) => tab === 'tasks' && id === selectedProjectId}
          onSelect={(projectId) => show({ filter: 'all', projectId })}
        />
      </TaskNavigation>
      <div className="flex min-w-0 flex-1 flex-col">
        <TaskStrip {...navigation}>
          {isListShown && (
            <>
              <ProjectChip {...projects} onPress={() => setDialog('projects')} />
              {kinds.length > 1 && <NextViewKind viewKind={viewKind} onChange={setViewKind} />}
            </>
          )}
        </TaskStrip>
        {isListShown && (
          <>
            <PageHeader
              title={title}
              detail={
                (tasks.length > 0 || list.state !== 'loading') && t('tasks.visibleTaskCount', { count: listed.length })
              }
              className="max-md:hidden"
            >
              {chosenIds ? (
                <BatchBar
                  chosenIds={chosenIds}
                  rows={rows}
                  onChoose={setChosenIds}
                  onComplete={completeChosen}
                  onDelete={remove}
                />
              ) : (
                <>
                  <Button
                    size="sm"
                    variant="ghost"
                    icon={<Inbox />}
                    title={t('tasks.quickCaptureToInbox')}
                    onClick={() => openTaskCapture({ sourceType: 'manual' })}
                  >
                    <span className="@max-2xl:sr-only">{t('tasks.quickCaptureToInbox')}</span>
                  </Button>
                  {kinds.length > 1 && (
                    <div
                      role="radiogroup"
                      aria-label={t('tasks.view')}
                      className="mx-1 flex rounded-card bg-hover p-0.5"
                    >
                      {kinds.map(({ value, labelKey, icon: Icon }) => (
                        // biome-ignore lint/a11y/useSemanticElements: a segment with an icon
                        <button
                          key={value}
                          type="button"
                          role="radio"
                          aria-checked={viewKind === value}
                          aria-label={t(labelKey)}
                          title={t(labelKey)}
                          className={clsx(
                            'flex h-6.5 items-center gap-1.5 rounded-button px-2 text-sm',
                            viewKind === value
                              ? 'bg-elevated font-medium shadow-sm'
                              : 'text-tertiary hover:text-primary',
                          )}
                          onClick={() => setViewKind(value)}
                        >
                          <Icon aria-hidden className="size-[15px]" />
                          {viewKind === value && t(labelKey)}
                        </button>
                      ))}
                    </div>
                  )}
                  <IconButton
                    label={t('tasks.sortByDueTime')}
                    pressed={isSortedByDue}
                    onClick={() => setSortedByDue(!isSortedByDue)}
                  >
                    <Clock />
                  </IconButton>
                  {mayWrite && (
                    <IconButton label={t('tasks.selectMode')} onClick={() => setChosenIds(new Set())}>
                      <ListChecks />
                    </IconButton>
                  )}
                  <IconButton
                    label={t(isFullscreen ? 'tasks.exitFullscreen' : 'tasks.enterFullscreen')}
                    onClick={() => setFullscreen(!isFullscreen)}
                  >
                    {isFullscreen ? <Minimize2 /> : <Maximize2 />}
                  </IconButton>
                </>
              )}
            </PageHeader>
            <div className="shrink-0 px-3 pb-2 md:px-6">
              <div className="flex items-center gap-2.5 pb-2">
                <SearchField
                  ref={searchField}
                  label={t('tasks.search')}
                  placeholder={t('tasks.searchPlaceholder')}
                  value={search}
                  onChange={setSearch}
                  className="flex-1"
                />
                {isPhone && !chosenIds && mayWrite && (
                  <IconButton label={t('tasks.selectMode')} onClick={() => setChosenIds(new Set())}>
                    <ListChecks />
                  </IconButton>
                )}
                {isPhone && moreTools}
              </div>
              <div className="flex flex-wrap items-start gap-2">
                {mayWrite && <TaskInput value={typed} onChange={setTyped} onSubmit={quickAdd} inputRef={input} />}
                {!isPhone && moreTools}
              </div>
            </div>
            {body()}
            {chosenIds && isPhone && (
              <footer className="flex shrink-0 flex-wrap items-center gap-1 border-line border-t bg-elevated px-3 pt-2 pb-[calc(8px+var(--safe-area-bottom,0px))]">
                <BatchBar
                  chosenIds={chosenIds}
                  rows={rows}
                  onChoose={setChosenIds}
                  onComplete={completeChosen}
                  onDelete={remove}
                />
              </footer>
            )}
          </>
        )}
        {tab !== 'tasks' && (
          <div className="min-h-0 flex-1 overflow-y-auto">
            {tab === 'inbox' && TaskInbox && <TaskInbox {...panel} />}
            {tab === 'my-day' && MyDay && <MyDay {...panel} />}
            {tab === 'planner' && TaskTimePlanner && <TaskTimePlanner {...panel} />}
            {tab === 'habits' && <HabitsTab store={habits} />}
            {tab === 'stats' && (
              <StatsTab tasks={tasks} taskStats={stats} projects={projects.projects} habits={habits} />
            )}
          </div>
        )}
      </div>
      {isListShown && openTask && (
        <TaskDetailPanel
          key={openId}
          task={openTask}
          allTasks={tasks}
          dependencies={dependencies}
          onClose={() => setOpenId(null)}
          onUpdate={(id, fields) => {
            touch(id)
            return list.update(id, fields)
          }}
          onDelete={(id) => remove([id])}
          onTasksCreated={() => void list.reload()}
          onToggle={toggle}
          onSelectTask={openById}
          onReminderCountChange={(id, count) => {
            list.setReminderCount(id, count)
            void reminders.reload()
          }}
          onCreateDependency={list.addDependency}
          onDeleteDependency={list.removeDependency}
        />
      )}
      {dialog === 'templates' && (
        <TaskTemplatesDialog
          projects={projects.projects}
          onClose={() => setDialog(null)}
          onApplied={() => {
            setDialog(null)
            void list.reload()
            void projects.refreshCounts()
          }}
        />
      )}
      {dialog === 'projects' && (
        <ProjectPickerSheet
          {...projects}
          onSelect={(projectId) => show({ filter: 'all', projectId })}
          onCreate={async (name) => {
            const project = await projects.createProject(name)
            if (project) setSelectedProjectId(project.id)
          }}
          onClose={() => setDialog(null)}
        />
      )}
      {dialog === 'reminders' && ReminderCenter && (
        <ReminderCenter
          open
          onClose={() => {
            setDialog(null)
            void reminders.reload()
          }}
          onSelectTask={openById}
        />
      )}
    </div>
  )

  function completeChosen(ids: readonly string[]) {
    setChosenIds(null)
    for (const id of ids) touch(id)
    void list.completeAll(ids)
  }

  function body() {
    // What was added meanwhile is shown all the same.
    const isWaiting = tasks.length === 0
    if (isWaiting && list.state === 'loading') {
      return (
        <div className="grid flex-1 place-items-center text-tertiary">
          <Spinner label={t('common.loading')} className="size-5" />
        </div>
      )
    }
    if (isWaiting && list.state === 'failed') {
      return (
        <EmptyState
          failed
          title={t('tasks.loadFailed')}
          action={
            <Button size="sm" variant="outline" onClick={() => list.reload()}>
              {t('tasks.reminderCenter.retry')}
            </Button>
          }
        />
      )
    }
    if (viewKind === 'calendar' && TaskMonthCalendar) {
      return <TaskMonthCalendar tasks={listed} onSelect={press} onMoveTaskDate={moveToDay} />
    }
    if (viewKind === 'timeline' && TaskGanttView) {
      return (
        <TaskGanttView
          tasks={listed}
          projects={projects.projects}
          dependencies={dependencies}
          onSelect={press}
          onUpdateTaskDateRange={(id, fields) => void list.update(id, fields, t('tasks.toast.updateFailed'))}
        />
      )
    }
    if (listed.length === 0) {
      if (search.trim()) return <TaskEmptyState type="no-search" compact onAction={() => setSearch('')} />
      return <TaskEmptyState type="no-tasks" onAction={() => input.current?.focus()} />
    }
    if (viewKind === 'board' && TaskKanbanBoard) {
      return (
        <TaskKanbanBoard
          tasks={isSortedByDue ? [...listed].sort(compareTasksByDue) : listed}
          onSelect={press}
          onStatusChange={(id, status) => {
            touch(id)
            void list.update(id, { status, isCompleted: status === 'done' ? 1 : 0 })
          }}
        />
      )
    }
    return (
      <TaskRows
        rows={rows}
        isTree={isTree}
        expandedIds={expandedIds}
        allTasks={tasks}
        dependencies={dependencies}
        openId={openTask?.id ?? null}
        idOf={idOf}
        chosenIds={chosenIds}
        isSortedByDue={isSortedByDue}
        isPhone={isPhone}
        onToggle={toggle}
        onPress={press}
        onOpen={openById}
        onRemove={(id) => remove([id])}
        onExpand={expand}
        onAddChild={addChild}
        onReorder={list.reorder}
      />
    )
  }
}
