import { inheritedFilesForTask } from '../files/fileUses'
import { serverTimestamp } from '../notes/time'
import { anyLength, inputOf, textOf } from '../requests/input'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { createTaskStore, taskFields } from '../tasks/tasks'
import type { Principal, Space } from '../types'

const isWaiting = 'inboxAt IS NOT NULL AND isCompleted = 0'

export const taskInboxRoutes: RouteFamily = (app, services) => {
  const { db, auth, access: everywhere, transaction } = services
  const store = createTaskStore(services)
  const { access } = store

  function count(user: Principal, space: Space): unknown {
    const { where, values } = everywhere.rowFilter(user, space, 'read', { table: 'tasks' })
    return db
      .prepare(`SELECT COUNT(*) FROM tasks WHERE ${where} AND ${isWaiting}`)
      .pluck()
      .get(...values)
  }

  app.get<SpaceQuery>('/user-preferences/task-inbox', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const { where, values } = everywhere.rowFilter(user, space, 'read', { table: 'tasks' })
    const items = db
      .prepare(
        `SELECT ${taskFields('captureExcerpt', 'inboxAt')} FROM tasks WHERE ${where} AND ${isWaiting}
         ORDER BY inboxAt DESC, tasks.rowid DESC`,
      )
      .all(...values, { viewer: user.id })
    return { items }
  })

  app.post('/user-preferences/task-inbox/capture', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, textOf(input, 'workspaceId'), 'write')
    const short = (name: string, longest: number) => textOf(input, name, anyLength)?.slice(0, longest) || null
    const capture = {
      captureSourceType: short('sourceType', 100) as 'manual' | null,
      captureSourceTitle: short('sourceTitle', 500),
      inboxAt: serverTimestamp(),
      captureSourceId: short('sourceId', 500),
      captureExcerpt: short('excerpt', 8000),
    }
    const origin = inheritedFilesForTask(services, user, capture.captureExcerpt ?? '', {
      noteId: textOf(input, 'noteId') ?? '',
    })
    const { id } = transaction(() => store.create(user, space, input, capture, origin))
    return { task: store.answer(user, id), count: count(user, space) }
  })

  app.delete<IdParams>('/user-preferences/task-inbox/:id', (request) => {
    const user = auth.requireUser(request)
    const task = store.task(user, request.params.id, 'write')
    db.prepare('UPDATE tasks SET inboxAt = NULL WHERE id = ?').run(task.id)
    store.showOthers(user, task, [task.id])
    return { count: count(user, task) }
  })
}
