/*
 * Groups tasks by due day, handing `groupBy` undefined for a missing day.
 */
import type { Task } from '@/api/routes/tasks'
import { groupBy } from '@/lib/groupBy'
import { taskDueDay } from '../model/fields'

export const groupTasksByDay = (tasks: readonly Task[]) => groupBy(tasks, (task) => taskDueDay(task) ?? undefined)
