import { randomUUID } from 'node:crypto'
import { addDaysToDateKey, daysBetween, isDayWithinReach } from '@/lib/dateKeys'
import { taskDatePart, taskDueDay } from '@/tasks/model/fields'
import { nextRepeatDay, repeats } from '@/tasks/model/repeat'
import { serverTimestamp } from '../notes/time'
import type { Database } from '../types'
import type { StoredTask } from './storedTask'
import { hasTextQuota } from './textQuota'

/** Limits the subtasks, because they are all created while the task is completed. */
const maxSubtasks = 500

/**
 * Returns a function that creates the next task of a series after one was completed, and copies its reminders, labels,
 * files and open subtasks. It returns the new ids, the next task's first, or none if the series has ended or continued.
 */
export function createSuccessors(db: Database, insert: (row: object) => void) {
  const findSuccessor = db.prepare('SELECT 1 FROM tasks WHERE repeatGeneratedFromId = ?')
  // Ordered by depth, so that parents are created first. For repeating subtasks, only the latest is copied.
  const findSubtasks = db.prepare(
    `WITH RECURSIVE below(id) AS (
       SELECT ? UNION SELECT tasks.id FROM below JOIN tasks ON tasks.parentId = below.id
         WHERE NOT EXISTS (SELECT 1 FROM tasks AS later WHERE later.repeatGeneratedFromId = tasks.id)
       LIMIT ${maxSubtasks + 1}
     ) SELECT * FROM tasks WHERE id IN (SELECT id FROM below) AND id <> ? ORDER BY rowid`,
  )
  const copyReminder = db.prepare(
    `INSERT INTO task_reminders (id, taskId, userId, offsetMinutes, enabled)
     SELECT ?, ?, userId, offsetMinutes, enabled FROM task_reminders WHERE id = ?`,
  )
  const findReminders = db.prepare('SELECT id FROM task_reminders WHERE taskId = ?').pluck()
  const copyLabels = db.prepare('INSERT INTO task_label_uses SELECT ?, labelId FROM task_label_uses WHERE taskId = ?')
  const copyFiles = db.prepare(
    'INSERT INTO file_uses (attachmentId, taskId) SELECT attachmentId, ? FROM file_uses WHERE taskId = ?',
  )
  const notify = db.prepare(
    "INSERT INTO task_events (taskId, userId, workspaceId, eventType, occurredAt) VALUES (?, ?, ?, 'created', ?)",
  )

  function openAgain(done: StoredTask, id: string, changes: Partial<StoredTask>): void {
    const now = serverTimestamp()
    insert({
      ...done,
      status: 'todo',
      isCompleted: 0,
      completedAt: null,
      inboxAt: null,
      writtenBy: null,
      writtenAt: null,
      clientKey: null,
      createdAt: now,
      updatedAt: now,
      ...changes,
      id,
    })
    for (const reminder of findReminders.all(done.id)) copyReminder.run(randomUUID(), id, reminder)
    copyLabels.run(id, done.id)
    copyFiles.run(id, done.id)
    notify.run(id, done.userId, done.workspaceId, now)
  }

  return function succeed(done: StoredTask, today: string): string[] {
    const due = taskDueDay(done)
    if (!repeats(done) || !due || findSuccessor.get(done.id)) return []
    if (done.repeatEndCount && done.repeatNumber >= done.repeatEndCount) return []
    const nextDay = nextRepeatDay(done, due, { seriesDay: done.repeatSeriesDay ?? due, today })
    if (!nextDay || (done.repeatEndDate && nextDay > done.repeatEndDate)) return []
    const days = daysBetween(due, nextDay)
    const repeatGroupId = done.repeatGroupId ?? done.id
    db.prepare('UPDATE tasks SET repeatGroupId = ? WHERE id = ?').run(repeatGroupId, done.id)
    const subtasks = subtasksOf(done)
    const ids = new Map([done, ...subtasks].map(({ id }) => [id, randomUUID() as string]))
    const idOf = (task: StoredTask) => ids.get(task.id) as string
    openAgain(done, idOf(done), {
      dueDate: nextDay,
      dueAt: done.dueAt && `${nextDay}${done.dueAt.slice(10)}`,
      startDate: later(done.startDate, days),
      repeatGroupId,
      repeatGeneratedFromId: done.id,
      repeatNumber: done.repeatNumber + 1,
    })
    for (const subtask of subtasks) {
      openAgain(subtask, idOf(subtask), {
        parentId: ids.get(subtask.parentId ?? '') ?? idOf(done),
        dueDate: later(subtask.dueDate, days),
        dueAt: later(subtask.dueAt, days),
        startDate: later(subtask.startDate, days),
        repeatGroupId: null,
        repeatGeneratedFromId: null,
        repeatNumber: 1,
        repeatSeriesDay: later(taskDueDay(subtask), days),
      })
    }
    return [...ids.values()]
  }

  /** Completing a task never fails because of limits: subtasks that don't fit are omitted. */
  function subtasksOf(done: StoredTask): StoredTask[] {
    const subtasks = findSubtasks.all(done.id, done.id) as StoredTask[]
    const lengthOf = ({ title, description }: StoredTask) => title.length + description.length
    const length = subtasks.reduce((sum, subtask) => sum + lengthOf(subtask), 0)
    if (hasTextQuota(db, done, 'tasks', length)) return subtasks
    return subtasks.filter((subtask) => hasTextQuota(db, done, 'tasks', lengthOf(subtask)))
  }
}

function later(date: string | null, days: number): string | null {
  const day = date && addDaysToDateKey(taskDatePart(date), days)
  return day && isDayWithinReach(day) ? `${day}${date.slice(10)}` : null
}
