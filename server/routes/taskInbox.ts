/*
 * Keeps the task inbox as a state of the task rows themselves: a task is in it while `inboxAt` is
 * set and it isn't completed. Capturing creates a task with that time, and removal only clears the
 * time, so the task itself remains. Both answer with the new count, which uses the same condition
 * and row filter as the list.
 */
import { inheritedFilesForTask } from '../files/fileUses'
import { serverTimestamp } from '../notes/time'
import { anyLength, inputOf, textOf } from '../requests/input'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { createTaskStore, taskFields } from '../tasks/tasks'
import type { Principal, Space } from '../types'

const inboxCondition = 'inboxAt IS NOT NULL AND isCompleted = 0'

export const taskInboxRoutes: RouteFamily = (app, services) => {
  const { db, auth, access: allAccess, transaction } = services
  const store = createTaskStore(services)
  const { access } = store

  function count(user: Principal, space: Space): unknown {
    const { where, values } = allAccess.rowFilter(user, space, 'read', { table: 'tasks' })
    return db
      .prepare(`SELECT COUNT(*) FROM tasks WHERE ${where} AND ${inboxCondition}`)
      .pluck()
      .get(...values)
  }

  app.get<SpaceQuery>('/user-preferences/task-inbox', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const { where, values } = allAccess.rowFilter(user, space, 'read', { table: 'tasks' })
    // `rowid` orders tasks that were captured at the same moment, the newer one first. The
    // filter's values are bound by position, `viewer` by name.
    const items = db
      .prepare(
        `SELECT ${taskFields('captureExcerpt', 'inboxAt')} FROM tasks WHERE ${where} AND ${inboxCondition}
         ORDER BY inboxAt DESC, tasks.rowid DESC`,
      )
      .all(...values, { viewer: user.id })
    return { items }
  })

  app.post('/user-preferences/task-inbox/capture', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, textOf(input, 'workspaceId'), 'write')
    // Shortens long text instead of refusing it: a source title of 600 characters keeps its first
    // 500. Missing and empty text both become null.
    const shortText = (name: string, maxLength: number) => textOf(input, name, anyLength)?.slice(0, maxLength) || null
    const capture = {
      captureSourceType: shortText('sourceType', 100) as 'manual' | null,
      captureSourceTitle: shortText('sourceTitle', 500),
      inboxAt: serverTimestamp(),
      captureSourceId: shortText('sourceId', 500),
      captureExcerpt: shortText('excerpt', 8000),
    }
    // This gets the shortened excerpt, so text beyond its first 8,000 characters has no influence
    // on which files the task inherits.
    const origin = inheritedFilesForTask(services, user, capture.captureExcerpt ?? '', {
      noteId: textOf(input, 'noteId') ?? '',
    })
    const { id } = transaction(() => store.create(user, space, input, capture, origin))
    return { task: store.getTask(user, id), count: count(user, space) }
  })

  app.delete<IdParams>('/user-preferences/task-inbox/:id', (request) => {
    const user = auth.requireUser(request)
    const task = store.task(user, request.params.id, 'write')
    db.prepare('UPDATE tasks SET inboxAt = NULL WHERE id = ?').run(task.id)
    store.notifyOthers(user, task, [task.id])
    // The task serves as the `Space` here, so the count covers the space it belongs to.
    return { count: count(user, task) }
  })
}
