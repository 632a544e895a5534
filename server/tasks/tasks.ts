/*
 * Reads, validates, creates, changes and deletes tasks for the routes. The functions of the store
 * share one set of prepared statements. Sent input becomes checked columns in `readChange`;
 * `create` adds defaults and series fields to them, while `update` merges concurrent changes
 * beforehand and has the next task of a series created on completion. Both write the row first,
 * then file uses and events, and announce the change after the commit. `update` and `remove` don't
 * check rights, so the stored task has to come from `task` with the right that the action needs.
 */
import { randomUUID } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { Task, TaskPriority, TaskStatus, TaskUpdateResult } from '@/api/routes/tasks'
import { isSupportedDay, isSupportedTime } from '@/lib/dateKeys'
import { sliceText } from '@/lib/sliceText'
import { composeDueAt, taskDatePart, taskDueDay, taskTimePart } from '@/tasks/model/fields'
import { newTask, readPlainFields } from '@/tasks/model/record'
import { parseRepeatRule } from '@/tasks/model/repeatRule'
import { afterCommit } from '../data/db'
import { type InheritedFiles, inheritedFilesForTask, recordFileUses } from '../files/fileUses'
import { HttpError, invalid, isUuid, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { isSameSpace } from '../notes/tree'
import { localDay, timeZoneOf } from '../requests/clientTime'
import { anyLength, type Input, idOf, numberOf, textOf, wholeNumberOf } from '../requests/input'
import type { Services } from '../services'
import type { Principal, Resource, Right, Space } from '../types'
import type { StoredTask } from './storedTask'
import { createSuccessorFactory } from './successors'
import { createTaskSaveMerger } from './taskSaveMerger'
import { requireTextQuota } from './textQuota'

const clientFields = ['id', 'userId', 'workspaceId', ...Object.keys(newTask), 'createdAt', 'updatedAt']
/**
 * The columns after the client fields stay on the server unless a caller of `taskFields` asks for
 * them. A field added to `newTask` is selected and inserted as well, so the table needs a column
 * of that name.
 */
const columns = [
  ...clientFields,
  'captureSourceId',
  'captureExcerpt',
  'inboxAt',
  'clientKey',
  'writtenBy',
  'writtenAt',
  'authorName',
]

const statuses: readonly TaskStatus[] = ['todo', 'doing', 'blocked', 'done']
const repeatKinds = ['none', 'daily', 'weekly', 'monthly', 'yearly', 'custom'] as const
const maxTitleLength = 20_000
const maxDescriptionLength = 1_000_000
const maxRuleLength = 2000
const maxRepeatNumber = 1_000_000
const maxTitleInError = 80

/** The columns of a task for clients, including the reminders of `@viewer`. `more` adds columns. */
export function taskFields(...more: string[]): string {
  // The names become part of the SQL text, so `more` must contain fixed column names and no input.
  return `${[...clientFields, ...more].map((name) => `tasks.${name}`).join(', ')},
    (SELECT COUNT(*) FROM task_reminders WHERE taskId = tasks.id AND userId = @viewer AND enabled = 1) AS activeReminderCount,
    COALESCE(tasks.authorName,
      (SELECT COALESCE(NULLIF(displayName, ''), username) FROM users WHERE users.id = tasks.userId)) AS creatorName`
}

/** Access to tasks with rights and validation, shared by all task routes. The route provides the transaction. */
export function createTaskStore(services: Services) {
  const { db, access: allAccess } = services
  const access = allAccess.forFeature('tasks')
  const findRow = db.prepare('SELECT * FROM tasks WHERE id = ?')
  const findTask = db.prepare(`SELECT ${taskFields()} FROM tasks WHERE id = ?`)
  // Ids without a task drop out in the join, and an id that is asked for twice gives two rows.
  const findTasks = db.prepare(
    `SELECT ${taskFields()} FROM json_each(?) AS asked JOIN tasks ON tasks.id = asked.value ORDER BY asked.key`,
  )
  const findByKey = db.prepare('SELECT * FROM tasks WHERE userId = ? AND clientKey = ?')
  const findSuccessor = db.prepare('SELECT id FROM tasks WHERE repeatGeneratedFromId = ?').pluck()
  const lastSortOrder = db.prepare('SELECT MAX(sortOrder) FROM tasks WHERE parentId = ?').pluck()
  // The search starts with the task itself, so a task is also found as its own ancestor. `UNION`
  // drops ids that were seen before, which ends the search even if the stored parents form a
  // circle.
  const findAncestor = db.prepare(
    `WITH RECURSIVE above(id) AS (
       SELECT @task UNION SELECT parentId FROM above JOIN tasks USING (id) WHERE parentId IS NOT NULL
     ) SELECT 1 FROM above WHERE id = @self`,
  )
  // A row has to contain a value for each of `columns`, null included.
  const insert = db.prepare(
    `INSERT INTO tasks (${columns.join(', ')}) VALUES (${columns.map((name) => `@${name}`).join(', ')})`,
  )
  // Searches the tasks with all their subtasks and returns the title that was written last. Rows
  // without a `writtenBy`, such as fresh copies in a series, don't match, because comparing with
  // NULL is never true in SQL.
  const findChangedByOthers = db
    .prepare(
      `WITH RECURSIVE gone(id) AS (
         SELECT value FROM json_each(@ids) UNION SELECT tasks.id FROM gone JOIN tasks ON tasks.parentId = gone.id
       )
       SELECT title FROM tasks WHERE id IN (SELECT id FROM gone) AND writtenAt >= @chosenAt AND writtenBy <> @writer
       ORDER BY writtenAt DESC LIMIT 1`,
    )
    .pluck()
  const insertEvent = db.prepare(
    'INSERT INTO task_events (taskId, userId, workspaceId, eventType, occurredAt) VALUES (?, ?, ?, ?, ?)',
  )

  const mergeTaskSave = createTaskSaveMerger(db)
  const createSuccessor = createSuccessorFactory(db, (row) => insert.run(row))

  function notifyOthers(user: Principal, { userId, workspaceId }: Space, taskIds: string[]): void {
    // Clients may load the tasks as soon as they are told, so they are told after the commit, when
    // the new state is visible to them.
    afterCommit(db, () => services.realtime.publishTasks({ userId, workspaceId, node: null }, taskIds, user))
  }

  const exists = (id: string) => findRow.get(id) !== undefined

  function task(user: Principal, id: string, right: Right): StoredTask {
    const row = findRow.get(id) as StoredTask | undefined
    // A missing row is passed on as undefined. The cast below relies on `access.require` not
    // returning in that case.
    access.require(user, right, row && { ...row, node: null })
    return row as StoredTask
  }

  function getTask(viewer: Principal, id: string): Task {
    // The viewer is needed for the count of active reminders, which covers only their own. Rights
    // aren't checked here.
    const found = findTask.get(id, { viewer: viewer.id }) as Task | undefined
    if (!found) throw notFound()
    return found
  }

  /** In the order of `ids`. */
  const getTasks = (viewer: Principal, ids: readonly string[]) =>
    findTasks.all(JSON.stringify(ids), { viewer: viewer.id }) as Task[]

  /** Maps the ids of tasks to the client keys with which the user created them. */
  function clientKeysOf(user: Principal, keys: readonly string[]): ReadonlyMap<string, string> {
    // Keys with which this user created no task are left out.
    const created = keys.flatMap(
      (key) => (findByKey.get(user.id, key) as { id: string; clientKey: string } | undefined) ?? [],
    )
    return new Map(created.map(({ id, clientKey }) => [id, clientKey]))
  }

  function isInSpace(table: 'task_projects' | 'task_labels', id: string, space: Space): boolean {
    // The table name becomes part of the SQL text, which is why its type allows just these two.
    const row = db.prepare(`SELECT userId, workspaceId FROM ${table} WHERE id = ?`).get(id) as Space | undefined
    return row !== undefined && isSameSpace(row, space)
  }

  /** Validates the sent fields. Omitted ones are omitted in the result. */
  function readChange(user: Principal, space: Space, input: Input, taskId?: string): Partial<StoredTask> {
    const change: Partial<StoredTask> = {}
    const title = textOf(input, 'title', anyLength)
    if (title !== undefined) {
      // A title that is too long is shortened if the request contains a description, which would otherwise be lost.
      const shortened = 'description' in input ? sliceText(title.trim(), 0, maxTitleLength) : title.trim()
      change.title = requireMaxLength(shortened, maxTitleLength)
    }
    // Rejects a title that is sent but blank. An omitted one passes, because an update may leave
    // it out, so `create` checks for it again.
    if (title !== undefined && !change.title) throw invalid('A task needs a title.', '任务标题不能为空')
    if ('description' in input)
      change.description = requireMaxLength(textOf(input, 'description', anyLength) ?? '', maxDescriptionLength)
    if (input.priority !== undefined) change.priority = wholeNumberOf(input, 'priority', 1, 3, 2) as TaskPriority
    for (const name of ['startDate', 'dueDate', 'dueAt'] as const) if (name in input) change[name] = dateOf(input, name)
    // `dueDate` holds a day only: `2024-05-10T14:00` becomes `2024-05-10`.
    if ('dueDate' in input) change.dueDate = taskDatePart(change.dueDate) || null
    // A sent `dueAt` fills in the day, so the two fields don't disagree when only the time is
    // sent.
    if (change.dueAt && !change.dueDate) change.dueDate = taskDatePart(change.dueAt)
    if ('parentId' in input) change.parentId = parentOf(space, idOf(input, 'parentId'), taskId)
    if ('projectId' in input) {
      const projectId = idOf(input, 'projectId') ?? null
      // A project of another space fails the whole change, so a task can't refer to something that
      // the members of its space may not see.
      if (projectId && !isInSpace('task_projects', projectId, space)) throw otherSpaceError()
      change.projectId = projectId
    }
    if ('noteId' in input) {
      const noteId = textOf(input, 'noteId')
      // Unlike a project, a note that has a malformed id, isn't found or may not be read by the
      // user doesn't fail the change. The task is stored without a link to it.
      const note = noteId && isUuid(noteId) ? allAccess.noteResource(noteId) : undefined
      change.noteId = note && allAccess.may(user, 'read', note) ? (noteId ?? null) : null
    }
    if (input.sortOrder !== undefined) change.sortOrder = Math.trunc(numberOf(input, 'sortOrder') ?? 0)
    // These values replace those read above under the same name. Repeat and state are read last,
    // so theirs stand.
    Object.assign(change, readPlainFields(input))
    readRepeat(input, change)
    readState(input, change)
    return change
  }

  function parentOf(space: Space, parentId: string | undefined, taskId: string | undefined): string | null {
    // An empty parent moves the task to the top level.
    if (!parentId) return null
    const parent = findRow.get(parentId) as StoredTask | undefined
    if (!parent || !isSameSpace(parent, space)) throw otherSpaceError()
    // A task that is being created has no id yet and can't be above anything, so this concerns
    // updates only. If B is a subtask of A, moving A below B finds A among the ancestors of B and
    // fails.
    if (taskId && findAncestor.get({ task: parentId, self: taskId })) {
      throw invalid('A task cannot be its own subtask.', '任务不能成为自己的子任务', 'TASK_CYCLE')
    }
    return parentId
  }

  /** The series fields of an imported task. The previous tasks may be missing, and each task has only one successor. */
  function seriesOf(space: Space, input: Input) {
    const repeatGroupId = idOf(input, 'repeatGroupId') ?? null
    const repeatGeneratedFromId = idOf(input, 'repeatGeneratedFromId') ?? null
    const repeatSeriesDay = taskDatePart(dateOf(input, 'repeatSeriesDay')) || null
    // The fallback is one more than the number of the previous task: 5 after task 4, and 1 without
    // a previous task.
    const numberAfter = (before: number) => wholeNumberOf(input, 'repeatNumber', 1, maxRepeatNumber, before + 1)
    if (!repeatGeneratedFromId) {
      return { repeatGroupId, repeatGeneratedFromId, repeatSeriesDay, repeatNumber: numberAfter(0) }
    }
    const source = findRow.get(repeatGeneratedFromId) as StoredTask | undefined
    if (!source || !isSameSpace(source, space)) throw otherSpaceError()
    // Two successors would split the series, so the import of a second one is refused.
    if (findSuccessor.get(source.id)) {
      throw new HttpError(409, 'SUCCESSOR_EXISTS', {
        en: 'The series goes on with another task already.',
        zh: '该重复任务已有后续任务',
      })
    }
    return { repeatGroupId, repeatGeneratedFromId, repeatSeriesDay, repeatNumber: numberAfter(source.repeatNumber) }
  }

  function create(
    user: Principal,
    space: Space,
    input: Input,
    extra: Partial<StoredTask> = {},
    origin?: InheritedFiles,
  ): StoredTask {
    const clientKey = textOf(input, 'clientKey')?.slice(0, 200) || null
    // A repeated request with the same key returns the task that exists and ignores the rest of
    // the input, so a lost answer doesn't lead to a duplicate. An empty key becomes null and isn't
    // looked up.
    const existing = clientKey && (findByKey.get(user.id, clientKey) as StoredTask | undefined)
    if (existing) return task(user, existing.id, 'write')
    const series = seriesOf(space, input)
    const now = serverTimestamp()
    const change = readChange(user, space, input)
    requireTextQuota(db, space, 'tasks', `${change.title}${change.description ?? ''}${extra.captureExcerpt ?? ''}`)
    if (!change.title) throw invalid('A task needs a title.', '任务标题不能为空')
    const id = randomUUID()
    // Later entries win: sent fields replace the defaults, `extra` replaces sent fields, and the
    // owner, the space and the timestamps at the end can't be replaced by either. A subtask
    // without a sort order gets the highest one among its siblings, or 0 if it is the first.
    const row = {
      ...newTask,
      ...series,
      captureSourceId: null,
      captureExcerpt: null,
      inboxAt: null,
      writtenBy: writerOf(user),
      writtenAt: now,
      authorName: null,
      ...change,
      ...(change.parentId &&
        change.sortOrder === undefined && {
          sortOrder: (lastSortOrder.get(change.parentId) as number | null) ?? 0,
        }),
      completedAt: change.isCompleted ? (timeOf(input, 'completedAt') ?? now) : null,
      repeatSeriesDay:
        series.repeatSeriesDay ?? taskDueDay({ dueAt: change.dueAt ?? null, dueDate: change.dueDate ?? null }),
      ...extra,
      id,
      userId: user.id,
      workspaceId: space.workspaceId,
      clientKey,
      createdAt: now,
      updatedAt: now,
    }
    insert.run(row)
    const text = textOfTask(row)
    const copyOf = textOf(input, 'copyOf')
    // A copy may use the files of the task it was made from. An `origin` given by the caller takes
    // precedence over it.
    const source = copyOf === undefined ? undefined : inheritedFilesForTask(services, user, text, { taskId: copyOf })
    recordFileUses(services, user, 'taskId', id, { before: '', after: text, origin: origin ?? source })
    insertEvent.run(id, user.id, space.workspaceId, 'created', now)
    // The event gets the completion time of the row rather than the current time. `setCompletedAt`
    // finds the event by this equality.
    if (row.completedAt) insertEvent.run(id, user.id, space.workspaceId, 'completed', row.completedAt)
    notifyOthers(user, { userId: user.id, workspaceId: space.workspaceId }, [id])
    return task(user, id, 'write')
  }

  /** Stores a change. Completing a repeating task creates the next one, once. */
  function update(request: FastifyRequest, user: Principal, stored: StoredTask, sent: Input): TaskUpdateResult {
    // Merging comes before validation, so that the merged values are checked too. The task's own
    // id is passed for the check against circles.
    const change = readChange(user, stored, mergeTaskSave(user, stored, sent), stored.id)
    const quotaText = ({ title, description }: Pick<Task, 'title' | 'description'>) => title + description
    requireTextQuota(db, stored, 'tasks', quotaText({ ...stored, ...change }), quotaText(stored))
    // `dueDate` and `dueAt` contain the same day, so changing one also changes the other.
    if (change.dueDate && !('dueAt' in change)) change.dueAt = composeDueAt(change.dueDate, taskTimePart(stored.dueAt))
    const now = serverTimestamp()
    const next = { ...stored, ...change, updatedAt: now }
    // Only a changed text counts as writing. Moving or completing a task leaves the writer alone,
    // and so doesn't keep others from deleting it.
    if (textOfTask(next) !== textOfTask(stored)) Object.assign(next, { writtenBy: writerOf(user), writtenAt: now })
    const isCompletedNow = !!next.isCompleted && !stored.isCompleted
    // The time is set on the change from open to completed. Saving a completed task again keeps
    // its earlier time, and reopening clears it.
    if (isCompletedNow) next.completedAt = now
    else if (!next.isCompleted) next.completedAt = null
    const isNewSeries = ['dueDate', 'dueAt', 'repeatRule', 'repeatRuleJson'].some((name) => name in change)
    // The series day moves only if the due day does. Changing the time from 14:00 to 15:00 or
    // editing the rule alone keeps it.
    if (isNewSeries && taskDueDay(next) !== taskDueDay(stored)) next.repeatSeriesDay = taskDueDay(next)
    // This must come before `createSuccessor`, which stores the group of the series in the same
    // row. Written afterwards, `next` would put the old group back.
    updateRow(next)
    if ('title' in change || 'description' in change) {
      recordFileUses(services, user, 'taskId', stored.id, { before: textOfTask(stored), after: textOfTask(next) })
    }
    if (isCompletedNow) insertEvent.run(stored.id, stored.userId, stored.workspaceId, 'completed', now)
    // A repeated completion returns the existing successor, because the client may have missed the first answer.
    const isRepeatedCompletion = !isCompletedNow && !!sent.isCompleted && !!next.isCompleted
    const existingIds = isRepeatedCompletion ? (findSuccessor.all(stored.id) as string[]) : []
    // The first id is the next task, and the others are its subtasks. "Today" is the day in the
    // time zone of the request, which can differ from the server's.
    const [successor, ...subtasks] = isCompletedNow ? createSuccessor(next, localDay(timeZoneOf(request))) : existingIds
    notifyOthers(user, stored, [stored.id, ...(successor ? [successor] : []), ...subtasks])
    return { task: getTask(user, stored.id), generatedTask: successor ? getTask(user, successor) : null }
  }

  function updateRow(row: StoredTask): void {
    // Nearly the whole row is written, so `row` must be a complete stored task with the changes
    // applied. It should be read in the same transaction, or newer values of other columns would
    // be overwritten.
    const changed = columns.filter((name) => !['id', 'userId', 'workspaceId', 'clientKey', 'createdAt'].includes(name))
    db.prepare(`UPDATE tasks SET ${changed.map((name) => `${name} = @${name}`).join(', ')} WHERE id = @id`).run(row)
  }

  /** Throws if others have changed the text of one of the tasks or its subtasks since the user chose to delete them. */
  function requireUnchangedByOthers(user: Principal, ids: readonly string[], chosenAt: string | undefined): void {
    // Without the time of the choice there is nothing to compare with, and the check is skipped.
    if (!chosenAt) return
    const changedTitle = findChangedByOthers.get({ ids: JSON.stringify(ids), chosenAt, writer: writerOf(user) }) as
      | string
      | undefined
    if (changedTitle === undefined) return
    const title =
      changedTitle.length > maxTitleInError ? `${sliceText(changedTitle, 0, maxTitleInError)}…` : changedTitle
    throw new HttpError(409, 'TASK_WRITTEN', {
      en: `Somebody has written in “${title}” meanwhile, so it wasn't deleted.`,
      zh: `期间有人在“${title}”中写了内容，因此未删除。`,
    })
  }

  /** Deletes a task with its subtasks. For `chosenAt` see `requireUnchangedByOthers`. */
  function remove(user: Principal, task: StoredTask, chosenAt?: string): void {
    // The check needs the texts, so it has to run before they are deleted.
    requireUnchangedByOthers(user, [task.id], chosenAt)
    // The deletion itself returns the ids, because the subtasks can't be looked up afterwards for
    // the notification.
    const deletedIds = db
      .prepare(
        `WITH RECURSIVE gone(id) AS (SELECT ? UNION SELECT tasks.id FROM gone JOIN tasks ON tasks.parentId = gone.id)
         DELETE FROM tasks WHERE id IN (SELECT id FROM gone) RETURNING id`,
      )
      .pluck()
      .all(task.id) as string[]
    notifyOthers(user, task, deletedIds)
  }

  function list<T>(user: Principal, space: Resource, table: string, fields: string, order: string): T[] {
    const { where, values } = allAccess.rowFilter(user, space, 'read', { table })
    // Table, fields and order become part of the SQL text and must be constants of the caller. The
    // values for the filter are bound.
    return db.prepare(`SELECT ${fields} FROM ${table} WHERE ${where} ORDER BY ${order}`).all(...values) as T[]
  }

  function setCompletedAt(stored: StoredTask, completedAt: string): void {
    db.prepare('UPDATE tasks SET completedAt = ? WHERE id = ?').run(completedAt, stored.id)
    // The old event is found by the old time, so `stored` must be the task as it was before this
    // change. If it had no completion time, nothing is deleted and the new event is simply added.
    db.prepare("DELETE FROM task_events WHERE taskId = ? AND eventType = 'completed' AND occurredAt = ?").run(
      stored.id,
      stored.completedAt,
    )
    insertEvent.run(stored.id, stored.userId, stored.workspaceId, 'completed', completedAt)
  }

  return {
    access,
    exists,
    task,
    getTask,
    getTasks,
    clientKeysOf,
    isInSpace,
    create,
    update,
    requireUnchangedByOthers,
    remove,
    list,
    setCompletedAt,
    notifyOthers,
  }
}

/**
 * The connection is part of the writer, so what the same user writes through another connection
 * counts as written by somebody else.
 */
const writerOf = ({ id, connectionId }: Principal & { connectionId?: string | null }) => `${id} ${connectionId ?? ''}`

const textOfTask = ({ title, description }: Partial<Pick<Task, 'title' | 'description'>>) => `${title}\n${description}`

function readRepeat(input: Input, change: Partial<StoredTask>): void {
  if (input.repeatRule !== undefined) {
    // An explicit null means `none`, whereas an omitted rule leaves the stored one as it is.
    const rule = repeatKinds.find((kind) => kind === (input.repeatRule ?? 'none'))
    if (!rule) throw invalid('This repeat rule is unknown.', '重复规则无效')
    change.repeatRule = rule
  }
  if (input.repeatInterval !== undefined) change.repeatInterval = wholeNumberOf(input, 'repeatInterval', 1, 999, 1)
  if ('repeatRuleJson' in input) {
    const { repeatRuleJson: sent } = input
    const rule = parseRepeatRule(typeof sent === 'string' ? textOf(input, 'repeatRuleJson', maxRuleLength) : sent)
    const text = JSON.stringify(rule)
    // Values may be plain or lists of plain values: `{"a":[1,3]}` passes, `{"a":{"b":1}}` doesn't.
    // The rule is stored as serialized here rather than as sent, and its length is checked again,
    // because a rule sent as an object hasn't passed the limit for text.
    const isPlain = Object.values(rule)
      .flat()
      .every((value) => typeof value !== 'object' || value === null)
    if (!isPlain || text.length > maxRuleLength) throw invalid('This repeat rule is unknown.', '重复规则无效')
    // A rule without any entries is stored as null.
    change.repeatRuleJson = Object.keys(rule).length > 0 ? text : null
  }
  if ('repeatEndDate' in input) change.repeatEndDate = taskDatePart(dateOf(input, 'repeatEndDate')) || null
  if ('repeatEndCount' in input) {
    // A count of 0, null or an empty text removes the limit.
    change.repeatEndCount = input.repeatEndCount ? wholeNumberOf(input, 'repeatEndCount', 1, 999, 1) : null
  }
}

/** Keeps `status` and `isCompleted` consistent. If both are sent, `status` counts. */
function readState(input: Input, change: Partial<StoredTask>): void {
  const status = textOf(input, 'status')
  if (status !== undefined) {
    const validStatus = statuses.find((one) => one === status)
    if (!validStatus) throw invalid('This status is unknown.', '任务状态无效')
    change.status = validStatus
    change.isCompleted = validStatus === 'done' ? 1 : 0
  } else if (input.isCompleted !== undefined && input.isCompleted !== null) {
    const isDone = !!input.isCompleted
    change.status = isDone ? 'done' : 'todo'
    change.isCompleted = isDone ? 1 : 0
  }
}

/**
 * Accepts a day with or without a time and returns it without seconds: `2024-05-10 14:30:45`
 * becomes `2024-05-10T14:30`. It stays a local time and isn't converted. Missing or blank text
 * gives null, which clears the field.
 */
function dateOf(input: Input, name: string): string | null {
  const text = textOf(input, name)?.trim().replace(' ', 'T')
  if (!text) return null
  const [day = '', time] = text.split('T')
  if (!isSupportedDay(day) || (time !== undefined && !/^([01]\d|2[0-3]):[0-5]\d/.test(time))) {
    throw invalid(`The field "${name}" is no date.`, `字段“${name}”不是有效的日期`)
  }
  return time ? `${day}T${time.slice(0, 5)}` : day
}

export function timeOf(input: Input, name: string): string | undefined {
  const text = textOf(input, name)
  if (!text) return undefined
  // A timestamp without a zone is read as UTC, independent of the server's own zone: `2024-05-10
  // 14:30` is parsed as `2024-05-10T14:30Z`. A day alone needs no addition, because `Date.parse`
  // takes it as midnight in UTC.
  const isCompleteTimestamp = /Z$|[+-]\d\d:?\d\d$|^\d{4}-\d\d-\d\d$/.test(text)
  const time = Date.parse(isCompleteTimestamp ? text : `${text.replace(' ', 'T')}Z`)
  if (!isSupportedTime(time)) throw invalid(`The field "${name}" is no time.`, `字段“${name}”不是有效的时间`)
  return serverTimestamp(new Date(time))
}

/**
 * Text of exactly `maxLength` passes. Length is counted in UTF-16 units, so many emoji count as
 * two or more.
 */
function requireMaxLength(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text
  throw new HttpError(413, 'TOO_LARGE', { en: 'This text is too long for a task.', zh: '任务内容过长' })
}

const otherSpaceError = () => invalid('This belongs to another space.', '所选内容不属于当前空间', 'OTHER_SPACE')
