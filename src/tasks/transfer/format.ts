/*
 * Defines the backup format and turns untyped data into it. The validator checks version, format
 * and list sizes, reads projects and tasks with cleaned texts, clamped numbers and defaults, and
 * rejects repeated ids and loops of parents before it reads the relations. It accepts the server's
 * field names as well as those of the backup, so exports and files take the same path. References
 * to absent parents and projects aren't errors; the summary reports them as warnings. The small
 * readers for words, dates and numbers also serve the CSV import.
 */
import type { TaskPriority, TaskRepeatKind, TaskStatus } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { isSupportedDay } from '@/lib/dateKeys'
import { isRecord } from '@/lib/isRecord'
import { type PlainFields, readPlainFields } from '../model/record'
import { toStoredRepeatRule } from '../model/repeatRule'
import './texts'

export interface TaskBackupProject {
  sourceId: string
  name: string
  icon: string
  color: string
  sortOrder: number
  createdAt?: string
  updatedAt?: string
}

export interface TaskBackupTask extends Partial<PlainFields> {
  sourceId: string
  title: string
  description: string
  /**
   * Also 1 if `status` is `done`. The reverse doesn't hold: a completed task may have another
   * status.
   */
  isCompleted: 0 | 1
  priority: TaskPriority
  dueDate: string | null
  dueAt: string | null
  startDate: string | null
  /** The linked note in the source space. */
  noteId: string | null
  parentSourceId: string | null
  projectSourceId: string | null
  sortOrder: number
  status: TaskStatus
  createdAt?: string
  updatedAt?: string
  repeatRule: TaskRepeatKind
  repeatInterval: number
  repeatEndDate: string | null
  repeatEndCount: number | null
  repeatGroupId: string | null
  repeatGeneratedFromSourceId: string | null
  repeatRuleJson: string | null
  /** Older files lack these. */
  repeatNumber?: number
  repeatSeriesDay?: string
  labels?: readonly TaskBackupLabel[]
  /** Since version 2. */
  completedAt?: string | null
}

export interface TaskBackupLabel {
  name: string
  color: string
}

interface TaskBackupDependency {
  predecessorSourceId: string
  successorSourceId: string
  type: 'finish_to_start'
}

interface TaskBackupReminder {
  taskSourceId: string
  offsetMinutes: number
  enabled: 0 | 1
  snoozedUntil: string | null
}

/** An export of a space's tasks. Entries refer to each other by their source ids. */
export interface TaskBackup {
  format: 'sorna-task-backup'
  version: 1 | 2
  exportedAt: string
  source: { workspace: string; app: 'sorna-note' }
  data: {
    projects: TaskBackupProject[]
    tasks: TaskBackupTask[]
    dependencies: TaskBackupDependency[]
    reminders: TaskBackupReminder[]
  }
}

export interface TaskBackupSummary {
  projects: number
  tasks: number
  subtasks: number
  completed: number
  dependencies: number
  reminders: number
  warnings: string[]
}

const maxProjects = 500
const maxTasks = 5000
/**
 * Applies to dependencies and reminders separately.
 */
const maxRelations = 20_000
const maxLabels = 100
export const TASK_BACKUP_MAX_FILE_BYTES = 10 * 2 ** 20
/** The server's limits, so that no text is truncated. */
const maxTitleLength = 20_000
const maxDescriptionLength = 1_000_000

/**
 * Words must be in lower case here, because `normalizeWord` lowers the input before the lookup.
 */
const statuses = indexByWord<TaskStatus>([
  ['todo', 'todo|to do|open|not started|待办|待处理|未开始|未完成'],
  ['doing', 'doing|in-progress|in progress|进行中'],
  ['blocked', 'blocked|阻塞|已阻塞'],
  ['done', 'done|completed|complete|已完成|完成'],
])
const priorities = indexByWord<TaskPriority>([
  [1, '1|low|低'],
  [2, '2|medium|normal|中'],
  [3, '3|high|高'],
])
const repeatKinds: readonly string[] = ['daily', 'weekly', 'monthly', 'yearly', 'custom']
const trueWords = ['1', 'true', 'yes', 'y', 'done', 'completed', '是', '已完成']

/**
 * Makes each alternative a key of its own: `[1, '1|low|低']` gives three entries with the value 1.
 */
function indexByWord<T>(values: readonly [T, string][]): ReadonlyMap<string, T> {
  return new Map(values.flatMap(([value, words]) => words.split('|').map((word): [string, T] => [word, value])))
}

export function cleanText(value: unknown, maxLength: number): string {
  if (value === null || value === undefined) return ''
  // NUL characters go first, so they don't use up the length. Numbers and booleans become text: 0
  // gives `0`.
  return String(value).replaceAll('\u0000', '').slice(0, maxLength)
}

/**
 * Blank text becomes null, which lets callers add a default with `??`.
 */
export const cleanOptionalText = (value: unknown, maxLength = 128) => cleanText(value, maxLength).trim() || null

/**
 * `  Home   Office ` and `home office` get the same key.
 */
export const normalizeMatchKey = (text: string) => text.trim().replace(/\s+/g, ' ').toLocaleLowerCase()

const normalizeWord = (value: unknown) => cleanText(value, 200).trim().toLowerCase()

/**
 * Gives undefined for an unknown word, by which the CSV import knows when to warn; the `normalize`
 * functions below use a default instead.
 */
export const readTaskStatus = (value: unknown) => statuses.get(normalizeWord(value))
export const readTaskPriority = (value: unknown) => priorities.get(normalizeWord(value))

export const normalizeTaskStatus = (value: unknown) => readTaskStatus(value) ?? 'todo'

export const normalizeTaskPriority = (value: unknown) => readTaskPriority(value) ?? 2

export const parseYesFlag = (value: unknown) => (trueWords.includes(normalizeWord(value)) ? 1 : 0)

export function normalizeRepeatKind(value: unknown): TaskRepeatKind {
  const word = normalizeWord(value)
  return repeatKinds.includes(word) ? (word as TaskRepeatKind) : 'none'
}

export function clampInteger(value: unknown, fallback: number, min: number, max: number): number {
  // `Number` turns null and empty text into 0, so these are clamped and don't get the fallback.
  // With the range 1 to 999, 2.6 gives 3, 5000 gives 999 and `abc` gives the fallback.
  const number = value === undefined ? Number.NaN : Number(value)
  return Number.isFinite(number) ? clamp(Math.round(number), min, max) : fallback
}

/**
 * Converts a day, perhaps with a time, to the format of tasks. Accepts `2025/3/5` and a space before the time, as in
 * spreadsheets. Returns null for an empty text, and undefined if it isn't a date.
 */
export function readTaskDate(text: string | null): string | null | undefined {
  if (!text?.trim()) return null
  // Several separators before the time are allowed, as `normalizeDate` in the CSV import can leave
  // a `T` followed by a space. Seconds are matched but dropped.
  const parts = /^(\d{4})[-/](\d{1,2})[-/](\d{1,2})(?:[T ]+(\d{1,2}):(\d{2})(?::\d{2}(?:\.\d+)?)?)?$/.exec(text.trim())
  if (!parts) return undefined
  const padTwo = (part = '') => part.padStart(2, '0')
  const day = `${parts[1]}-${padTwo(parts[2])}-${padTwo(parts[3])}`
  if (!isSupportedDay(day)) return undefined
  if (!parts[4]) return day
  // `2025/3/5 9:05` gives `2025-03-05T09:05`, while `24:00` isn't accepted.
  return Number(parts[4]) < 24 && Number(parts[5]) < 60 ? `${day}T${padTwo(parts[4])}:${parts[5]}` : undefined
}

type Fields = Record<string, unknown>

/** Validates and normalizes a backup. Accepts versions 1 and 2, and returns version 2. */
export function validateTaskBackupV2(value: unknown): TaskBackup {
  if (!isRecord(value)) throw new Error(t('taskTransferFiles.noBackup'))
  const file = value as Fields
  const version = Number(file.version ?? Number.NaN)
  if (!Number.isFinite(version) || version < 1 || version > 2) {
    throw new Error(t('taskTransferFiles.unknownVersion', { value: file.version ?? '' }))
  }
  if (file.format !== 'sorna-task-backup') throw new Error(t('taskTransferFiles.unknownFormat'))
  const data = asFields(file.data)
  // A missing list counts as empty, so a backup may consist of tasks alone.
  const readList = (name: string) => (Array.isArray(data[name]) ? (data[name] as unknown[]).map(asFields) : [])
  const lists = {
    projects: readList('projects'),
    tasks: readList('tasks'),
    dependencies: readList('dependencies'),
    reminders: readList('reminders'),
  }
  // Comes before the entries are cleaned one by one, so that work isn't done for a file over the
  // limits.
  checkLimits(lists)
  const projects = lists.projects.map(readProject)
  const tasks = lists.tasks.map(readTask)
  requireUnique(projects, (id) => t('taskTransferFiles.twoProjectsShareId', { id }))
  // Must precede `rejectCycles`, which looks parents up by id and would find just one of two tasks
  // with the same id.
  requireUnique(tasks, (id) => t('taskTransferFiles.twoTasksShareId', { id }))
  rejectCycles(tasks)
  const source = asFields(file.source)
  return {
    format: 'sorna-task-backup',
    version: 2,
    exportedAt: cleanOptionalText(file.exportedAt, 64) ?? new Date().toISOString(),
    source: { workspace: cleanText(source.workspace, 200) || 'personal', app: 'sorna-note' },
    data: {
      projects,
      tasks,
      dependencies: lists.dependencies.map(readDependency),
      reminders: lists.reminders.map(readReminder),
    },
  }
}

/**
 * Replaces anything but an object with an empty one, so the readers can access fields without
 * checks and apply their defaults or errors.
 */
const asFields = (value: unknown) => (value && typeof value === 'object' ? (value as Fields) : {})

function checkLimits({
  projects,
  tasks,
  dependencies,
  reminders,
}: Record<keyof TaskBackup['data'], readonly Fields[]>): void {
  if (projects.length > maxProjects) {
    throw new Error(t('taskTransferFiles.moreThanProjects', { most: maxProjects }))
  }
  if (tasks.length > maxTasks) {
    throw new Error(t('taskTransferFiles.moreThanTasks', { most: maxTasks }))
  }
  if (Math.max(dependencies.length, reminders.length) > maxRelations) {
    throw new Error(t('taskTransferFiles.tooManyLinks', { most: maxRelations }))
  }
}

/**
 * A name is required; other fields have defaults or may be absent. A project without an id gets
 * one from its position, `project-1` for the first.
 */
function readProject(fields: Fields, index: number): TaskBackupProject {
  const name = cleanText(fields.name, 200).trim()
  if (!name) throw new Error(t('taskTransferFiles.projectHasNoName', { value: index + 1 }))
  return {
    sourceId: readId(fields, 'sourceId', 'id') ?? `project-${index + 1}`,
    name,
    icon: cleanOptionalText(fields.icon, 20) ?? '📁',
    color: cleanOptionalText(fields.color, 32) ?? '#6366f1',
    sortOrder: readSortOrder(fields, index),
    ...readTimestamps(fields),
  }
}

/**
 * Without a usable number, entries keep their order in the file.
 */
const readSortOrder = (fields: Fields, index: number) => clampInteger(fields.sortOrder, index, -1_000_000, 1_000_000)

function readTimestamps(fields: Fields): { updatedAt?: string; createdAt?: string } {
  const createdAt = cleanOptionalText(fields.createdAt, 64)
  const updatedAt = cleanOptionalText(fields.updatedAt, 64)
  return { ...(createdAt && { createdAt }), ...(updatedAt && { updatedAt }) }
}

/**
 * The long name is the backup's, the short one the server's. The short one counts only if the long
 * one is null or missing: an empty text there gives null.
 */
function readId(fields: Fields, longName: string, shortName: string): string | null {
  return cleanOptionalText(fields[longName] ?? fields[shortName], 200)
}

function readTask(fields: Fields, index: number): TaskBackupTask {
  const title = cleanText(fields.title, maxTitleLength).trim()
  if (!title) throw new Error(t('taskTransferFiles.taskHasNoTitle', { value: index + 1 }))
  const isMarkedCompleted = parseYesFlag(fields.isCompleted)
  const status = fields.status == null ? (isMarkedCompleted ? 'done' : 'todo') : normalizeTaskStatus(fields.status)
  const isCompleted = status === 'done' || isMarkedCompleted ? 1 : 0
  const repeatRule = normalizeRepeatKind(fields.repeatRule)
  const isRepeating = repeatRule !== 'none'
  // End date and end count are dropped if the task doesn't repeat. Null and empty counts are
  // tested apart, because `clampInteger` would turn them into 1 instead of leaving the series
  // without an end count.
  const endCount = fields.repeatEndCount
  return {
    sourceId: readId(fields, 'sourceId', 'id') ?? `task-${index + 1}`,
    title,
    description: cleanText(fields.description, maxDescriptionLength),
    isCompleted,
    priority: normalizeTaskPriority(fields.priority),
    dueDate: cleanOptionalText(fields.dueDate),
    dueAt: cleanOptionalText(fields.dueAt),
    startDate: cleanOptionalText(fields.startDate),
    noteId: cleanOptionalText(fields.noteId, 200),
    parentSourceId: readId(fields, 'parentSourceId', 'parentId'),
    projectSourceId: readId(fields, 'projectSourceId', 'projectId'),
    sortOrder: readSortOrder(fields, index),
    status,
    ...readTimestamps(fields),
    repeatRule,
    repeatInterval: clampInteger(fields.repeatInterval, 1, 1, 999),
    repeatEndDate: isRepeating ? cleanOptionalText(fields.repeatEndDate) : null,
    repeatEndCount: isRepeating && endCount != null && endCount !== '' ? clampInteger(endCount, 1, 1, 999) : null,
    repeatGroupId: cleanOptionalText(fields.repeatGroupId, 200),
    repeatGeneratedFromSourceId: readId(fields, 'repeatGeneratedFromSourceId', 'repeatGeneratedFromId'),
    repeatRuleJson: toStoredRepeatRule(fields.repeatRuleJson),
    ...readSeriesPosition(fields),
    ...readLabels(fields),
    completedAt: normalizeCompletedAt(fields.completedAt, !!isCompleted),
    ...readPlainFields(fields),
  }
}

/**
 * Without a list, the key is left out. Labels without a name are dropped after the cut to
 * `maxLabels`, and an unreadable color gets the default.
 */
function readLabels({ labels }: Fields): Pick<TaskBackupTask, 'labels'> {
  if (!Array.isArray(labels)) return {}
  const validLabels = labels.slice(0, maxLabels).map((label) => {
    const { name, color } = asFields(label)
    return {
      name: cleanText(name, 200).trim(),
      color: /^#[0-9a-f]{3,8}$/i.test(String(color)) ? String(color) : '#6366f1',
    }
  })
  return { labels: validLabels.filter(({ name }) => name) }
}

/** The task's position in its series, for rules with an end count or on the 31st. */
function readSeriesPosition(fields: Fields): Pick<TaskBackupTask, 'repeatNumber' | 'repeatSeriesDay'> {
  // A blank number must not reach `clampInteger`, which would make it 1; it is left out instead.
  const number = cleanOptionalText(fields.repeatNumber)
  // Cuts off a time; an unreadable day is left out.
  const seriesDay = readTaskDate(cleanOptionalText(fields.repeatSeriesDay))?.slice(0, 10)
  return {
    ...(number && { repeatNumber: clampInteger(number, 1, 1, 1_000_000) }),
    ...(seriesDay && { repeatSeriesDay: seriesDay }),
  }
}

function normalizeCompletedAt(value: unknown, isCompleted: boolean): string | null {
  // An open task has no completion time, even if the file gives one.
  if (!isCompleted || typeof value !== 'string' || !value.trim()) return null
  // The server's timestamps are in UTC without a zone.
  const isServerTimestamp = /^\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}$/.test(value.trim())
  // The added `Z` makes `2027-01-31 14:30:00` count as UTC; without it, `Date` would read it as
  // local time.
  const time = new Date(isServerTimestamp ? `${value.trim().replace(' ', 'T')}Z` : value)
  return Number.isNaN(time.getTime()) ? null : time.toISOString()
}

/**
 * Both ends are required, but neither is looked up among the tasks.
 */
function readDependency(fields: Fields, index: number): TaskBackupDependency {
  const predecessorSourceId = readId(fields, 'predecessorSourceId', 'predecessorTaskId')
  const successorSourceId = readId(fields, 'successorSourceId', 'successorTaskId')
  if (!predecessorSourceId || !successorSourceId) {
    throw new Error(t('taskTransferFiles.dependencyNamesNoTask', { value: index + 1 }))
  }
  return { predecessorSourceId, successorSourceId, type: 'finish_to_start' }
}

function readReminder(fields: Fields, index: number): TaskBackupReminder {
  const taskSourceId = readId(fields, 'taskSourceId', 'taskId')
  if (!taskSourceId) throw new Error(t('taskTransferFiles.reminderNamesNoTask', { value: index + 1 }))
  // The offset is limited to 365 days in either direction (365 × 1440 = 525,600 minutes). A
  // reminder without `enabled` is on.
  return {
    taskSourceId,
    offsetMinutes: clampInteger(fields.offsetMinutes, 0, -525_600, 525_600),
    enabled: fields.enabled === undefined ? 1 : parseYesFlag(fields.enabled),
    snoozedUntil: cleanOptionalText(fields.snoozedUntil, 64),
  }
}

/**
 * Stops at the first repeated id. Generated ids take part too: a given `task-2` clashes with the
 * second task if that has none.
 */
function requireUnique(entries: readonly { sourceId: string }[], createMessage: (id: string) => string): void {
  const seenIds = new Set<string>()
  for (const { sourceId } of entries) {
    if (seenIds.has(sourceId)) throw new Error(createMessage(sourceId))
    seenIds.add(sourceId)
  }
}

/**
 * Follows each task's parents upwards until it reaches a root, an absent parent or a task already
 * known to be free of loops. Meeting a task of the current path again proves a loop.
 */
function rejectCycles(tasks: readonly TaskBackupTask[]): void {
  const byId = new Map(tasks.map((task) => [task.sourceId, task]))
  // Spares later walks the part of a hierarchy that an earlier one has covered, so shared
  // ancestors aren't followed again for every subtask.
  const acyclicIds = new Set<string>()
  for (const task of tasks) {
    const path: TaskBackupTask[] = []
    const seen = new Set<TaskBackupTask>()
    for (let current: TaskBackupTask | undefined = task; current && !acyclicIds.has(current.sourceId); ) {
      if (seen.has(current)) {
        // The path may enter the loop from outside: for A below B, B below C and C below B, the
        // message names B and C but not A.
        const chain = path
          .slice(path.indexOf(current))
          .map(({ title }) => title)
          .join(' → ')
        throw new Error(t('taskTransferFiles.tasksSubtasksOneAnother', { chain }))
      }
      path.push(current)
      seen.add(current)
      current = current.parentSourceId ? byId.get(current.parentSourceId) : undefined
    }
    // The walk ended without a loop, so none of these tasks can be part of one or lead to one.
    for (const { sourceId } of path) acyclicIds.add(sourceId)
  }
}

export function summarizeTaskBackup({ data }: TaskBackup): TaskBackupSummary {
  const { projects, tasks, dependencies, reminders } = data
  const taskIds = new Set(tasks.map(({ sourceId }) => sourceId))
  const projectIds = new Set(projects.map(({ sourceId }) => sourceId))
  const count = (matches: (task: TaskBackupTask) => unknown) => tasks.filter(matches).length
  // Counts references to absent tasks, which are reported but not refused.
  const missingParentCount = count(({ parentSourceId }) => parentSourceId && !taskIds.has(parentSourceId))
  const missingProjectCount = count(({ projectSourceId }) => projectSourceId && !projectIds.has(projectSourceId))
  const linkedNoteCount = count(({ noteId }) => noteId)
  // A count of 0 leaves false in the list, which the filter below removes.
  const warnings = [
    missingParentCount > 0 && t('taskTransferFiles.parentsMissing', { orphans: missingParentCount }),
    missingProjectCount > 0 && t('taskTransferFiles.projectsMissing', { homeless: missingProjectCount }),
    linkedNoteCount > 0 && t('taskTransferFiles.taskSWereLinked', { linked: linkedNoteCount }),
  ]
  return {
    projects: projects.length,
    tasks: tasks.length,
    subtasks: count(({ parentSourceId }) => parentSourceId),
    completed: count(({ status, isCompleted }) => status === 'done' || isCompleted),
    dependencies: dependencies.length,
    reminders: reminders.length,
    warnings: warnings.filter((warning) => warning !== false),
  }
}
