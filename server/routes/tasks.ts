/*
 * Registers the HTTP routes for tasks, task projects, dependencies between tasks, and task
 * templates. A typical handler identifies the user, turns the body into checked input, finds the
 * row or space with the right it needs, and only then writes and answers. Reading and changing
 * tasks goes through one shared task store, while projects, dependencies and templates are mostly
 * handled with SQL here. Long lists and bulk work are split into portions so that other requests
 * can run in between, and each bulk portion of writes has its own transaction. Templates keep
 * their items as JSON text, which is parsed again when a template is shown or applied.
 */
import { randomUUID } from 'node:crypto'
import { setImmediate as yieldToOthers } from 'node:timers/promises'
import type { TaskActivityEvent } from '@/api/apiExtensions'
import type { Task, TaskDependency, TaskFilter, TaskProject, TaskTemplate, TaskTemplateItem } from '@/api/routes/tasks'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { groupBy } from '@/lib/groupBy'
import { mergeChange } from '@/lib/mergeChange'
import { isoServerTime } from '@/lib/serverTime'
import { wouldCreateDependencyCycle } from '@/tasks/model/dependencies'
import { computeTaskStats, matchesTaskFilter } from '@/tasks/model/filter'
import { afterCommit } from '../data/db'
import { fileIdsIn, findTaskFiles, type InheritedFiles, inheritedFilesFrom } from '../files/fileUses'
import { HttpError, invalid } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { isSameSpace } from '../notes/tree'
import { localDay, localTime, requireDay, startOfDay, timeZoneOf } from '../requests/clientTime'
import {
  anyLength,
  colorOf,
  countOf,
  type Input,
  idOf,
  inputOf,
  listOf,
  numberOf,
  requiredText,
  textOf,
  textsOf,
  wholeNumberOf,
} from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { reorder } from '../requests/reorder'
import { createSaveMerger } from '../requests/saveMerger'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { createTaskStore, timeOf } from '../tasks/tasks'
import { requireTextQuota } from '../tasks/textQuota'
import type { Principal, Right, SignedInUser, Space } from '../types'

/**
 * A row as the activity query returns it: `id` is still the numeric rowid and `createdAt` is
 * absent. The route turns the id into a string and fills `createdAt` from `occurredAt`.
 */
type StoredEvent = Omit<TaskActivityEvent, 'id' | 'createdAt'> & { id: number }

/** Number of tasks read before other requests get a turn. */
const batchSize = 50
/** Applying a template creates all of its tasks at once. */
const maxTemplateItems = 1000
/**
 * Compared with the length of the JSON text, so it counts UTF-16 units and not bytes: 4,194,304 of
 * them.
 */
const maxTemplateLength = 4 * 2 ** 20
/**
 * The filter names that a request may use. Other values fall back to 'all' instead of being
 * rejected.
 */
const filters: readonly TaskFilter[] = ['today', 'week', 'overdue', 'completed']

/**
 * The two counts are computed on each read and not stored with the project. The subqueries refer
 * to `task_projects.id`, so this list works only in a query on `task_projects` without an alias.
 */
const projectFields = `id, name, icon, color, sortOrder, createdAt, updatedAt,
  (SELECT COUNT(*) FROM tasks WHERE projectId = task_projects.id) AS taskCount,
  (SELECT COUNT(*) FROM tasks WHERE projectId = task_projects.id AND isCompleted = 1) AS completedCount`

/**
 * The store and the save merger are created once, when the routes are registered, and shared by
 * all requests. Per-request state must therefore stay inside the handlers.
 */
export const taskRoutes: RouteFamily = (app, services) => {
  const { db, auth, transaction, scheduler } = services
  const mergeSave = createSaveMerger(services.db)
  const store = createTaskStore(services)
  const { access } = store

  // All values arrive as text. `clientKeys` holds several keys separated by commas.
  interface ListQuery {
    workspaceId?: string
    filter?: string
    noteId?: string
    projectId?: string
    clientKeys?: string
  }

  app.get<{ Querystring: ListQuery }>('/tasks', async (request, reply) => {
    const user = auth.requireUser(request)
    const { workspaceId, noteId, projectId, filter, clientKeys } = request.query
    const space = access.openSpace(user, workspaceId)
    // The first 16 characters of a time such as 2024-05-01T09:30:15 end at the minute. The summary
    // route cuts its time in the same way, so both work with equal precision.
    const now = localTime(timeZoneOf(request)).slice(0, 16)
    const activeFilter = filters.find((one) => one === filter) ?? 'all'
    // Only the ids are read in one go. They fix the order of the answer, and the full tasks are
    // then loaded portion by portion.
    const ids = store
      .list<{ id: string }>(
        user,
        space,
        'tasks',
        'id',
        // The newest tasks come first, but subtasks are in the order of creation.
        'tasks.sortOrder, CASE WHEN tasks.parentId IS NULL THEN -tasks.rowid ELSE tasks.rowid END',
      )
      .map(({ id }) => id)
    // Keys after the first 100 are ignored, which limits the work that one query string can cause.
    const keys = store.clientKeysOf(user, clientKeys?.split(',').slice(0, 100) ?? [])
    // Tasks are serialized within their own portion. Collecting objects and serializing them
    // together at the end would block other requests for the whole list.
    const matchingJson: string[] = []
    for (let start = 0; start < ids.length; start += batchSize) {
      // There is no pause before the first portion, so short lists are answered without delay.
      // With 120 tasks the portions start at 0, 50 and 100, which makes two pauses.
      if (start > 0) await yieldToOthers()
      for (const task of store.getTasks(user, ids.slice(start, start + batchSize))) {
        // A missing or empty id means that this condition doesn't apply. If both ids are given, a
        // task must match both.
        const isWanted = (!noteId || task.noteId === noteId) && (!projectId || task.projectId === projectId)
        const clientKey = keys.get(task.id)
        if (isWanted && matchesTaskFilter(task, activeFilter, now)) {
          matchingJson.push(JSON.stringify(clientKey ? { ...task, clientKey } : task))
        }
      }
    }
    // The parts are already JSON, so joining them with commas inside brackets gives a valid array,
    // and no matches give `[]`. The type is set by hand because a plain string would not be sent
    // as JSON.
    return reply.type('application/json; charset=utf-8').send(`[${matchingJson.join()}]`)
  })

  app.get<SpaceQuery>('/tasks/stats/summary', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    // Loads just the three columns that the statistics use, so unlike the task list this needs no
    // portions of full tasks.
    const tasks = store.list<Parameters<typeof computeTaskStats>[0][number]>(
      user,
      space,
      'tasks',
      'isCompleted, dueDate, dueAt',
      'id',
    )
    return computeTaskStats(tasks, localTime(timeZoneOf(request)).slice(0, 16))
  })

  /** Created and completed tasks, newest first. A task completed twice on one day counts once. */
  app.get<SpaceQuery & { Querystring: { from?: string; to?: string; limit?: string } }>(
    '/tasks/stats/activity-events',
    (request): TaskActivityEvent[] => {
      const user = auth.requireUser(request)
      const { workspaceId, from, to, limit } = request.query
      const space = access.openSpace(user, workspaceId)
      const zone = timeZoneOf(request)
      // The condition is placed first in the WHERE clause, so its values must also come first when
      // the query is run, before the two time bounds.
      const { where, values } = services.access.rowFilter(user, space, 'read', { table: 'tasks' })
      // Times are compared as text. Without `to`, the upper bound '9' sorts after every year that
      // starts with a smaller digit, so nothing is cut off. The lower bound is included and the
      // upper one is not.
      const events = db
        .prepare(
          `SELECT task_events.rowid AS id, taskId, tasks.title AS taskTitle, eventType, tasks.userId, tasks.workspaceId,
             projectId, occurredAt FROM task_events JOIN tasks ON tasks.id = taskId
           WHERE ${where} AND occurredAt >= ? AND occurredAt < ? ORDER BY occurredAt DESC, task_events.rowid DESC`,
        )
        .all(...values, from ? startOfDay(from, zone) : '', to ? startOfDay(to, zone, 1) : '9') as StoredEvent[]
      // Rows come newest first, so the latest of several equal events is the one that stays. The
      // day in the key is the user's local day: completions at 23:50 and 00:10 fall on two days
      // and both count.
      const existing = new Set<string>()
      const counted = events.filter(({ taskId, eventType, occurredAt }) => {
        const key = `${taskId} ${eventType} ${localDay(zone, new Date(isoServerTime(occurredAt)))}`
        // `add` returns the set, which is truthy, so one expression both tests the key and
        // remembers it.
        return !existing.has(key) && existing.add(key)
      })
      // The limit is applied after repeats are removed. Otherwise repeated completions would use
      // up places and the answer could be too short.
      return counted.slice(0, countOf(limit, 10_000, 10_000)).map(({ id, occurredAt, ...event }) => {
        const time = isoServerTime(occurredAt)
        return { id: String(id), ...event, occurredAt: time, createdAt: time }
      })
    },
  )

  app.patch<IdParams>('/tasks/:id/completed-at', (request) => {
    const user = auth.requireUser(request)
    return transaction(() => {
      // The task is read inside the transaction, so the check for completion and the change of the
      // time see the same state.
      const task = store.task(user, request.params.id, 'write')
      const completedAt = timeOf(inputOf(request.body), 'completedAt')
      if (!completedAt) throw invalid('The time is missing.', '缺少时间')
      if (!task.isCompleted) throw invalid('This task is not completed.', '任务尚未完成')
      store.setCompletedAt(task, completedAt)
      return store.getTask(user, task.id)
    })
  })

  app.get<IdParams>('/tasks/:id', (request) => {
    const user = auth.requireUser(request)
    return store.getTask(user, store.task(user, request.params.id, 'read').id)
  })

  app.post<SpaceQuery>('/tasks', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    // A workspace in the body takes precedence over the one in the query.
    const space = access.openSpace(user, textOf(input, 'workspaceId') ?? request.query.workspaceId, 'write')
    return store.getTask(user, transaction(() => store.create(user, space, input)).id)
  })

  app.put<IdParams>('/tasks/:id', (request) => {
    const user = auth.requireUser(request)
    return transaction(() =>
      store.update(request, user, store.task(user, request.params.id, 'write'), inputOf(request.body)),
    )
  })

  /** Sets the given state. Without one, the current state is inverted. */
  app.patch<IdParams>('/tasks/:id/toggle', (request) => {
    const user = auth.requireUser(request)
    const { isCompleted } = inputOf(request.body)
    return transaction(() => {
      const task = store.task(user, request.params.id, 'write')
      // `??` inverts only if the state is missing or null. An explicit 0 or false is kept, so
      // repeating such a request doesn't flip the task back.
      return store.update(request, user, task, { isCompleted: isCompleted ?? (task.isCompleted ? 0 : 1) })
    })
  })

  /** `age`: milliseconds since the user chose to delete the task. Text that others have changed since prevents it. */
  app.delete<IdParams & { Querystring: { age?: string } }>('/tasks/:id', (request) => {
    const user = auth.requireUser(request)
    const chosenAt = timeBefore(request.query.age)
    // Deleting asks for the 'maintain' right, whereas editing asks for 'write'.
    transaction(() => store.remove(user, store.task(user, request.params.id, 'maintain'), chosenAt))
    return { success: true }
  })

  app.put('/tasks/reorder/batch', async (request) => {
    const user = auth.requireUser(request)
    // Collects the tasks whose position really changes. Tasks that keep their number are still
    // checked for the right to write, but others aren't notified about them.
    const moved: Task[] = []
    const { isJoined } = await reorder(services, user, 'tasks', inputOf(request.body), (id, sortOrder) => {
      const task = store.task(user, id, 'write')
      if (task.sortOrder !== sortOrder) moved.push(task)
      return { ...task, node: null }
    })
    // One request can move tasks of several workspaces, and each group gets its own notice. `??
    // null` puts tasks without a workspace under one key, whether the value is undefined or null.
    for (const tasks of groupBy(moved, ({ workspaceId }) => workspaceId ?? null).values()) {
      const ids = tasks.map(({ id }) => id)
      if (tasks[0]) store.notifyOthers(user, tasks[0], ids)
    }
    return { success: true, isJoined }
  })

  // Only completions can be repeated. A second deletion would fail, because the tasks are gone.
  const isCompletion = (body: unknown) => textOf(inputOf(body), 'action') === 'complete'

  app.post('/tasks/batch', { config: { skipsIdempotency: ({ body }) => isCompletion(body) } }, async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const ids = textsOf(input, 'ids')
    if (!ids) throw invalid('The tasks are missing.', '缺少任务')
    const isDeletion = textOf(input, 'action') === 'delete'
    if (!isDeletion && textOf(input, 'action') !== 'complete') throw invalid('This action is unknown.', '未知操作')
    // Only a deletion looks at `age`. For completions the time stays undefined.
    const chosenAt = isDeletion ? timeBefore(numberOf(input, 'age')) : undefined
    // Used twice: once for all ids before anything is written, and again for each task just before
    // its change.
    const find = (id: string) => store.task(user, id, isDeletion ? 'maintain' : 'write')
    // Checks rights and recent changes by others first, so that the whole request is accepted or rejected.
    await scheduler.runInPortions(user.id, ids, (batch) => batch.forEach(find))
    store.requireUnchangedByOthers(user, ids, chosenAt)
    // Other requests can run between portions, so the results of the first pass may be outdated.
    // Existence and rights are therefore checked again in the transaction that makes the change.
    await scheduler.runInPortions(user.id, ids, (batch) =>
      transaction(() => {
        for (const id of batch) {
          // A selected subtask may have been deleted together with its parent.
          if (!store.exists(id)) continue
          const task = find(id)
          if (isDeletion) store.remove(user, task, chosenAt)
          else if (!task.isCompleted) store.update(request, user, task, { isCompleted: 1 })
        }
      }),
    )
    return { success: true }
  })

  function notifyListChange(
    list: 'taskDependencies' | 'taskProjects',
    user: SignedInUser,
    { userId, workspaceId }: Space,
  ): void {
    // The dependency route calls this inside its transaction, where the change could still be
    // rolled back. Publishing is therefore left to `afterCommit` instead of happening at once.
    afterCommit(db, () => services.realtime.publishList(list, { userId, workspaceId, node: null }, user))
  }

  /** Finds a project or template and checks the user's right on its space. */
  function getRow<T>(user: Principal, table: 'task_projects' | 'task_templates', id: string, right: Right): T & Space {
    // A table name can't be a bound parameter, so it becomes part of the SQL text. The type allows
    // just two fixed names; never pass a value from a request here.
    const row = db.prepare(`SELECT * FROM ${table} WHERE id = ?`).get(id) as (T & Space) | undefined
    // A missing row is passed on as undefined. The cast in the next line relies on this call
    // throwing in that case.
    access.require(user, right, row && { ...row, node: null })
    return row as T & Space
  }

  // Checks no rights, so callers must have done that. It reads the row again after a write to get
  // fresh counts and progress.
  function readProject(id: string): TaskProject {
    return withProgress(
      db.prepare(`SELECT ${projectFields} FROM task_projects WHERE id = ?`).get(id) as Omit<TaskProject, 'progress'>,
    )
  }

  app.get<SpaceQuery>('/task-projects', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    return store
      .list<Omit<TaskProject, 'progress'>>(user, space, 'task_projects', projectFields, 'sortOrder, createdAt, id')
      .map(withProgress)
  })

  app.post<SpaceQuery>('/task-projects', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, request.query.workspaceId, 'write')
    const id = randomUUID()
    const now = serverTimestamp()
    // Sorted in descending order, so the first row has the highest number. After 4 the new project
    // gets 5, and in an empty space it gets -1 + 1 = 0.
    const last = store.list<{ sortOrder: number }>(user, space, 'task_projects', 'sortOrder', 'sortOrder DESC')[0]
    db.prepare(
      `INSERT INTO task_projects (id, userId, workspaceId, name, icon, color, sortOrder, createdAt, updatedAt)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(
      id,
      user.id,
      space.workspaceId,
      requiredText(input, 'name', 200),
      textOf(input, 'icon')?.slice(0, 32) || '📁',
      colorOf(input) ?? '#6366f1',
      (last?.sortOrder ?? -1) + 1,
      now,
      now,
    )
    notifyListChange('taskProjects', user, { userId: user.id, workspaceId: space.workspaceId })
    return readProject(id)
  })

  app.put<IdParams>('/task-projects/:id', (request) => {
    const user = auth.requireUser(request)
    const input = mergeChange(inputOf(request.body))
    const stored = getRow<TaskProject>(user, 'task_projects', request.params.id, 'write')
    // Omitted fields keep their stored values. An empty icon also keeps the old one, but a name
    // that is present must pass the check. A sort order of 2.7 is stored as 2.
    db.prepare('UPDATE task_projects SET name = ?, icon = ?, color = ?, sortOrder = ?, updatedAt = ? WHERE id = ?').run(
      input.name === undefined ? stored.name : requiredText(input, 'name', 200),
      textOf(input, 'icon')?.slice(0, 32) || stored.icon,
      colorOf(input) ?? stored.color,
      Math.trunc(numberOf(input, 'sortOrder') ?? stored.sortOrder),
      serverTimestamp(),
      stored.id,
    )
    notifyListChange('taskProjects', user, stored)
    return readProject(stored.id)
  })

  app.delete<IdParams>('/task-projects/:id', (request) => {
    const user = auth.requireUser(request)
    const stored = getRow<TaskProject>(user, 'task_projects', request.params.id, 'maintain')
    // The ids are read before the deletion, because afterwards `projectId` may no longer lead to
    // these tasks. They are needed to tell others which tasks are affected.
    const taskIds = db.prepare('SELECT id FROM tasks WHERE projectId = ?').pluck().all(stored.id) as string[]
    db.prepare('DELETE FROM task_projects WHERE id = ?').run(stored.id)
    notifyListChange('taskProjects', user, stored)
    if (taskIds.length > 0) store.notifyOthers(user, stored, taskIds)
    return { success: true }
  })

  app.get<SpaceQuery & { Querystring: { taskId?: string } }>('/task-dependencies', (request) => {
    const user = auth.requireUser(request)
    const { workspaceId, taskId } = request.query
    // With a `taskId`, the task itself provides the space and `workspaceId` is ignored.
    const space = taskId ? store.task(user, taskId, 'read') : access.openSpace(user, workspaceId)
    return listDependencies(user, space).filter(
      (edge) => !taskId || edge.predecessorTaskId === taskId || edge.successorTaskId === taskId,
    )
  })

  // Access is decided by the successor, since only that task is joined. The type is a constant in
  // the query and not a stored value, and edges come in the order of their rowids.
  function listDependencies(user: Principal, space: Space): TaskDependency[] {
    const { where, values } = services.access.rowFilter(user, space, 'read', { table: 'tasks' })
    return db
      .prepare(
        `SELECT task_dependencies.id, predecessorTaskId, successorTaskId, 'finish_to_start' AS type
         FROM task_dependencies JOIN tasks ON tasks.id = successorTaskId WHERE ${where} ORDER BY task_dependencies.rowid`,
      )
      .all(...values) as TaskDependency[]
  }

  app.post('/task-dependencies', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    // Reading the edges, checking them and inserting the new one form a single transaction.
    // Otherwise two requests could each pass the check and together close a cycle.
    return transaction((): TaskDependency => {
      const predecessor = store.task(user, textOf(input, 'predecessorTaskId') ?? '', 'write')
      const successor = store.task(user, textOf(input, 'successorTaskId') ?? '', 'write')
      // The cycle check below loads the edges of one space only. A link between spaces could be
      // part of a cycle that it can't see.
      if (!isSameSpace(predecessor, successor)) {
        throw invalid('Both tasks must be in one space.', '两个任务必须在同一空间', 'OTHER_SPACE')
      }
      const edge = { predecessorTaskId: predecessor.id, successorTaskId: successor.id }
      const edges = listDependencies(user, predecessor)
      const existing = edges.find(
        (one) => one.predecessorTaskId === edge.predecessorTaskId && one.successorTaskId === edge.successorTaskId,
      )
      // Repeating a request returns the stored edge with its original id, without a second row or
      // another notice.
      if (existing) return existing
      // If A precedes B and B precedes C, adding C before A is refused, because each task would
      // then wait for the others.
      if (wouldCreateDependencyCycle(edges, edge.predecessorTaskId, edge.successorTaskId)) {
        throw new HttpError(409, 'DEPENDENCY_CYCLE', {
          en: 'These tasks would wait for each other.',
          zh: '不能创建循环依赖',
        })
      }
      const id = randomUUID()
      // There are no column names, so the values must match the table's column order and number.
      // Adding a column to the table breaks this statement.
      db.prepare('INSERT INTO task_dependencies VALUES (?, ?, ?)').run(id, predecessor.id, successor.id)
      notifyListChange('taskDependencies', user, successor)
      return { id, ...edge, type: 'finish_to_start' }
    })
  })

  app.delete<IdParams>('/task-dependencies/:id', (request) => {
    const user = auth.requireUser(request)
    // A dependency has no owner of its own. The right to delete it comes from its successor, which
    // is also the task that places it in a space.
    const successor = db
      .prepare('SELECT successorTaskId FROM task_dependencies WHERE id = ?')
      .pluck()
      .get(request.params.id) as string | undefined
    const task = store.task(user, successor ?? '', 'write')
    db.prepare('DELETE FROM task_dependencies WHERE id = ?').run(request.params.id)
    notifyListChange('taskDependencies', user, task)
    return { success: true }
  })

  /** `files` is a JSON list of the files that the items use, or `null` in older templates. */
  type StoredTemplate = Omit<TaskTemplate, 'items'> & { items: string; files: string | null }

  // Uses the stored list if there is one. For older templates it searches the template's space for
  // the files that the items use.
  function filesOfTemplate(template: StoredTemplate & Space): InheritedFiles {
    const { items, files } = template
    return inheritedFilesFrom(items, files ? parseStoredJson<string[]>(files) : findTaskFiles(db, template, items))
  }

  // Picks the public fields one by one, so the owner, the workspace and the file list stay out of
  // the answer. An empty or null description is left out entirely.
  function toTemplate({ id, name, description, items }: StoredTemplate): TaskTemplate {
    return {
      id,
      name,
      ...(description && { description }),
      items: parseStoredJson<TaskTemplateItem[]>(items),
    }
  }

  app.get<SpaceQuery>('/task-templates', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    return store.list<StoredTemplate>(user, space, 'task_templates', '*', 'createdAt, id').map(toTemplate)
  })

  app.post<SpaceQuery>('/task-templates', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, request.query.workspaceId, 'write')
    const items = readTemplateItems(input)
    const description = textOf(input, 'description') || null
    // Items and description count towards the quota, but the name doesn't. The update route
    // measures the text in the same way, so keep both in step.
    requireTextQuota(db, space, 'task_templates', items + (description ?? ''))
    const template = {
      id: randomUUID(),
      userId: user.id,
      workspaceId: space.workspaceId,
      name: requiredText(input, 'name', 200),
      description,
      items,
      files: JSON.stringify(findTaskFiles(db, space, items)),
      createdAt: serverTimestamp(),
    }
    db.prepare(
      `INSERT INTO task_templates (id, userId, workspaceId, name, description, items, files, createdAt)
       VALUES (@id, @userId, @workspaceId, @name, @description, @items, @files, @createdAt)`,
    ).run(template)
    return toTemplate({ ...template, description: template.description ?? undefined })
  })

  app.put<IdParams>('/task-templates/:id', (request) => {
    const user = auth.requireUser(request)
    const stored = getRow<StoredTemplate>(user, 'task_templates', request.params.id, 'write')
    const { description = '' } = stored
    const input = mergeSave(user, `template ${stored.id}`, inputOf(request.body), { description })
    // Starts from the stored row and replaces only what was sent. For the description the presence
    // of the key decides, so it can also be cleared: without text, null is stored.
    const next = {
      ...stored,
      ...(input.name !== undefined && { name: requiredText(input, 'name', 200) }),
      ...('description' in input && { description: textOf(input, 'description') }),
      ...(input.items !== undefined && { items: readTemplateItems(input) }),
    }
    const quotaText = ({ items, description }: StoredTemplate) => items + (description ?? '')
    requireTextQuota(db, stored, 'task_templates', quotaText(next), quotaText(stored))
    // Must use the stored template and not `next`. An id that newly appears in the text is not
    // kept by this filter; it gets listed only if `findTaskFiles` finds it for the space.
    const { shown } = filesOfTemplate(stored)
    const files = [...fileIdsIn(next.items)].filter((id) => shown.has(id))
    db.prepare('UPDATE task_templates SET name = ?, description = ?, items = ?, files = ? WHERE id = ?').run(
      next.name,
      next.description ?? null,
      next.items,
      JSON.stringify([...files, ...findTaskFiles(db, stored, next.items)]),
      stored.id,
    )
    return toTemplate(next)
  })

  app.delete<IdParams>('/task-templates/:id', (request) => {
    const stored = getRow<StoredTemplate>(auth.requireUser(request), 'task_templates', request.params.id, 'maintain')
    db.prepare('DELETE FROM task_templates WHERE id = ?').run(stored.id)
    return { success: true }
  })

  app.post<IdParams>('/task-templates/:id/apply', async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    // Applying needs the right to write, because the tasks are created in the template's own
    // space.
    const template = getRow<StoredTemplate>(user, 'task_templates', request.params.id, 'write')
    const baseDate = textOf(input, 'baseDate') || null
    // A wrong date is rejected here, before the first task exists, so nothing has to be removed
    // again.
    if (baseDate) requireDay(baseDate)
    const projectId = idOf(input, 'projectId') ?? null
    const space = { ...template, node: null }
    const origin = filesOfTemplate(template)
    // Position n holds the id of the task made from item n. `parentIndex` is looked up here, so
    // items must be created in order and each must add exactly one id.
    const ids: string[] = []
    function createTask({ relativeDueDays: days, parentIndex, ...fields }: TaskTemplateItem): void {
      // Compares with null because 0 is a valid offset and means the base date itself. With
      // 2024-05-30 and 3 days the task is due on 2024-06-02. Without a base date no task gets a
      // due date.
      const dueDate = baseDate && days !== null ? addDaysToDateKey(baseDate, days) : null
      const parentId = parentIndex === null ? null : (ids[parentIndex] ?? null)
      ids.push(store.create(user, space, { ...fields, dueDate, parentId, projectId }, {}, origin).id)
    }
    try {
      // The list of ids outlives the portions, so a subtask can find a parent that was created in
      // an earlier one. Finished portions are already committed when a later one fails, which is
      // why the cleanup below is needed.
      await scheduler.runInPortions(user.id, toTemplate(template).items, (batch) =>
        transaction(() => batch.forEach(createTask)),
      )
    } catch (error) {
      // Removes the tasks created so far, so that a failed request has no effect.
      const created = ids.filter(store.exists)
      // `ids` may contain tasks of the portion that was rolled back, so only existing ones are
      // kept for removal.
      await scheduler.runInPortions(user.id, created, (batch) =>
        transaction(() => {
          // Existence is tested again because parents come first in the list, and removing one can
          // take its subtasks with it.
          for (const id of batch) if (store.exists(id)) store.remove(user, store.task(user, id, 'write'))
        }),
      )
      // The caller gets the error that stopped the creation, once the cleanup has finished.
      throw error
    }
    return { success: true, tasks: ids.map((id) => ({ id })) }
  })
}

function withProgress(project: Omit<TaskProject, 'progress'>): TaskProject {
  const { taskCount, completedCount } = project
  // The check for 0 avoids a division that gives NaN. One of three tasks gives 33. Because of
  // rounding, 299 of 300 gives 100, so this value alone doesn't prove that a project is complete.
  return { ...project, progress: taskCount > 0 ? Math.round((completedCount / taskCount) * 100) : 0 }
}

/**
 * Returns the JSON text that is stored, built only from the fields listed here; other fields of
 * the request are dropped. Creating and updating both use it, so they share the same limits.
 */
function readTemplateItems(input: Input): string {
  const items = listOf(input, 'items', maxTemplateItems).map(
    (item, index): TaskTemplateItem => ({
      title: requiredText(item, 'title', 20_000),
      description: textOf(item, 'description', anyLength) ?? '',
      priority: wholeNumberOf(item, 'priority', 1, 3, 2) as TaskTemplateItem['priority'],
      relativeDueDays: numberOf(item, 'relativeDueDays') ?? null,
      // Parents precede their subtasks.
      parentIndex: index > 0 ? wholeNumberOf(item, 'parentIndex', 0, index - 1, 0) : null,
      sortOrder: Math.trunc(numberOf(item, 'sortOrder') ?? 0),
    }),
  )
  const text = JSON.stringify(items)
  // Descriptions have no limit of their own, so the size is checked on the complete text.
  if (text.length > maxTemplateLength) throw invalid('This template is too large.', '模板过大')
  return text
}

/** Converts `age` to a timestamp. Older clients don't send it. */
function timeBefore(age: string | number | undefined): string | undefined {
  // Relative time makes the client's clock irrelevant: an age of 5000 means five seconds before
  // now on the server. Negative ages count as 0, so the result is never in the future.
  const time = new Date(Date.now() - Math.max(0, Number(age)))
  // A missing age, text that isn't a number, or an age too large for a date gives undefined. The
  // test comes first, so an invalid date is never formatted.
  return age === undefined || Number.isNaN(time.getTime()) ? undefined : serverTimestamp(time)
}
