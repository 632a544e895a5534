/*
 * Decides which tasks a filter shows, in which order, and how their due date reads. A task must
 * satisfy each group of criteria, but within a group one matching value is enough, except for
 * labels in 'all' mode. An empty group lets every task pass, so the empty filter is inactive.
 */
import type { DueRange, TaskSmartFilter } from '@/api/routes/taskLabels'
import type { Task } from '@/api/routes/tasks'
import { matchesTaskFilter } from '../model/filter'
import { isDone } from '../model/tree'

/**
 * The project is left out because undefined means any project, while null asks for tasks without
 * one.
 */
export function emptyTaskSmartFilter(): TaskSmartFilter {
  return {
    labelIds: [],
    labelMode: 'any',
    priorities: [],
    statuses: [],
    due: 'all',
    keyword: '',
  }
}

export function countActiveFilterGroups(filter: TaskSmartFilter): number {
  return [
    filter.labelIds.length > 0,
    filter.priorities.length > 0,
    filter.statuses.length > 0,
    filter.due !== 'all',
    filter.keyword.trim() !== '',
    filter.projectId !== undefined,
  ].filter(Boolean).length
}

export const isSmartFilterActive = (filter: TaskSmartFilter) => countActiveFilterGroups(filter) > 0

export function filterTasksBySmartFilter(
  tasks: readonly Task[],
  filter: TaskSmartFilter,
  labelIdsByTask: Record<string, readonly string[]>,
  now: string,
): Task[] {
  // A blank keyword becomes '', which every text includes, so it needs no check of its own.
  const keyword = filter.keyword.trim().toLocaleLowerCase()
  const { labelIds, labelMode, priorities, statuses, projectId } = filter
  return tasks.filter((task) => {
    const labels = labelIdsByTask[task.id] ?? []
    const hasLabel = (id: string) => labels.includes(id)
    // A project id of '' counts as none. The line break between title and description prevents a
    // match made of the end of one and the start of the other.
    return (
      matchesDueRange(task, filter.due, now) &&
      (priorities.length === 0 || priorities.includes(task.priority)) &&
      (statuses.length === 0 || statuses.includes(effectiveTaskStatus(task))) &&
      (projectId === undefined || (task.projectId || null) === projectId) &&
      (labelIds.length === 0 || (labelMode === 'all' ? labelIds.every(hasLabel) : labelIds.some(hasLabel))) &&
      `${task.title}\n${task.description ?? ''}`.toLocaleLowerCase().includes(keyword)
    )
  })
}

function matchesDueRange(task: Task, range: DueRange, now: string): boolean {
  if (range === 'all') return true
  if (range === 'completed' || range === 'pending') return isDone(task) === (range === 'completed')
  return matchesTaskFilter(task, range, now)
}

const effectiveTaskStatus = (task: Task) => (isDone(task) ? 'done' : task.status || 'todo')

export function sortSmartViewTasks(tasks: readonly Task[]): Task[] {
  // Tasks without a date get a far one and so come last among equals in completion and priority.
  const due = (task: Task) => task.dueAt || task.dueDate || '9999-12-31'
  return [...tasks].sort(
    (a, b) =>
      Number(isDone(a)) - Number(isDone(b)) ||
      b.priority - a.priority ||
      due(a).localeCompare(due(b)) ||
      (a.sortOrder || 0) - (b.sortOrder || 0),
  )
}

/** Formats the due date as "2024-05-01 09:30", or "2024-05-01" without a time. '' if there is none. */
export function formatSmartViewDue({ dueAt, dueDate }: Pick<Task, 'dueAt' | 'dueDate'>): string {
  // Sixteen characters reach to the minutes, so seconds are cut off; a plain date has ten and
  // stays whole.
  return (dueAt || dueDate || '').slice(0, 16).replace('T', ' ')
}
