/*
 * Chooses what the task page shows below its header: a spinner, a load error, an empty state or
 * one of four views. The checks run from top to bottom and the first match returns, so their order
 * decides which state wins. Tasks come from list, the filter and view settings from view, and the
 * already filtered result from shownTasks, while user input goes back through actions and list.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { TaskProject } from '@/api/routes/tasks'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import { compareTasksByDue } from '../model/tree'
import { TaskEmptyState } from '../rows/TaskEmptyState'
import { planningScreens } from './planningScreens'
import { TaskRows } from './TaskRows'
import type { ShownTasks } from './useShownTasks'
import type { TaskActions } from './useTaskActions'
import type { TaskList } from './useTaskList'
import type { TaskView } from './useTaskView'
import '../texts'

interface TaskListBodyProps {
  list: TaskList
  view: TaskView
  shownTasks: ShownTasks
  actions: TaskActions
  projects: readonly TaskProject[]
  isPhone: boolean
  /** Starts the first task. Missing for users with read-only access. */
  onStart?(): void
  onAddChild(title: string, parentId: string): Promise<boolean>
}

const { TaskKanbanBoard, TaskMonthCalendar, TaskGanttView } = planningScreens

/** The listed tasks in the selected view, or an explanation if there are none. */
export function TaskListBody({
  list,
  view,
  shownTasks,
  actions,
  projects,
  isPhone,
  onStart,
  onAddChild,
}: TaskListBodyProps) {
  const { t } = useTranslation()
  const { tasks, dependencies } = list
  const { filter, viewKind, search, isSortedByDue } = view
  const { listedTasks: listed, rows, isTree } = shownTasks
  // Sorts a copy, because sort works in place and the array belongs to shownTasks. The memo keeps
  // the same array between renders until the tasks or the sort setting change.
  const ordered = useMemo(() => (isSortedByDue ? [...listed].sort(compareTasksByDue) : listed), [listed, isSortedByDue])

  // Loading and failure only take over while there is nothing to show. With tasks at hand, a
  // failed reload leaves them on screen.
  const hasNoTasks = tasks.length === 0
  if (hasNoTasks && list.state === 'loading') {
    return (
      <div className="grid flex-1 place-items-center text-tertiary">
        <Spinner label={t('common.loading')} className="size-5" />
      </div>
    )
  }
  if (hasNoTasks && list.state === 'failed') {
    return (
      <EmptyState
        failed
        title={t('tasks.loadFailed')}
        action={
          <Button size="sm" variant="outline" onClick={() => void list.reload()}>
            {t('tasks.reminderCenter.retry')}
          </Button>
        }
      />
    )
  }
  // The calendar and the timeline come before the check for an empty list, so they stay visible
  // without any listed task. The board and the list don't.
  if (viewKind === 'calendar') {
    return <TaskMonthCalendar tasks={ordered} onSelect={actions.openOrSelect} onMoveTaskDate={actions.moveToDay} />
  }
  if (viewKind === 'timeline') {
    return (
      <TaskGanttView
        tasks={ordered}
        projects={projects}
        dependencies={dependencies}
        onSelect={actions.openOrSelect}
        onUpdateTaskDateRange={(id, fields) => void list.update(id, fields, { failure: t('tasks.toast.updateFailed') })}
      />
    )
  }
  if (listed.length === 0) {
    // A search of spaces only doesn't count as a search and falls through to the explanation for
    // the filter.
    if (search.trim()) return <TaskEmptyState type="no-search" compact onAction={() => view.setSearch('')} />
    // Only suggests a first task if the space has no tasks at all.
    const title = tasks.length > 0 ? t(`tasks.empty.among.${filter}`) : undefined
    return (
      <TaskEmptyState
        type="no-tasks"
        title={title}
        description={onStart && !title ? undefined : ''}
        onAction={onStart}
      />
    )
  }
  if (viewKind === 'board') {
    return <TaskKanbanBoard tasks={ordered} onSelect={actions.openOrSelect} onStatusChange={actions.moveToStatus} />
  }
  // openId may still be the id of a task created offline, so it is translated before the rows
  // compare it with their own ids.
  return (
    <TaskRows
      rows={rows}
      isTree={isTree}
      expandedIds={view.expandedIds}
      allTasks={tasks}
      dependencies={dependencies}
      openId={view.openId && view.toServerId(view.openId)}
      toServerId={view.toServerId}
      chosenIds={view.chosenIds}
      isSortedByDue={isSortedByDue}
      isPhone={isPhone}
      onToggle={actions.toggle}
      onPress={actions.openOrSelect}
      onOpen={actions.open}
      onRemove={(id) => void actions.remove([id])}
      onExpand={view.toggleExpanded}
      onAddChild={onAddChild}
      onReorder={list.reorder}
    />
  )
}
