/*
 * Registers the routes for labels, their use on tasks and saved filter views, and returns all
 * three together when read. An update or deletion first finds its row through `label`, `view` or
 * `store.task`, which also refuse users who may not touch it; then it writes, and finally tells
 * others that the list changed. Updates pass through `mergeChange`, so that a request can carry
 * the `base` it started from. Filters are stored as JSON text and parsed when they are returned.
 */
import { randomUUID } from 'node:crypto'
import { mergeChange } from '@/lib/mergeChange'
import { invalid, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { colorOf, type Input, inputOf, textOf, textsOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { createTaskStore } from '../tasks/tasks'
import type { Principal, Right, SignedInUser, Space } from '../types'

/**
 * A row of `task_views`; `filters` is JSON text that `filterJsonOf` has checked.
 */
interface StoredView {
  id: string
  name: string
  filters: string
}

const basePath = '/user-preferences/task-metadata'

/** Task labels, which belong to the space, and saved views, which belong to the user. */
export const taskLabelRoutes: RouteFamily = (app, services) => {
  const { db, auth, transaction, realtime } = services
  const store = createTaskStore(services)
  const { access } = store

  // Announces only that the list of a space changed, without the change itself. Views are
  // announced under the same name, as one GET returns them together with the labels.
  function notifyOthers(user: SignedInUser, { userId, workspaceId }: Space): void {
    realtime.publishList('taskLabels', { userId, workspaceId, node: null }, user)
  }

  app.get<SpaceQuery>(basePath, (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const labels = store.list<{ id: string }>(
      user,
      space,
      'task_labels',
      'id, name, color, (SELECT COUNT(*) FROM task_label_uses WHERE labelId = task_labels.id) AS taskCount',
      'createdAt, rowid',
    )
    const assignments: Record<string, string[]> = {}
    // Groups the uses by task: the rows (t, a) and (t, b) become `{ t: ['a', 'b'] }`, and a task
    // without labels gets no entry. The label ids travel as one JSON array, so the statement needs
    // a single placeholder however many there are, even for none.
    for (const { taskId, labelId } of db
      .prepare('SELECT taskId, labelId FROM task_label_uses WHERE labelId IN (SELECT value FROM json_each(?))')
      .all(JSON.stringify(labels.map(({ id }) => id))) as { taskId: string; labelId: string }[]) {
      assignments[taskId] = [...(assignments[taskId] ?? []), labelId]
    }
    // `IS` also matches a null `workspaceId`, where `=` would find no views of the personal space.
    const views = db
      .prepare(
        'SELECT id, name, filters FROM task_views WHERE userId = ? AND workspaceId IS ? ORDER BY createdAt, rowid',
      )
      .all(user.id, space.workspaceId) as StoredView[]
    const projects = store.list<{ id: string }>(user, space, 'task_projects', 'id', 'id')
    const existingIds = new Set([...labels, ...projects].map(({ id }) => id))
    // Deleted labels and projects are left out of the answer only; the stored views keep their
    // ids.
    return {
      workspaceId: space.workspaceId ?? 'personal',
      labels,
      assignments,
      views: views.map((stored) => removeDeletedFilters(toView(stored), existingIds)),
    }
  })

  function label(user: Principal, id: string, right: Right): Space & { id: string; name: string; color: string } {
    const row = db.prepare('SELECT * FROM task_labels WHERE id = ?').get(id) as ReturnType<typeof label> | undefined
    // `row` is undefined for an unknown id. The cast below relies on `access.require` throwing in
    // that case.
    access.require(user, right, row && { ...row, node: null })
    return row as ReturnType<typeof label>
  }

  app.post(`${basePath}/labels`, (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, textOf(input, 'workspaceId'), 'write')
    const row = { id: randomUUID(), name: nameOf(input.name), color: colorOf(input) ?? '#6366f1' }
    db.prepare(
      'INSERT INTO task_labels (id, userId, workspaceId, name, color, createdAt) VALUES (?, ?, ?, ?, ?, ?)',
    ).run(row.id, user.id, space.workspaceId, row.name, row.color, serverTimestamp())
    notifyOthers(user, space)
    return { label: { ...row, taskCount: 0 } }
  })

  app.put<IdParams>(`${basePath}/labels/:id`, (request) => {
    const user = auth.requireUser(request)
    const input = mergeChange(inputOf(request.body))
    const stored = label(user, request.params.id, 'write')
    // An omitted field keeps its stored value. An empty name isn't an omission, so `nameOf`
    // refuses it.
    db.prepare('UPDATE task_labels SET name = ?, color = ? WHERE id = ?').run(
      input.name === undefined ? stored.name : nameOf(input.name),
      colorOf(input) ?? stored.color,
      stored.id,
    )
    notifyOthers(user, stored)
    return { success: true }
  })

  app.delete<IdParams>(`${basePath}/labels/:id`, (request) => {
    const user = auth.requireUser(request)
    // Deleting asks for the right 'maintain', whereas creating and changing a label ask for
    // 'write'.
    const stored = label(user, request.params.id, 'maintain')
    db.prepare('DELETE FROM task_labels WHERE id = ?').run(stored.id)
    notifyOthers(user, stored)
    return { success: true }
  })

  app.put<IdParams>(`${basePath}/tasks/:id/labels`, (request) => {
    const user = auth.requireUser(request)
    const sent = inputOf(request.body)
    // Reading the stored labels, merging and replacing them share one transaction. Otherwise
    // another request could change them in between, and an unknown label would leave the task with
    // only part of its labels.
    const task = transaction(() => {
      const task = store.task(user, request.params.id, 'write')
      // Checks the list as sent, before the merge, so that a request without one fails with an
      // error instead of ending silently at the check below.
      if (!textsOf(sent, 'labelIds')) throw invalid('The labels are missing.', '缺少标签')
      const storedIds = db.prepare('SELECT labelId FROM task_label_uses WHERE taskId = ?').pluck().all(task.id)
      const labelIds = textsOf(mergeChange(sent, { labelIds: storedIds }), 'labelIds')
      // Without a list after the merge there is nothing to write, so the stored labels stay.
      if (!labelIds) return task
      db.prepare('DELETE FROM task_label_uses WHERE taskId = ?').run(task.id)
      // The set drops repeated ids: `[a, a, b]` inserts a and b once each.
      for (const id of new Set(labelIds)) {
        // A label has to be in the space of the task. Throwing here also undoes the deletion
        // above.
        if (!store.isInSpace('task_labels', id, task)) throw notFound()
        db.prepare('INSERT INTO task_label_uses VALUES (?, ?)').run(task.id, id)
      }
      return task
    })
    notifyOthers(user, task)
    return { success: true }
  })

  function view(user: Principal, id: string): StoredView & Space {
    // The user is part of the condition, so another user's view gives the same 404 as a missing
    // one.
    const row = db.prepare('SELECT * FROM task_views WHERE id = ? AND userId = ?').get(id, user.id)
    if (!row) throw notFound()
    return row as StoredView & Space
  }

  app.post(`${basePath}/views`, (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    // Unlike for a label, 'write' isn't requested here: the view is stored for this user alone.
    const space = access.openSpace(user, textOf(input, 'workspaceId'))
    const row = { id: randomUUID(), name: nameOf(input.name), filters: filterJsonOf(input.filters) }
    db.prepare(
      'INSERT INTO task_views (id, userId, workspaceId, name, filters, createdAt) VALUES (?, ?, ?, ?, ?, ?)',
    ).run(row.id, user.id, space.workspaceId, row.name, row.filters, serverTimestamp())
    notifyOthers(user, space)
    return { view: toView(row) }
  })

  app.put<IdParams>(`${basePath}/views/:id`, (request) => {
    const user = auth.requireUser(request)
    const sent = inputOf(request.body)
    const input = mergeChange(sent)
    const stored = view(user, request.params.id)
    // `base` comes from the request as sent. The filters are checked before the merge, as sent,
    // and again after it, because the merged result can be longer than either side.
    const mergeWithStored = (sentJson: string) =>
      mergeFilters(parseStoredJson(sentJson), inputOf(sent.base).filters, parseStoredJson(stored.filters))
    db.prepare('UPDATE task_views SET name = ?, filters = ? WHERE id = ?').run(
      input.name === undefined ? stored.name : nameOf(input.name),
      input.filters === undefined ? stored.filters : filterJsonOf(mergeWithStored(filterJsonOf(input.filters))),
      stored.id,
    )
    notifyOthers(user, stored)
    return { success: true }
  })

  app.delete<IdParams>(`${basePath}/views/:id`, (request) => {
    const user = auth.requireUser(request)
    const stored = view(user, request.params.id)
    db.prepare('DELETE FROM task_views WHERE id = ?').run(stored.id)
    notifyOthers(user, stored)
    return { success: true }
  })
}

const toView = ({ id, name, filters }: StoredView) => ({ id, name, filters: parseStoredJson(filters) })

/** Merges concurrent changes of a view's filters, each filter separately. */
function mergeFilters(sentFilters: Input, base: unknown, storedFilters: Input): Input {
  // Without a base there is nothing to compare with, so the sent filters replace all the stored
  // ones.
  if (base === undefined) return sentFilters
  // The defaults give the merge a list for each of these filters, even if the stored view lacks
  // it.
  const { labelIds = [], priorities = [], statuses = [] } = storedFilters
  const changes = mergeChange(
    { ...encodeProjectId(sentFilters), base: encodeProjectId(inputOf(base)) },
    { labelIds, priorities, statuses },
  )
  // The stored filters come first, so that `changes` overrides them and filters it doesn't contain
  // survive.
  const merged: Input = { ...encodeProjectId(storedFilters), ...changes }
  // Decodes `projectId` again. The text 'null' is truthy and is therefore parsed too, while
  // undefined skips the parsing, and `filterJsonOf` then drops the key.
  return { ...merged, projectId: merged.projectId && parseStoredJson(merged.projectId as string) }
}

/** Encodes `projectId`, because `null` (tasks without a project) differs from an omitted value (all tasks). */
const encodeProjectId = (filters: Input): Input => ({ ...filters, projectId: JSON.stringify(filters.projectId) })

/** Removes deleted labels and projects from a view, which would otherwise stay empty. */
function removeDeletedFilters(view: ReturnType<typeof toView>, existingIds: ReadonlySet<string>) {
  const { labelIds, projectId, ...filters } = view.filters as { labelIds?: unknown; projectId?: unknown }
  // With label b deleted, `[a, b]` becomes `[a]`; a single id outside a list is accepted as well
  // and becomes a list. A `projectId` of null is kept, because it selects tasks without a project,
  // but the id of a deleted project is omitted, which widens the view to all projects.
  return {
    ...view,
    filters: {
      ...filters,
      ...(!!labelIds && { labelIds: [labelIds].flat().filter((id) => existingIds.has(id as string)) }),
      ...((projectId === null || existingIds.has(projectId as string)) && { projectId }),
    },
  }
}

/** Validates a name without changing it. */
function nameOf(value: unknown): string {
  // Trimming serves only this check; spaces around a name are stored as sent.
  if (typeof value !== 'string' || !value.trim()) throw invalid('Please enter a name.', '请输入名称')
  // 200 characters still pass, 201 don't.
  if (value.length > 200) throw invalid('This name is too long.', '名称过长')
  return value
}

function filterJsonOf(value: unknown): string {
  const text = JSON.stringify(value)
  // The type checks have to come before the length: for undefined, `JSON.stringify` returns
  // undefined, which has no `length`. The limit applies to the JSON text, not to the number of
  // filters.
  if (typeof value !== 'object' || value === null || text.length > 20_000) {
    throw invalid('The filters are invalid.', '筛选条件无效')
  }
  return text
}
