/*
 * Manages each user's own reminders for tasks and works out on request which notices are due.
 * Clients poll with the time of their last answer; the server gathers fired reminders, tasks that
 * have become ready and overdue tasks for the period since then. Rows found for a user are
 * filtered by current access before they are reported as due, because a reminder can outlast
 * membership in a workspace. Changes are announced through `afterCommit`, and lookups by id
 * include the user, so a foreign reminder counts as not found.
 */
import { randomUUID } from 'node:crypto'
import type { ReminderNotice, Task, TaskReminder } from '@/api/routes/tasks'
import { clamp } from '@/lib/clamp'
import { mergeChange } from '@/lib/mergeChange'
import { isoServerTime } from '@/lib/serverTime'
import { afterCommit } from '../data/db'
import { invalid, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { timeZoneOf } from '../requests/clientTime'
import { countOf, flagOf, type Input, inputOf, numberOf, textOf } from '../requests/input'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { firedReminders, overdueNotices, reminderOverview, type StoredReminder } from '../tasks/reminders'
import { createTaskStore, timeOf } from '../tasks/tasks'
import type { Principal, SignedInUser, Space } from '../types'

/** The maximum period for which missed reminders are reported. */
const maxReportedAge = 7 * 86_400_000
/**
 * 366 days, or 527,040 minutes. The limit itself is still accepted.
 */
const maxMinutes = 366 * 24 * 60

export const taskReminderRoutes: RouteFamily = (app, services) => {
  const { db, auth, transaction } = services
  const store = createTaskStore(services)
  const { access } = store
  // These names have no table prefix and so fit only queries on task_reminders alone. A join with
  // tasks would make `id` ambiguous.
  const reminderColumns = 'id, taskId, offsetMinutes, enabled, snoozedUntil'
  const findReminder = db.prepare(`SELECT ${reminderColumns} FROM task_reminders WHERE id = ? AND userId = ?`)

  const notifyOthers = (task: Pick<Task, 'id' | 'workspaceId'>, user: SignedInUser) =>
    afterCommit(db, () => services.realtime.publishReminders(task, user))

  // Lists reminders of open tasks. The condition becomes part of the SQL text, so callers pass
  // fixed text and bind their values separately, after the user's id. The selected userId is that
  // of the task, not of the reminded user, because the access check needs the task's owner.
  function listReminders(user: Principal, condition: string, values: readonly unknown[]): StoredReminder[] {
    return db
      .prepare(
        `SELECT task_reminders.id, taskId, offsetMinutes, enabled, snoozedUntil, title, dueAt, dueDate, tasks.userId,
           tasks.workspaceId
         FROM task_reminders JOIN tasks ON tasks.id = taskId
         WHERE task_reminders.userId = ? AND isCompleted = 0 AND ${condition}`,
      )
      .all(user.id, ...values) as StoredReminder[]
  }

  /** Removes tasks of workspaces that the user has left or in which tasks are disabled. */
  function onlyReadable<T extends Space>(user: Principal, rows: readonly T[]): T[] {
    // Remembers the answer for each space, so fifty tasks in two workspaces need two access
    // checks. The first row decides for all others of its space. Personal tasks are grouped by
    // their owner. A stored false is kept too, since `??` only replaces null and undefined.
    const readableSpaces = new Map<string, boolean>()
    return rows.filter(({ userId, workspaceId }) => {
      const space = workspaceId ?? userId
      const isReadable = readableSpaces.get(space) ?? access.may(user, 'read', { userId, workspaceId, node: null })
      readableSpaces.set(space, isReadable)
      return isReadable
    })
  }

  /** Calculates due reminders on request, without a timer. The client sends the returned `now` as `since` next time. */
  app.get<{ Querystring: { since?: string } }>('/task-reminders/recent', (request) => {
    const user = auth.requireUser(request)
    // Read once before the queries. It ends this period and starts the next one, so nothing falls
    // between two requests.
    const now = Date.now()
    const requestedSince = Number(request.query.since)
    // Without a usable number the period is empty and starts now. A value of 1 is raised to seven
    // days ago, and a time in the future is lowered to now.
    const since = clamp(Number.isFinite(requestedSince) ? requestedSince : now, now - maxReportedAge, now)
    const window = { since, until: now, zone: timeZoneOf(request) }
    // Overdue notices go only to the user a task belongs to, unlike reminders, which can be set on
    // tasks of others.
    const openTasks = onlyReadable(
      user,
      db
        .prepare(
          'SELECT id, title, dueAt, dueDate, userId, workspaceId FROM tasks WHERE userId = ? AND isCompleted = 0',
        )
        .all(user.id) as Pick<Task, 'id' | 'title' | 'dueAt' | 'dueDate' | 'userId' | 'workspaceId'>[],
    )
    return {
      reminders: [
        ...firedReminders(onlyReadable(user, listReminders(user, 'enabled = 1', [])), window),
        ...readyTasks(user, since),
        ...overdueNotices(openTasks, window),
      ],
      now,
    }
  })

  /** Tasks whose last blocking task was completed since then. Times are stored in whole seconds. */
  function readyTasks(user: Principal, since: number): ReminderNotice[] {
    // Groups all predecessors of a task into one row. MIN(isCompleted) = 1 holds only if every one
    // is completed, and the latest completion is the moment the task became ready: with
    // predecessors completed at 10:00 and 10:05, that is 10:05. Tasks without dependencies drop
    // out through the joins.
    const rows = db
      .prepare(
        `SELECT tasks.id, tasks.title, tasks.userId, tasks.workspaceId, MAX(before.completedAt) AS readyAt
         FROM tasks JOIN task_dependencies ON successorTaskId = tasks.id
         JOIN tasks AS before ON before.id = predecessorTaskId
         WHERE tasks.userId = ? AND tasks.isCompleted = 0
         GROUP BY tasks.id HAVING MIN(before.isCompleted) = 1 AND readyAt >= ?`,
      )
      .all(user.id, serverTimestamp(new Date(since))) as (Space & { id: string; title: string; readyAt: string })[]
    // The id contains the time, so a repeated report has the same id, while completing a
    // predecessor again later gives a new one.
    return onlyReadable(user, rows).map(({ id, title, readyAt }) => ({
      reminderId: `${id}@${readyAt}`,
      type: 'dependency_ready',
      taskTitle: title,
    }))
  }

  app.get<SpaceQuery & { Querystring: { days?: string } }>('/task-reminders/overview', (request) => {
    const user = auth.requireUser(request)
    const { workspaceId } = access.openSpace(user, request.query.workspaceId)
    // `IS` also matches NULL, which personal tasks have as their workspace. With `=` their
    // overview would be empty.
    const reminders = listReminders(user, 'tasks.workspaceId IS ?', [workspaceId])
    return reminderOverview(reminders, {
      zone: timeZoneOf(request),
      days: countOf(request.query.days, 7, 366),
    })
  })

  app.get<{ Params: { taskId: string } }>('/task-reminders/:taskId', (request) => {
    const user = auth.requireUser(request)
    const task = store.task(user, request.params.taskId, 'read')
    return db
      .prepare(`SELECT ${reminderColumns} FROM task_reminders WHERE taskId = ? AND userId = ? ORDER BY offsetMinutes`)
      .all(task.id, user.id) as TaskReminder[]
  })

  app.post<{ Params: { taskId: string } }>('/task-reminders/:taskId', (request) => {
    const user = auth.requireUser(request)
    return transaction(() => {
      const task = store.task(user, request.params.taskId, 'write')
      const offsetMinutes = offsetOf(inputOf(request.body))
      const existing = db
        .prepare(`SELECT ${reminderColumns} FROM task_reminders WHERE taskId = ? AND userId = ? AND offsetMinutes = ?`)
        .get(task.id, user.id, offsetMinutes) as TaskReminder | undefined
      // A repeated request gets the existing reminder unchanged, even a disabled one, and sends no
      // message.
      if (existing) return existing
      const id = randomUUID()
      db.prepare('INSERT INTO task_reminders (id, taskId, userId, offsetMinutes) VALUES (?, ?, ?, ?)').run(
        id,
        task.id,
        user.id,
        offsetMinutes,
      )
      notifyOthers(task, user)
      return findReminder.get(id, user.id) as TaskReminder
    })
  })

  /** Returns a reminder of the user. Reading the task is enough to change one's own reminders. */
  function requireReminder(user: Principal, id: string): { stored: TaskReminder; task: Task } {
    const stored = findReminder.get(id, user.id) as TaskReminder | undefined
    if (!stored) throw notFound()
    return { stored, task: store.task(user, stored.taskId, 'read') }
  }

  app.put<IdParams>('/task-reminders/:id', (request) => {
    const user = auth.requireUser(request)
    const input = mergeChange(inputOf(request.body))
    return transaction(() => {
      const { stored, task } = requireReminder(user, request.params.id)
      // A missing field keeps the snooze, while an empty one clears it. That is why the key is
      // checked and not its value.
      const snoozedUntil = 'snoozedUntil' in input ? snoozeTimeOf(input) : stored.snoozedUntil
      // With `??`, a flag of false or 0 still switches the reminder off; only a missing one falls
      // back to the stored value.
      db.prepare('UPDATE task_reminders SET enabled = ?, snoozedUntil = ?, offsetMinutes = ? WHERE id = ?').run(
        flagOf(input, 'enabled') ?? stored.enabled,
        snoozedUntil,
        input.offsetMinutes === undefined ? stored.offsetMinutes : offsetOf(input),
        stored.id,
      )
      notifyOthers(task, user)
      return findReminder.get(stored.id, user.id) as TaskReminder
    })
  })

  app.delete<IdParams>('/task-reminders/:id', (request) => {
    const user = auth.requireUser(request)
    // Loads the task before the deletion, since the message needs it and the reminder's row is
    // gone afterwards.
    const { stored, task } = requireReminder(user, request.params.id)
    db.prepare('DELETE FROM task_reminders WHERE id = ?').run(stored.id)
    notifyOthers(task, user)
    return { success: true }
  })
}

/**
 * Cuts fractions, so 5.9 becomes 5. Whole minutes also let the search for an existing reminder
 * compare exactly. Zero is allowed.
 */
function offsetOf(input: Input): number {
  const minutes = numberOf(input, 'offsetMinutes')
  if (minutes === undefined || minutes < 0 || minutes > maxMinutes) {
    throw invalid('This reminder is no number of minutes.', '提醒时间无效')
  }
  return Math.trunc(minutes)
}

/**
 * Empty or missing text means no snooze and skips parsing.
 */
function snoozeTimeOf(input: Input): string | null {
  const time = textOf(input, 'snoozedUntil') ? timeOf(input, 'snoozedUntil') : undefined
  return time ? isoServerTime(time) : null
}
