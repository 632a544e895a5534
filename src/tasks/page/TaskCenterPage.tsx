/*
 * Assembles the task area: navigation, the task list with its tools, the other tabs, the detail
 * panel and the dialogs. The hooks build on each other: projects feed the view, the view and the
 * loaded list give the shown tasks, and these feed the actions. Children receive these objects or
 * callbacks made from them, so the list, the panel and several tabs work on the same tasks. Where
 * a child reports a change that it made by itself, the page reloads the list or the reminder
 * count.
 */
import clsx from 'clsx'
import { ListChecks } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TaskFilter } from '@/api/routes/tasks'
import { useNow } from '@/lib/clock'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { SearchField } from '@/ui/SearchField'
import { useIsPhone } from '@/ui/useIsPhone'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { TaskDetailPanel } from '../detail/TaskDetailPanel'
import { TaskInput } from '../input/TaskInput'
import { computeTaskStats } from '../model/filter'
import { ProjectList } from '../projects/ProjectList'
import { ProjectChip } from '../projects/ProjectPickerSheet'
import { useTaskProjects } from '../projects/useTaskProjects'
import { BatchBar } from './BatchBar'
import { HabitsTab } from './HabitsTab'
import { MoreTools, ViewKindButton } from './MoreTools'
import { type TaskTab, taskFilters } from './navigation'
import { planningScreens } from './planningScreens'
import { StatsTab } from './StatsTab'
import { type TaskDialog, TaskDialogs } from './TaskDialogs'
import { TaskListBody } from './TaskListBody'
import { TaskListHead } from './TaskListHead'
import { TaskNavigation, TaskStrip } from './TaskNavigation'
import { useFieldShortcuts } from './useFieldShortcuts'
import { useHabits } from './useHabits'
import { useNewTasks } from './useNewTasks'
import { useReminderCount } from './useReminderCount'
import { useShownTasks } from './useShownTasks'
import { useTaskActions } from './useTaskActions'
import { useTaskList } from './useTaskList'
import { useTaskView } from './useTaskView'
import '../texts'

/**
 * Read once, when the module is evaluated, so `planningScreens` has to hold these screens by then.
 */
const { TaskInbox, MyDay, TaskTimePlanner } = planningScreens

export function TaskCenterPage({ initialTaskId = null }: { initialTaskId?: string | null }) {
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  const mayWrite = useMayWriteInSpace()
  const now = useNow()
  const [isFullscreen, setFullscreen] = useState(false)
  const [dialog, setDialog] = useState<TaskDialog | null>(null)
  const input = useRef<HTMLInputElement>(null)
  const searchField = useRef<HTMLInputElement>(null)

  const projects = useTaskProjects()
  const { selectedProjectId } = projects
  // `initialTaskId` comes from the surrounding shell and may be null.
  const view = useTaskView(projects, initialTaskId)
  const { tab, filter, viewKind, search, setSearch, openId, setOpenId, chosenIds, setChosenIds } = view
  const reminders = useReminderCount()
  // `view` has to exist before this call, because `applyServerIds` is passed on at once. The
  // callback, in contrast, uses `projects` and `reminders` only when it runs.
  const list = useTaskList(() => {
    void projects.refreshCounts()
    void reminders.reload()
  }, view.applyServerIds)
  const { tasks, dependencies } = list
  const shownTasks = useShownTasks(tasks, view, selectedProjectId, now)
  const actions = useTaskActions(list, view, shownTasks)
  const { draft, setDraft, addDraft, addChild } = useNewTasks(list, view, selectedProjectId, input)
  const habits = useHabits()
  // Tasks at hand count as loaded even while a reload is running or has failed. An empty list
  // counts only in the state 'ready', so that no zeros are shown before the answer is known.
  const areTasksLoaded = tasks.length > 0 || list.state === 'ready'
  // Based on all tasks rather than the shown ones, so a search doesn't alter the figures. `now` is
  // a dependency because time alone can change them.
  const stats = useMemo(() => computeTaskStats(tasks, now), [tasks, now])

  const isListShown = tab === 'tasks'
  // The open id may still be a local one while the list already has the task under its server id,
  // hence the translation before comparing.
  const listedTask = openId ? tasks.find(({ id }) => id === view.toServerId(openId)) : undefined
  // Another user may delete the task while it is being edited.
  const [lastOpenTask, setLastOpenTask] = useState(listedTask)
  // Setting state during rendering makes React repeat this component before it renders the
  // children. The comparison ends that: in the second pass both are the same object.
  if (listedTask && listedTask !== lastOpenTask) setLastOpenTask(listedTask)
  // The kept copy is used only if it belongs to the id that is open. If task A disappears from the
  // list while A is open, its copy stays in the panel; if B is opened and isn't listed, the result
  // is undefined instead of A.
  const openTask = listedTask ?? (openId && lastOpenTask?.id === view.toServerId(openId) ? lastOpenTask : undefined)
  // Each press of Escape or Back closes one of these, in this order.
  const layers = [
    { isOpen: isListShown && chosenIds !== null, close: () => setChosenIds(null) },
    { isOpen: isListShown && openTask !== undefined, close: () => setOpenId(null) },
    { isOpen: isListShown && search !== '', close: () => setSearch('') },
    { isOpen: isFullscreen, close: () => setFullscreen(false) },
  ]
  // Only the first open layer is registered. With tasks chosen and a search entered, the first
  // press ends the selection, and after the next render the search is the one to close.
  const topLayer = layers.find(({ isOpen }) => isOpen)
  useLayer(topLayer !== undefined, () => topLayer?.close(), 'page')
  // Bound to the list tab, because the two fields are rendered only there.
  useFieldShortcuts({ n: input, '/': searchField }, isListShown)

  // Shared by the sidebar and the strip, so both show the same figures. An undefined figure means
  // not known yet, unlike 0. A habit counts if it is neither archived nor has a status for today,
  // and only an explicit `canManage: false` excludes it: of five manageable habits, one archived
  // and two with a status leave 2.
  const navigationProps = {
    tab,
    filter,
    isProjectSelected: selectedProjectId !== null,
    stats: areTasksLoaded ? stats : undefined,
    openHabits:
      habits.state === 'ready'
        ? habits.habits.filter((habit) => habit.canManage !== false && !habit.archivedAt && !habit.todayStatus).length
        : undefined,
    onFilter: (next: TaskFilter) => view.show({ filter: next }),
    onTab: (next: TaskTab) => view.show({ tab: next }),
  }
  const filterLabel = taskFilters.find(({ value }) => value === filter)?.labelKey ?? 'tasks.allTasks'
  // A selected project that isn't among the loaded ones gets the general title instead of an empty
  // one.
  const title = selectedProjectId
    ? (projects.projects.find(({ id }) => id === selectedProjectId)?.name ?? t('tasks.allTasks'))
    : t(filterLabel)
  // Resets the filter as well, so that one chosen earlier doesn't narrow the tasks of the project.
  const showProject = (projectId: string | null) => view.show({ filter: 'all', projectId })
  // Takes the place of the store's own function in the props of `ProjectList`. The list is
  // reloaded only after the deletion has finished, since an earlier reload could still return the
  // tasks as they were before.
  const deleteProject = async (id: string) => {
    await projects.deleteProject(id)
    await list.reload()
  }
  const panelProps = { initiallyExpanded: true, standalone: true }
  // These screens work directly on the shared `list`. The inbox gets only `panelProps` and reports
  // its changes through a callback that reloads the list.
  const planProps = { ...panelProps, list, toServerId: view.toServerId }
  // One element for two places: next to the search field on phones, next to the field for new
  // tasks otherwise.
  const moreTools = (
    <MoreTools
      reminderCount={reminders.count}
      onTemplates={() => setDialog('templates')}
      onReminders={() => setDialog('reminders')}
    />
  )
  // null outside selection mode. An empty set is truthy, so the bar appears as soon as the mode
  // starts, before a task is chosen.
  const batchBar = chosenIds && (
    <BatchBar
      chosenIds={chosenIds}
      rows={shownTasks.rows}
      onChoose={setChosenIds}
      onComplete={actions.complete}
      onDelete={actions.remove}
    />
  )
  return (
    <div
      className={clsx(
        'flex min-h-0 min-w-0 flex-1 bg-bg md:@container/tasks',
        isFullscreen ? 'fixed inset-0 z-drawer' : 'relative',
      )}
    >
      <TaskNavigation {...navigationProps}>
        <ProjectList
          store={{ ...projects, deleteProject }}
          isActive={({ id }) => tab === 'tasks' && id === selectedProjectId}
          onSelect={showProject}
        />
      </TaskNavigation>
      {/* On a low or enlarged page, the list keeps its least height, and all of this scrolls. */}
      <div className="flex min-w-0 flex-1 flex-col overflow-y-auto md:@container/list">
        <TaskStrip {...navigationProps}>
          {isListShown && (
            <>
              <ProjectChip {...projects} onPress={() => setDialog('projects')} />
              <ViewKindButton viewKind={viewKind} onChange={view.setViewKind} />
            </>
          )}
        </TaskStrip>
        {isListShown && (
          <>
            <TaskListHead
              view={view}
              title={title}
              detail={areTasksLoaded && t('tasks.visibleTaskCount', { count: shownTasks.listedTasks.length })}
              isFullscreen={isFullscreen}
              onFullscreen={setFullscreen}
              batchBar={batchBar}
            />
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
                {mayWrite && <TaskInput value={draft} onChange={setDraft} onSubmit={addDraft} inputRef={input} />}
                {!isPhone && moreTools}
              </div>
            </div>
            <TaskListBody
              list={list}
              view={view}
              shownTasks={shownTasks}
              actions={actions}
              projects={projects.projects}
              isPhone={isPhone}
              onStart={mayWrite ? () => input.current?.focus() : undefined}
              onAddChild={addChild}
            />
            {isPhone && batchBar && (
              <footer className="flex shrink-0 flex-wrap items-center gap-1 border-line border-t bg-elevated px-3 pt-2 pb-[calc(8px+var(--safe-area-bottom,0px))]">
                {batchBar}
              </footer>
            )}
          </>
        )}
        {!isListShown && (
          <div className="min-h-0 flex-1 overflow-y-auto">
            {tab === 'inbox' && <TaskInbox {...panelProps} onTaskMutated={() => void list.reload()} />}
            {tab === 'my-day' && <MyDay {...planProps} />}
            {tab === 'planner' && <TaskTimePlanner {...planProps} />}
            {tab === 'habits' && <HabitsTab store={habits} />}
            {tab === 'stats' && (
              <StatsTab
                tasks={tasks}
                taskStats={areTasksLoaded ? stats : undefined}
                hasFailed={list.state === 'failed'}
                onRetry={() => void list.reload()}
                projects={projects.projects}
                habits={habits}
              />
            )}
          </div>
        )}
      </div>
      {isListShown && openTask && (
        <TaskDetailPanel
          key={openId}
          task={openTask}
          isListed={listedTask !== undefined}
          allTasks={tasks}
          dependencies={dependencies}
          onClose={() => setOpenId(null)}
          onUpdate={(id, fields, base) => {
            // Comes before the update, because the edit itself may make the task stop matching the
            // current filter or search.
            view.keepListed(id)
            return list.update(id, fields, { base })
          }}
          onDelete={(id) => void actions.remove([id])}
          onRestore={() => {
            setOpenId(null)
            // `openTask` is the value captured by this render, so its id is still available
            // although the panel has just been told to close.
            void actions.restore(openTask.id)
          }}
          onTasksCreated={() => void list.reload()}
          onToggle={actions.toggle}
          onSelectTask={actions.open}
          onReminderCountChange={(id, count) => {
            // The count of this one task is set directly, while the number on the tools button is
            // loaded again.
            list.setReminderCount(id, count)
            void reminders.reload()
          }}
          onCreateDependency={list.addDependency}
          onDeleteDependency={list.removeDependency}
        />
      )}
      <TaskDialogs
        dialog={dialog}
        projects={projects}
        onClose={() => setDialog(null)}
        onProject={showProject}
        onTemplateApplied={() => void list.reload()}
        onRemindersSeen={() => void reminders.reload()}
        onReminderChanged={(taskId) => void list.loadChanged([taskId])}
        onOpenTask={actions.open}
      />
    </div>
  )
}
