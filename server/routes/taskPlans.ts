/*
 * Stores what a user plans to do with tasks: lists of planned and focus tasks for each date and
 * space, and time blocks reserved for single tasks. Saving a plan reads the stored lists, merges
 * the sent ones into them, writes the result and reads it back in one transaction. Blocks are
 * normalized to UTC instants before writing and then loaded through the lookup that also checks
 * ownership and access. Plans and blocks belong to one user, so reading a task is enough to plan
 * it, while its estimate is part of the task and needs write access.
 */
import { randomUUID } from 'node:crypto'
import type { DayPlan, TimeBlock } from '@/api/routes/taskPlans'
import { isSupportedTime } from '@/lib/dateKeys'
import { mergeChange } from '@/lib/mergeChange'
import { normalizeDayPlanIds } from '@/tasks/planning/myDay'
import { afterCommit } from '../data/db'
import { invalid, notFound } from '../httpError'
import { requireDay } from '../requests/clientTime'
import { type Input, inputOf, numberOf, textOf, textsOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { createSaveMerger } from '../requests/saveMerger'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { createTaskStore } from '../tasks/tasks'
import type { Principal, Resource, SignedInUser, Space } from '../types'

/**
 * Both block queries use these columns, so lists and single answers have the same fields. The id
 * carries its table name because tasks, which both queries join, has an id too.
 */
const blockFields = `task_time_blocks.id, taskId, startAt, endAt, timeZone, tasks.title AS taskTitle, tasks.isCompleted,
  tasks.estimatedMinutes`

/** Daily plans and time blocks of each user. They don't change the dates of the tasks. */
export const taskPlanRoutes: RouteFamily = (app, services) => {
  const { db, auth, access: allAccess, transaction } = services
  const store = createTaskStore(services)
  const mergeSave = createSaveMerger(db)
  const notifyOthers = ({ workspaceId }: Pick<Space, 'workspaceId'>, user: SignedInUser) =>
    afterCommit(db, () => services.realtime.publishPlans({ workspaceId }, user))

  // A personal space has no workspaceId and is looked up as 'personal', because comparing with
  // NULL by `=` would match no row.
  function readDayPlan(user: Principal, space: Resource, date: string): DayPlan {
    const row = db
      .prepare(
        'SELECT taskIds, focusTaskIds, updatedAt FROM task_day_plans WHERE userId = ? AND space = ? AND date = ?',
      )
      .get(user.id, space.workspaceId ?? 'personal', date) as Record<keyof DayPlan, string> | undefined
    // The default covers a day without a stored row, where the optional chaining passes undefined.
    const ids = (text = '[]') => parseStoredJson<string[]>(text)
    // Readable tasks are determined again on each read, since access to a planned task can end
    // after the plan was saved.
    return {
      date,
      workspaceId: space.workspaceId ?? 'personal',
      ...normalizeDayPlanIds(ids(row?.taskIds), ids(row?.focusTaskIds), filterReadable(user, space, ids(row?.taskIds))),
      updatedAt: row?.updatedAt ?? null,
    }
  }

  // Binds all ids as one JSON array, so the statement needs no placeholder per id. The returned
  // set says nothing about the order of the plan. The filter values are bound first because their
  // placeholders stand before the array.
  function filterReadable(user: Principal, space: Resource, ids: readonly string[]): Set<string> {
    const { where, values } = allAccess.rowFilter(user, space, 'read', { table: 'tasks' })
    return new Set(
      db
        .prepare(`SELECT id FROM tasks WHERE ${where} AND id IN (SELECT value FROM json_each(?))`)
        .pluck()
        .all(...values, JSON.stringify(ids)) as string[],
    )
  }

  app.get<SpaceQuery & { Querystring: { date?: string } }>('/user-preferences/task-day-plans', (request) => {
    const user = auth.requireUser(request)
    return readDayPlan(user, store.access.openSpace(user, request.query.workspaceId), requireDay(request.query.date))
  })

  app.put('/user-preferences/task-day-plans', (request) => {
    const user = auth.requireUser(request)
    const sent = inputOf(request.body)
    const space = store.access.openSpace(user, textOf(sent, 'workspaceId'))
    const date = requireDay(sent.date)
    // Reading, merging and writing share a transaction, so no other save can come between them and
    // get lost.
    return transaction(() => {
      const stored = readDayPlan(user, space, date)
      const mergeKey = `plan ${space.workspaceId ?? 'personal'} ${date}`
      const storedLists = { taskIds: stored.taskIds, focusTaskIds: stored.focusTaskIds }
      // A list that the merge result lacks keeps its stored value.
      const input = { ...storedLists, ...mergeSave(user, mergeKey, sent, storedLists) }
      const plannedIds = idsOf(input, 'taskIds')
      // The request can bring in ids that the stored plan never had, so readability is checked for
      // the merged list and not just for the stored one.
      const { taskIds, focusTaskIds } = normalizeDayPlanIds(
        plannedIds,
        idsOf(input, 'focusTaskIds'),
        filterReadable(user, space, plannedIds),
      )
      db.prepare(
        `INSERT OR REPLACE INTO task_day_plans (userId, workspaceId, date, taskIds, focusTaskIds, updatedAt)
         VALUES (?, ?, ?, ?, ?, ?)`,
      ).run(
        user.id,
        space.workspaceId,
        date,
        JSON.stringify(taskIds),
        JSON.stringify(focusTaskIds),
        new Date().toISOString(),
      )
      notifyOthers(space, user)
      return readDayPlan(user, space, date)
    })
  })

  /** Lists time blocks. One that crosses midnight belongs to both days. */
  app.get<SpaceQuery & { Querystring: { from?: string; to?: string } }>(
    '/user-preferences/task-time-blocks',
    (request) => {
      const user = auth.requireUser(request)
      const space = store.access.openSpace(user, request.query.workspaceId)
      const { where, values } = allAccess.rowFilter(user, space, 'read', { table: 'tasks' })
      // A block is listed if it overlaps the period at all. One that ends exactly at `from` or
      // starts exactly at `to` is left out. The values must follow the order of the placeholders,
      // with those of the access filter last.
      const blocks = db
        .prepare(
          `SELECT ${blockFields} FROM task_time_blocks JOIN tasks ON tasks.id = taskId
           WHERE task_time_blocks.userId = ? AND endAt > ? AND startAt < ? AND ${where} ORDER BY startAt, endAt`,
        )
        .all(user.id, instantOf(request.query, 'from'), instantOf(request.query, 'to'), ...values)
      return { blocks }
    },
  )

  // A block of another user gives the same "not found" as an unknown id. The task is loaded just
  // for its access check, which also covers blocks whose task has become unreadable since.
  function requireBlock(user: Principal, id: string) {
    const found = db
      .prepare(
        `SELECT ${blockFields} FROM task_time_blocks JOIN tasks ON tasks.id = taskId
         WHERE task_time_blocks.id = ? AND task_time_blocks.userId = ?`,
      )
      .get(id, user.id) as TimeBlock | undefined
    if (!found) throw notFound()
    store.task(user, found.taskId, 'read')
    return found
  }

  app.post('/user-preferences/task-time-blocks', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const task = store.task(user, textOf(input, 'taskId') ?? '', 'read')
    const id = randomUUID()
    db.prepare(
      'INSERT INTO task_time_blocks (id, userId, taskId, startAt, endAt, timeZone) VALUES (?, ?, ?, ?, ?, ?)',
    ).run(id, user.id, task.id, ...rangeOf(input))
    notifyOthers(task, user)
    return requireBlock(user, id)
  })

  app.put<IdParams>('/user-preferences/task-time-blocks/:id', (request) => {
    const user = auth.requireUser(request)
    // The base is taken out first, so that `sent` holds just the new values.
    const { base, ...sent } = inputOf(request.body)
    return transaction(() => {
      const stored = requireBlock(user, request.params.id)
      const [startAt, endAt, timeZone] = rangeOf(sent)
      // For example, a block from 9:00 to 10:00 becomes a start of 9:00 and a length of 3,600,000
      // ms.
      const toFormFields = (times: Input) => {
        const [from, to] = rangeOf(times)
        return { from, length: Date.parse(to) - Date.parse(from) }
      }
      // Users edit start and duration, so concurrent changes of these two are merged separately.
      const changedFields = mergeChange({
        ...toFormFields({ startAt, endAt }),
        ...(base ? { base: toFormFields(inputOf(base)) } : {}),
      })
      // Merged fields override the stored ones. If somebody has extended a block from 9:00–10:00
      // to 9:00–11:00 and the merge yields only a new start of 10:00, the stored length of two
      // hours gives 10:00–12:00.
      const { from, length } = { ...toFormFields({ ...stored }), ...changedFields }
      // Checks the combined range once more, as it can differ from both the sent and the stored
      // one. The time zone isn't merged: it comes from the request.
      const range = rangeOf({ startAt: from, endAt: new Date(Date.parse(from) + length).toISOString(), timeZone })
      db.prepare('UPDATE task_time_blocks SET startAt = ?, endAt = ?, timeZone = ? WHERE id = ?').run(
        ...range,
        stored.id,
      )
      notifyOthers(store.task(user, stored.taskId, 'read'), user)
      return requireBlock(user, stored.id)
    })
  })

  app.delete<IdParams>('/user-preferences/task-time-blocks/:id', (request) => {
    const user = auth.requireUser(request)
    const { id, taskId } = requireBlock(user, request.params.id)
    db.prepare('DELETE FROM task_time_blocks WHERE id = ?').run(id)
    notifyOthers(store.task(user, taskId, 'read'), user)
    return { success: true }
  })

  /** Sets the estimate of a task, which is shared by everybody who sees the task. */
  app.put<IdParams>('/user-preferences/task-time-blocks/tasks/:id/estimate', (request) => {
    const user = auth.requireUser(request)
    // A missing number becomes null, which is passed on as the new estimate.
    const estimatedMinutes = numberOf(inputOf(request.body), 'estimatedMinutes') ?? null
    return transaction(
      () => store.update(request, user, store.task(user, request.params.id, 'write'), { estimatedMinutes }).task,
    )
  })
}

function idsOf(input: Input, name: string): string[] {
  const ids = textsOf(input, name)
  if (ids) return ids
  throw invalid(`The field "${name}" must be a list of ids.`, `字段“${name}”必须是标识列表`)
}

/**
 * Accepts a time with any offset and returns it in UTC, so 09:00+08:00 becomes 01:00Z. This common
 * form lets times be compared and sorted as text, here and in SQL. A missing field parses to NaN.
 */
function instantOf(input: Input, name: string): string {
  const time = Date.parse(textOf(input, name) ?? '')
  if (!isSupportedTime(time)) throw invalid(`The field "${name}" is no time.`, `字段“${name}”不是有效的时间`)
  return new Date(time).toISOString()
}

/**
 * Rejects blocks of zero or negative length. The zone is cut to 100 characters, and a missing or
 * empty one becomes UTC.
 */
function rangeOf(input: Input): [startAt: string, endAt: string, timeZone: string] {
  const startAt = instantOf(input, 'startAt')
  const endAt = instantOf(input, 'endAt')
  if (endAt <= startAt) throw invalid('The end must lie after the start.', '结束时间必须晚于开始时间')
  return [startAt, endAt, textOf(input, 'timeZone')?.slice(0, 100) || 'UTC']
}
