/*
 * Creates the next task of a repeating series as a copy of the completed one. The inner function
 * first checks whether the series goes on, then collects the subtasks that fit, assigns a new id
 * to each task and copies the completed one before its subtasks. Every copy goes through
 * `copyAsOpen`, which resets its state and then adds reminders, labels, files and an event. Many
 * rows are written and no transaction is opened here, so the caller has to provide one.
 */
import { randomUUID } from 'node:crypto'
import { addDaysToDateKey, daysBetween, isSupportedDay } from '@/lib/dateKeys'
import { taskDatePart, taskDueDay } from '@/tasks/model/fields'
import { isRepeating, nextRepeatDay } from '@/tasks/model/repeat'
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
export function createSuccessorFactory(db: Database, insert: (row: object) => void) {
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
  const insertEvent = db.prepare(
    "INSERT INTO task_events (taskId, userId, workspaceId, eventType, occurredAt) VALUES (?, ?, ?, 'created', ?)",
  )

  function copyAsOpen(completed: StoredTask, id: string, changes: Partial<StoredTask>): void {
    const now = serverTimestamp()
    // The order counts: `changes` may override the reset fields, but nothing overrides `id`. The
    // client key is cleared, because a lookup by key must find the task that was created with it
    // and not a copy.
    insert({
      ...completed,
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
    for (const reminder of findReminders.all(completed.id)) copyReminder.run(randomUUID(), id, reminder)
    copyLabels.run(id, completed.id)
    copyFiles.run(id, completed.id)
    insertEvent.run(id, completed.userId, completed.workspaceId, now)
  }

  return function createSuccessor(completed: StoredTask, today: string): string[] {
    const due = taskDueDay(completed)
    // A task that has a successor gets no second one, so completing it again after reopening
    // doesn't split the series.
    if (!isRepeating(completed) || !due || findSuccessor.get(completed.id)) return []
    // With an end count of 3, tasks 1 and 2 get a successor and task 3 doesn't. A count of 0 or
    // null sets no limit.
    if (completed.repeatEndCount && completed.repeatNumber >= completed.repeatEndCount) return []
    const nextDay = nextRepeatDay(completed, due, { seriesDay: completed.repeatSeriesDay ?? due, today })
    if (!nextDay || (completed.repeatEndDate && nextDay > completed.repeatEndDate)) return []
    // Subtasks move by the same distance. If the task goes from the 10th to the 17th, a subtask
    // due on the 8th becomes due on the 15th.
    const days = daysBetween(due, nextDay)
    // The first task of a series gives its id to the group, and is itself stored as a member.
    const repeatGroupId = completed.repeatGroupId ?? completed.id
    db.prepare('UPDATE tasks SET repeatGroupId = ? WHERE id = ?').run(repeatGroupId, completed.id)
    const subtasks = subtasksOf(completed)
    // A map keeps the order of insertion, so the id of the next task comes first in the result, as
    // callers expect.
    const ids = new Map([completed, ...subtasks].map(({ id }) => [id, randomUUID() as string]))
    const idOf = (task: StoredTask) => ids.get(task.id) as string
    copyAsOpen(completed, idOf(completed), {
      dueDate: nextDay,
      dueAt: completed.dueAt && `${nextDay}${completed.dueAt.slice(10)}`,
      startDate: shiftDate(completed.startDate, days),
      repeatGroupId,
      repeatGeneratedFromId: completed.id,
      repeatNumber: completed.repeatNumber + 1,
    })
    for (const subtask of subtasks) {
      // If the parent was omitted, the subtask is put directly below the new task. A repeating
      // subtask starts a series of its own, with number 1 and its shifted due day.
      copyAsOpen(subtask, idOf(subtask), {
        parentId: ids.get(subtask.parentId ?? '') ?? idOf(completed),
        dueDate: shiftDate(subtask.dueDate, days),
        dueAt: shiftDate(subtask.dueAt, days),
        startDate: shiftDate(subtask.startDate, days),
        repeatGroupId: null,
        repeatGeneratedFromId: null,
        repeatNumber: 1,
        repeatSeriesDay: shiftDate(taskDueDay(subtask), days),
      })
    }
    return [...ids.values()]
  }

  /** Completing a task never fails because of limits: subtasks that don't fit are omitted. */
  function subtasksOf(completed: StoredTask): StoredTask[] {
    // The id is bound twice: as the root of the search and to exclude the root from the result.
    // The root counts towards the query's limit, hence the one added to `maxSubtasks`.
    const subtasks = findSubtasks.all(completed.id, completed.id) as StoredTask[]
    const lengthOf = ({ title, description }: StoredTask) => title.length + description.length
    const length = subtasks.reduce((sum, subtask) => sum + lengthOf(subtask), 0)
    if (hasTextQuota(db, completed, 'tasks', length)) return subtasks
    return subtasks.filter((subtask) => hasTextQuota(db, completed, 'tasks', lengthOf(subtask)))
  }
}

/**
 * Keeps whatever follows the day: `2024-05-08T09:00` moved by 7 days becomes `2024-05-15T09:00`. A
 * day outside the supported range gives null.
 */
function shiftDate(date: string | null, days: number): string | null {
  const day = date && addDaysToDateKey(taskDatePart(date), days)
  return day && isSupportedDay(day) ? `${day}${date.slice(10)}` : null
}
