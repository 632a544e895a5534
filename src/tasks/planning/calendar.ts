import type { Task } from '@/api/routes/tasks'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { taskDatePart, taskDueDay } from '../model/fields'
import { isDone } from '../model/tree'

/** A time of day is this device's own; a whole day is past once it is over. */
export function isPastDue(day: string, dueAt: string | null | undefined, now = new Date()): boolean {
  if (dueAt) return now.getTime() > new Date(dueAt.replace(' ', 'T')).getTime()
  return taskDatePart(day) < dateKeyFromToday(0, now)
}

export function isTaskOverdue(task: Pick<Task, 'isCompleted' | 'dueAt' | 'dueDate'>, now = new Date()): boolean {
  const day = taskDueDay(task)
  return day !== null && !isDone(task) && isPastDue(day, task.dueAt, now)
}

export function groupTasksByDay(tasks: readonly Task[]): Map<string, Task[]> {
  const days = new Map<string, Task[]>()
  for (const task of tasks) {
    const day = taskDueDay(task)
    if (!day) continue
    const others = days.get(day)
    if (others) others.push(task)
    else days.set(day, [task])
  }
  return days
}
