/*
 * Builds the contents of a day plan: it cleans up the chosen ids, suggests further tasks and puts
 * the planned ones in display order. The functions keep no state and return new arrays, so the
 * lists passed in stay untouched. Days are compared as `YYYY-MM-DD` text, whose alphabetical order
 * is also the order of time.
 */
import type { DayPlan } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import { taskDatePart, taskDueDay } from '../model/fields'
import { isTaskOverdue } from '../model/filter'
import { isDone } from '../model/tree'

const maxPlannedTasks = 200
export const maxFocusTasks = 3

export function emptyDayPlan(date: string): DayPlan {
  return { date, workspaceId: 'personal', taskIds: [], focusTaskIds: [], updatedAt: null }
}

export const isDueOn = (task: Task, day: string) => !isDone(task) && taskDueDay(task) === day

/** Removes duplicates, unplanned focus tasks, and ids missing in `existingIds` (if the tasks are loaded). */
export function normalizeDayPlanIds(
  taskIds: readonly string[],
  focusIds: readonly string[],
  existingIds?: ReadonlySet<string> | null,
): Pick<DayPlan, 'taskIds' | 'focusTaskIds'> {
  // Missing ids are removed before the cut, so they don't use up any of the 200 places.
  const planned = unique(taskIds)
    .filter((id) => !existingIds || existingIds.has(id))
    .slice(0, maxPlannedTasks)
  // Built after the cut: a focus task whose id fell off the end of the plan loses its focus too.
  const plannedSet = new Set(planned)
  return {
    taskIds: planned,
    focusTaskIds: unique(focusIds)
      .filter((id) => plannedSet.has(id))
      .slice(0, maxFocusTasks),
  }
}

const unique = (ids: readonly string[]) => [...new Set(ids.filter(Boolean))]

/** Overdue ones first, then by priority and due day. */
export function suggestMyDayTasks(tasks: readonly Task[], now: string, plannedIds: readonly string[]): Task[] {
  // `now` may be a bare day or a day with a time.
  const day = now.slice(0, 10)
  const planned = new Set(plannedIds)
  // The far date sorts tasks without a due day behind the others of equal priority.
  const dueOf = (task: Task) => taskDueDay(task) ?? '9999-12-31'
  return tasks
    .filter((task) => !planned.has(task.id) && (isTaskOverdue(task, now) || isDueOn(task, day) || startsOn(task, day)))
    .sort(
      (a, b) =>
        Number(isTaskOverdue(b, now)) - Number(isTaskOverdue(a, now)) ||
        b.priority - a.priority ||
        (dueOf(a) < dueOf(b) ? -1 : Number(dueOf(a) > dueOf(b))),
    )
}

const startsOn = (task: Task, day: string) => !isDone(task) && taskDatePart(task.startDate) === day

/** Focus tasks first, completed ones last, otherwise as planned. */
export function orderDayPlanTasks(tasks: readonly Task[], plan: Pick<DayPlan, 'taskIds' | 'focusTaskIds'>): Task[] {
  const byId = new Map(tasks.map((task) => [task.id, task]))
  const focusIds = new Set(plan.focusTaskIds)
  // Ids without a loaded task are skipped. Focus outweighs completion, so a completed focus task
  // still comes before an open task without focus. Ties keep the plan's order because the sort is
  // stable.
  return plan.taskIds
    .flatMap((id) => byId.get(id) ?? [])
    .sort((a, b) => Number(focusIds.has(b.id)) - Number(focusIds.has(a.id)) || Number(isDone(a)) - Number(isDone(b)))
}
