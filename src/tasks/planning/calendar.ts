import type { Task } from '@/api/routes/tasks'
import { taskDueDay } from '../model/fields'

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
