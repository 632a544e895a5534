/*
 * Imports a task backup into the current space and undoes its own work if it fails midway. The
 * entry point validates the backup, opens the server and then runs fixed steps: projects, tasks,
 * order among siblings, labels, and finally dependencies and reminders. Each step translates the
 * ids in the file into server ids through maps filled by earlier steps, so the steps can't be
 * swapped. The ids of everything created are also collected in one shared object, which the
 * rollback walks backwards. By default, tasks that already exist are matched by a text key and
 * reused instead of created again.
 */
import type { NewTask, Task, TaskProject, TaskReminder } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { groupBy } from '@/lib/groupBy'
import { randomUuid } from '@/lib/randomUuid'
import type { OnProgress } from '@/lib/transferProgress'
import { readPlainFields } from '../model/record'
import { failureMessage } from './failureMessage'
import {
  normalizeMatchKey,
  normalizeTaskPriority,
  normalizeTaskStatus,
  readTaskDate,
  summarizeTaskBackup,
  type TaskBackup,
  type TaskBackupTask,
  validateTaskBackupV2,
} from './format'
import { openTaskServer, type TaskServer, wasRefused } from './taskServer'
import './texts'

export interface TaskImportOptions {
  /** "skip": tasks that already exist in the space aren't created again. */
  duplicateMode?: 'skip' | 'append'
  /**
   * Reports the phases `projects`, `tasks`, `relations` and `done`. Reordering and labels run
   * between `tasks` and `relations` without a report of their own.
   */
  onProgress?: OnProgress
  /** For archives: whether both tasks have the same images. Names don't suffice: screenshots are all `image.png`. */
  hasSameImages?(source: TaskBackupTask, existing: Task): Promise<boolean>
}

export interface TaskImportResult {
  createdProjects: number
  /**
   * Also counts a project whose name occurred earlier in the same file, since both are merged into
   * one.
   */
  reusedProjects: number
  createdTasks: number
  skippedTasks: number
  createdDependencies: number
  skippedDependencies: number
  createdReminders: number
  /**
   * Counts reminders whose task wasn't imported, as well as those whose task already has one with
   * the same offset.
   */
  skippedReminders: number
  /** Only for archives. */
  importedAttachments?: number
  skippedAttachments?: number
  /**
   * Distinct texts in the order they came up, cut off after `maxWarnings`.
   */
  warnings: string[]
}

const maxWarnings = 50
/**
 * Largest number of siblings sent in one reorder request.
 */
const maxReordered = 200

export const distinctWarnings = (warnings: readonly string[]) => [...new Set(warnings)].slice(0, maxWarnings)

/** Returns a function that joins the titles of a task's ancestors, starting with the topmost. */
export function createParentPathReader<T extends { title: string }>(
  tasks: readonly T[],
  idOf: (task: T) => string,
  parentOf: (task: T) => string | null,
): (task: T) => string {
  // If two tasks share an id, the later one wins.
  const byId = new Map(tasks.map((task) => [idOf(task), task]))
  return (task) => {
    const titles: string[] = []
    // Ends the climb if the parents form a loop. If A and B are each other's parent, the path of A
    // is "A / B": B is added, then A itself, which is already in `seen`.
    const seen = new Set<T>([task])
    for (let ancestor = byId.get(parentOf(task) ?? ''); ancestor; ancestor = byId.get(parentOf(ancestor) ?? '')) {
      titles.unshift(ancestor.title)
      if (seen.has(ancestor)) break
      seen.add(ancestor)
    }
    return titles.join(' / ')
  }
}

/** Sorts tasks by position, each after its parent and after the previous occurrence of its series. */
export function orderTasksParentFirst(tasks: readonly TaskBackupTask[]): TaskBackupTask[] {
  const byId = new Map(tasks.map((task) => [task.sourceId, task]))
  const parentOf = ({ parentSourceId }: TaskBackupTask) => byId.get(parentSourceId ?? '')
  const previousOccurrenceOf = ({ repeatGeneratedFromSourceId: id }: TaskBackupTask) => byId.get(id ?? '')
  // The place in the file is the last tie-breaker. Two top-level tasks at places 3 and 5 rank -3
  // and -5, so the one at 5 comes first. Two subtasks at the same places rank 3 and 5 and keep
  // their order.
  const positions = new Map(tasks.map((task, position) => [task, position]))
  // At equal positions, the newest task comes first, but the newest subtask last.
  const rank = (task: TaskBackupTask) => (positions.get(task) ?? 0) * (parentOf(task) ? 1 : -1)
  // Sorts a copy, because the caller's list must stay as it is. Tasks without a creation time come
  // before those with one at the same `sortOrder`.
  const sorted = [...tasks].sort(
    (a, b) => a.sortOrder - b.sortOrder || (a.createdAt ?? '').localeCompare(b.createdAt ?? '') || rank(a) - rank(b),
  )
  // The two kinds of links can contradict each other. If B was generated from A, but A is a
  // subtask of B, this pass can return A before B. The second pass looks only at parents and puts
  // B first again, since `writeTasks` needs the parent's server id before it creates the subtask.
  const seriesInOrder = sortDependenciesFirst(sorted, (task) => [parentOf(task), previousOccurrenceOf(task)])
  // The parent takes precedence if a task was moved below its own next occurrence.
  return sortDependenciesFirst(seriesInOrder, (task) => [parentOf(task)])
}

/** Keeps the order, but moves items before those that depend on them. */
function sortDependenciesFirst<T>(items: readonly T[], dependenciesOf: (item: T) => (T | undefined)[]): T[] {
  const ordered: T[] = []
  const seen = new Set<T>()
  for (const item of items) {
    const path = seen.has(item) ? [] : [item]
    // Walks depth-first with its own stack instead of recursion. For the items C, A, B, where C
    // depends on B and B on A, the path grows to C, B, A and is then emptied from the end, which
    // gives A, B, C. Items are marked as seen on entry, not when they are output, so a loop of
    // dependencies ends instead of running forever.
    for (let current = path.at(-1); current; current = path.at(-1)) {
      seen.add(current)
      const dependency = dependenciesOf(current).find((one) => one && !seen.has(one))
      if (dependency) path.push(dependency)
      else ordered.push(path.pop() as T)
    }
  }
  return ordered
}

interface ImportedTasks {
  result: TaskImportResult
  /** Created tasks by their source ids, without those that already existed. */
  createdTasks: ReadonlyMap<string, Task>
  /**
   * The connection used for the import, so that a caller can continue on the same one.
   */
  server: TaskServer
}

/**
 * Ids in order of creation. `writeBackup` adds each id as soon as the server returns it, before
 * any further request, because the rollback can only delete what is listed here.
 */
interface CreatedIds {
  projects: string[]
  tasks: string[]
  labels: string[]
  dependencies: string[]
  reminders: string[]
}

/** Imports tasks into the current space. After a failure, everything created so far is deleted again. */
export async function importTasks(value: TaskBackup, options: TaskImportOptions = {}): Promise<ImportedTasks> {
  // Runs before the `try`, so an invalid file throws its own error without the texts about
  // undoing.
  const backup = validateTaskBackupV2(value)
  const created: CreatedIds = { projects: [], tasks: [], labels: [], dependencies: [], reminders: [] }
  const startedAt = Date.now()
  let server: TaskServer | undefined
  try {
    server = await openTaskServer()
    return { ...(await writeBackup(server, backup, options, created)), server }
  } catch (error) {
    // Without a server, opening it failed and nothing can have been created, so there is nothing
    // to undo.
    const isClean = !server || (await rollbackTaskImport(server, created, startedAt))
    const reason = failureMessage(error)
    if (isClean) throw new Error(t('taskTransferFiles.undone', { reason }))
    // In "skip" mode, a second attempt can match the tasks left behind and add only the rest. In
    // "append" mode, it would create them a second time, so the user gets a different text.
    const rest = t(
      options.duplicateMode === 'append'
        ? 'taskTransferFiles.partTasksThereAlready'
        : 'taskTransferFiles.tryAgainForRest',
    )
    throw new Error(t('taskTransferFiles.importStopped', { reason, rest }))
  }
}

export async function importTaskBackupV2(backup: TaskBackup, options?: TaskImportOptions): Promise<TaskImportResult> {
  return (await importTasks(backup, options)).result
}

/** Deletes what was created, newest first. Returns `false` if some remain: undeletable, or edited by others. */
async function rollbackTaskImport(server: TaskServer, created: CreatedIds, startedAt: number): Promise<boolean> {
  // What refers to other things goes first: dependencies and reminders before tasks, tasks before
  // the labels and projects they use. Some methods are passed on detached from `server`, so they
  // must not rely on `this`.
  const deletions = [
    [created.dependencies, server.deleteDependency],
    [created.reminders, server.deleteReminder],
    [created.tasks, (id: string) => server.deleteTask(id, Date.now() - startedAt)],
    [created.labels, server.deleteLabel],
    [created.projects, server.deleteProject],
  ] as const
  let isClean = true
  for (const [ids, remove] of deletions) {
    // Parents are created before their subtasks, so the reversed order deletes subtasks first. The
    // copy keeps `reverse` from changing the list itself.
    for (const id of [...ids].reverse()) {
      await remove(id).catch((error) => {
        // A 404 means the item is already gone, which is the desired state. Any other failure is
        // remembered, but the loop goes on to delete as much as possible.
        if (!wasRefused(error) || error.status !== 404) isClean = false
      })
    }
  }
  return isClean
}

/**
 * Each name is also the last part of a text key in `warn`, so a new warning needs a text under
 * `taskTransferFiles`.
 */
type TaskWarning = 'parentMissing' | 'sourceMissing' | 'dateUnreadable' | 'noDueDate' | 'ruleInvalid'

async function writeBackup(server: TaskServer, { data }: TaskBackup, options: TaskImportOptions, created: CreatedIds) {
  const { duplicateMode = 'skip', onProgress } = options
  // Starts with a copy of the summary's warnings. The steps below add to this same array, and it
  // is shortened only when the result is returned.
  const warnings = [...summarizeTaskBackup({ data } as TaskBackup).warnings]
  const result: TaskImportResult = {
    createdProjects: 0,
    reusedProjects: 0,
    createdTasks: 0,
    skippedTasks: 0,
    createdDependencies: 0,
    skippedDependencies: 0,
    createdReminders: 0,
    skippedReminders: 0,
    warnings,
  }

  function reportProgress(phase: string, current: number, total: number, message: string): void {
    onProgress?.({ phase, current, total, message })
  }

  // This snapshot is taken before the first write, so tasks created by this import are never taken
  // for duplicates of each other.
  const [existing, projects, dependencies] = await Promise.all([
    server.tasks(),
    server.projects(),
    server.dependencies(),
  ])

  const projectIds = new Map<string, string>()
  // Names by server id, for existing and imported projects alike. They are part of the duplicate
  // key, and they tell `createProject` which projects it already knows.
  const projectNames = new Map(projects.map(({ id, name }) => [id, name]))
  await writeProjects()
  // The functions below are hoisted, but these constants aren't. A step that used one of these
  // maps before its declaration has run would throw.
  const taskIds = new Map<string, string>()
  const createdTasks = new Map<string, Task>()
  await writeTasks()
  await reorder()
  await writeLabels()
  await writeRelations()
  reportProgress('done', 1, 1, t('taskTransferFiles.importComplete'))
  return { result: { ...result, warnings: distinctWarnings(warnings) }, createdTasks }

  async function writeProjects(): Promise<void> {
    const total = data.projects.length
    const byName = new Map(projects.map((project) => [normalizeMatchKey(project.name), project.id]))
    reportProgress('projects', 0, total, t('taskTransferFiles.mergingProjects'))
    for (const [index, { sourceId, name, icon, color, sortOrder }] of data.projects.entries()) {
      const key = normalizeMatchKey(name)
      let id = byName.get(key)
      if (id) result.reusedProjects += 1
      else {
        const project = await createProject({ name, icon, color })
        id = project.id
        created.projects.push(id)
        // Creation doesn't take a position, so it needs a second request. If that fails, the
        // project is kept and only a warning is added.
        if (project.sortOrder !== sortOrder) {
          await server
            .updateProject(id, { sortOrder }, { sortOrder: project.sortOrder })
            .catch(() => warnings.push(t('taskTransferFiles.projectWasImportedBut', { name })))
        }
        result.createdProjects += 1
        // Lets a later project in the file with the same normalized name reuse this one.
        byName.set(key, id)
      }
      projectIds.set(sourceId, id)
      projectNames.set(id, name)
      reportProgress('projects', index + 1, total, t('taskTransferFiles.mergingProject', { at: index + 1, total }))
    }
  }

  /** Creates a project. If the response is lost, checks whether it was created. */
  async function createProject(project: Pick<TaskProject, 'name' | 'icon' | 'color'>): Promise<TaskProject> {
    try {
      return await server.createProject(project)
    } catch (error) {
      // A refusal is a definite answer. After any other error the request may still have arrived,
      // so the code looks for a project of that name whose id isn't known yet, and sends the
      // request again only if there is none.
      if (wasRefused(error)) throw error
      const stored = (await server.projects()).find(({ id, name }) => name === project.name && !projectNames.has(id))
      return stored ?? server.createProject(project)
    }
  }

  async function writeTasks(): Promise<void> {
    const total = data.tasks.length
    // Both readers build paths from titles, because ids in the file and on the server can't be
    // compared.
    const getParentPath = createParentPathReader(
      data.tasks,
      ({ sourceId }) => sourceId,
      ({ parentSourceId }) => parentSourceId,
    )
    const getExistingParentPath = createParentPathReader(
      existing,
      ({ id }) => id,
      ({ parentId }) => parentId,
    )
    const existingByKey = groupBy(existing, (task) =>
      taskDuplicateKey(task, projectNames.get(task.projectId ?? ''), getExistingParentPath(task)),
    )
    /** Finds an existing task equal to one in the file. Each matches only once, so duplicates in the file are kept. */
    async function findSame(source: TaskBackupTask, key: string, parentId: string | null): Promise<string | undefined> {
      const candidates = existingByKey.get(key) ?? []
      for (const task of candidates) {
        // `parentId` is the server id the parent received in this run, so a subtask only matches
        // below the same parent. Without `hasSameImages`, the images count as equal.
        if (task.parentId !== parentId || !((await options.hasSameImages?.(source, task)) ?? true)) continue
        // Uses up the match. If the file has three equal tasks and the space has two, two are
        // skipped and one is created.
        candidates.splice(candidates.indexOf(task), 1)
        return task.id
      }
      return undefined
    }
    // Each series in the file gets one new group id, shared by all its created tasks, so it isn't
    // mixed up with a series that already uses the old id.
    const groupIds = new Map<string, string>()
    // Together with the index, this forms a `clientKey` that differs for each task and each import
    // but stays the same when a request is repeated.
    const importId = randomUuid()
    reportProgress('tasks', 0, total, t('taskTransferFiles.importingTasks'))
    for (const [index, source] of orderTasksParentFirst(data.tasks).entries()) {
      const position = index + 1
      const task = withReadableDates(source)
      // Relies on the sorting: the parent has already been handled and has an id here, whether it
      // was created or matched. If there is none, the task is imported at the top level with a
      // warning.
      const parentId = taskIds.get(task.parentSourceId ?? '') ?? null
      if (task.parentSourceId && !parentId) warn(task, 'parentMissing')
      const projectId = projectIds.get(task.projectSourceId ?? '') ?? null
      // Uses the cleaned dates for the key, but passes `source` to the path reader, which
      // recognizes loops by object identity and would not recognize the copy.
      const key = taskDuplicateKey(task, projectNames.get(projectId ?? ''), getParentPath(source))
      const duplicateId = duplicateMode === 'skip' ? await findSame(source, key, parentId) : undefined
      if (duplicateId) {
        // Subtasks, labels, dependencies and reminders from the file are attached to the existing
        // task through this entry. It is left out of `createdTasks`, so `reorder` doesn't move it.
        taskIds.set(task.sourceId, duplicateId)
        result.skippedTasks += 1
        reportProgress('tasks', position, total, t('taskTransferFiles.checkingTask', { at: position, total }))
        continue
      }
      if (task.repeatGroupId && !groupIds.has(task.repeatGroupId)) groupIds.set(task.repeatGroupId, randomUuid())
      const previousId = taskIds.get(task.repeatGeneratedFromSourceId ?? '') ?? null
      if (task.repeatGeneratedFromSourceId && !previousId) warnMissingPrevious(task)
      const createdTask = await createTask(task, {
        title: task.title,
        description: task.description,
        status: task.status,
        priority: task.priority,
        isCompleted: task.isCompleted,
        completedAt: task.completedAt ?? null,
        sortOrder: task.sortOrder,
        dueDate: task.dueDate,
        dueAt: task.dueAt,
        startDate: task.startDate,
        noteId: null,
        parentId,
        projectId,
        ...getRepeatFields(task),
        ...readPlainFields(task),
        repeatGroupId: groupIds.get(task.repeatGroupId ?? '') ?? null,
        repeatGeneratedFromId: previousId,
        ...(task.repeatNumber && { repeatNumber: task.repeatNumber }),
        ...(task.repeatSeriesDay && { repeatSeriesDay: task.repeatSeriesDay }),
        copyOf: task.sourceId,
        clientKey: `import-${importId}-${index}`,
      })
      created.tasks.push(createdTask.id)
      taskIds.set(task.sourceId, createdTask.id)
      createdTasks.set(task.sourceId, createdTask)
      result.createdTasks += 1
      reportProgress('tasks', position, total, t('taskTransferFiles.importingTask', { at: position, total }))
    }
  }

  function warn({ title }: TaskBackupTask, warning: TaskWarning, date?: string | null): void {
    warnings.push(t(`taskTransferFiles.${warning}`, { title, date }))
  }

  function warnMissingPrevious(task: TaskBackupTask): void {
    warn(task, 'sourceMissing')
  }

  /** Creates a task. A retry with the same idempotency key returns the task created by the first request. */
  async function createTask(source: TaskBackupTask, task: NewTask & { clientKey: string }): Promise<Task> {
    try {
      return await server.createTask(task)
    } catch (error) {
      if (!wasRefused(error)) return server.createTask(task)
      // The task is created after all, without the link to its previous occurrence. It keeps its
      // `repeatGroupId` and its `clientKey`.
      if (error.code !== 'SUCCESSOR_EXISTS') throw error
      warnMissingPrevious(source)
      return createTask(source, { ...task, repeatGeneratedFromId: null })
    }
  }

  function withReadableDates(task: TaskBackupTask): TaskBackupTask {
    const dates = { dueDate: task.dueDate, dueAt: task.dueAt, startDate: task.startDate }
    for (const name of ['dueDate', 'dueAt', 'startDate'] as const) {
      // Cuts off a trailing Z, so 09:00Z is read as 09:00 and not shifted to another time zone.
      // `undefined` stands for an unreadable date, which is reported with its original text and
      // then replaced by `null`.
      const date = readTaskDate(dates[name]?.replace(/Z$/, '') ?? null)
      if (date === undefined) warn(task, 'dateUnreadable', dates[name])
      dates[name] = date ?? null
    }
    return { ...task, ...dates }
  }

  function getRepeatFields(task: TaskBackupTask) {
    let { repeatRule } = task
    // Expects dates that went through `withReadableDates`: a due date that couldn't be read is
    // `null` by now, so the repetition is dropped here too.
    if (repeatRule !== 'none' && !task.dueDate && !task.dueAt) {
      warn(task, 'noDueDate')
      repeatRule = 'none'
    } else if (repeatRule === 'custom' && !task.repeatRuleJson) {
      warn(task, 'ruleInvalid')
      repeatRule = 'none'
    }
    // Evaluated after the corrections above, so a rule that was dropped also loses its end date
    // and count.
    const isRepeating = repeatRule !== 'none'
    return {
      repeatRule,
      repeatInterval: task.repeatInterval,
      repeatEndDate: isRepeating ? (readTaskDate(task.repeatEndDate) ?? null) : null,
      repeatEndCount: isRepeating ? task.repeatEndCount : null,
      repeatRuleJson: repeatRule === 'custom' ? task.repeatRuleJson : null,
    }
  }

  async function reorder(): Promise<void> {
    // Groups only created tasks, by their parent on the server. Existing siblings keep their
    // positions.
    const siblings = new Map<string, { id: string; sortOrder: number }[]>()
    for (const { sourceId, sortOrder } of data.tasks) {
      const task = createdTasks.get(sourceId)
      if (!task) continue
      const group = siblings.get(task.parentId ?? '') ?? []
      group.push({ id: task.id, sortOrder })
      siblings.set(task.parentId ?? '', group)
    }
    for (const group of siblings.values()) {
      group.sort((a, b) => a.sortOrder - b.sortOrder)
      // With 450 siblings, this sends 200, 200 and 50. A failed request is ignored, because the
      // tasks were already created with their `sortOrder`.
      for (let start = 0; start < group.length; start += maxReordered) {
        await server.reorder(group.slice(start, start + maxReordered)).catch(() => {})
      }
    }
  }

  /** Assigns labels, and reuses existing ones with the same name. */
  async function writeLabels(): Promise<void> {
    // Includes tasks that were skipped as duplicates, since they have an entry in `taskIds` as
    // well.
    const labelled = data.tasks.filter(({ sourceId, labels }) => labels?.length && taskIds.has(sourceId))
    if (labelled.length === 0) return
    const ids = new Map((await server.metadata()).labels.map(({ id, name }) => [normalizeMatchKey(name), id]))
    for (const { sourceId, labels = [] } of labelled) {
      const labelIds: string[] = []
      for (const label of labels) {
        const key = normalizeMatchKey(label.name)
        if (!ids.has(key)) {
          const { id } = (await server.createLabel(label)).label
          created.labels.push(id)
          // The next task with this label finds it here, so each new label is created only once.
          ids.set(key, id)
        }
        labelIds.push(ids.get(key) ?? '')
      }
      // An existing task also keeps its own labels.
      await server.setLabels(taskIds.get(sourceId) ?? '', labelIds)
    }
  }

  async function writeRelations(): Promise<void> {
    const total = data.dependencies.length + data.reminders.length
    let position = 0
    const reportRestored = () =>
      reportProgress('relations', position, total, t('taskTransferFiles.restoringLink', { at: position, total }))
    reportProgress('relations', 0, total, t('taskTransferFiles.restoringLinks'))
    // Holds existing and newly created links, so a link that is repeated in the file is skipped as
    // well.
    const pairs = new Set(dependencies.map((edge) => `${edge.predecessorTaskId} ${edge.successorTaskId}`))
    for (const { predecessorSourceId, successorSourceId } of data.dependencies) {
      position += 1
      const predecessorTaskId = taskIds.get(predecessorSourceId)
      const successorTaskId = taskIds.get(successorSourceId)
      const pair = `${predecessorTaskId} ${successorTaskId}`
      // Skips links with an end that has no task on the server, links from a task to itself, and
      // links that already exist.
      if (!predecessorTaskId || !successorTaskId || predecessorTaskId === successorTaskId || pairs.has(pair)) {
        result.skippedDependencies += 1
        continue
      }
      const edge = { predecessorTaskId, successorTaskId, type: 'finish_to_start' } as const
      created.dependencies.push((await server.createDependency(edge)).id)
      pairs.add(pair)
      result.createdDependencies += 1
      reportRestored()
    }
    const remindersByTask = new Map<string, TaskReminder[]>()
    const createdTaskIds = new Set([...createdTasks.values()].map(({ id }) => id))
    for (const { taskSourceId, offsetMinutes, enabled, snoozedUntil } of data.reminders) {
      position += 1
      const taskId = taskIds.get(taskSourceId)
      // Loads reminders only once per task, and only for tasks that existed before. A task created
      // in this run starts with an empty list, which saves a request.
      const taskReminders =
        taskId && (remindersByTask.get(taskId) ?? (createdTaskIds.has(taskId) ? [] : await server.reminders(taskId)))
      if (taskReminders) remindersByTask.set(taskId, taskReminders)
      if (!taskReminders || taskReminders.some((reminder) => reminder.offsetMinutes === offsetMinutes)) {
        result.skippedReminders += 1
        continue
      }
      const reminder = await server.createReminder(taskId, offsetMinutes)
      created.reminders.push(reminder.id)
      // A second request is needed only for reminders that are switched off or snoozed, since
      // creation takes just the task and the offset.
      if (!enabled || snoozedUntil) {
        const base = { enabled: !!reminder.enabled, snoozedUntil: reminder.snoozedUntil }
        await server.updateReminder(reminder.id, { enabled: !!enabled, snoozedUntil }, base)
      }
      // Adds to the list in `remindersByTask`, so two entries of 30 minutes for the same task give
      // one reminder.
      taskReminders.push(reminder)
      result.createdReminders += 1
      reportRestored()
    }
  }
}

/** Tasks with equal keys are duplicates if their parents and images are also the same. */
function taskDuplicateKey(
  task: Pick<TaskBackupTask, 'title' | 'description' | 'startDate' | 'dueDate' | 'dueAt'> & {
    /**
     * Left open, because tasks from the file and from the server both pass through here and are
     * normalized below.
     */
    status: unknown
    priority: unknown
  },
  project: string | undefined,
  parentPath: string,
): string {
  // The control character keeps neighbouring fields apart: without it, "ab" and "c" would give the
  // same key as "a" and "bc". A field missing from the key would let tasks that differ only in
  // that field count as duplicates.
  return [
    normalizeMatchKey(withoutPictures(task.title)),
    withoutPictures(task.description ?? '').trim(),
    normalizeTaskStatus(task.status),
    normalizeTaskPriority(task.priority),
    task.startDate ?? '',
    task.dueDate ?? '',
    task.dueAt ?? '',
    normalizeMatchKey(project ?? ''),
    normalizeMatchKey(withoutPictures(parentPath)),
  ].join('\u001f')
}

/** Removes image URLs, which differ between servers and imports. */
function withoutPictures(text: string): string {
  // Empties the address but keeps the image and its alt text: `![a](/api/task-attachments/7)`
  // becomes `![a]()`. Tasks with and without a picture therefore still differ, and images from
  // other addresses stay unchanged.
  return text.replace(/(!\[[^\]]*\]\()[^)\s]*\/api\/task-attachments\/[^)\s]+\)/g, '$1)')
}
