import type { TaskPriority, TaskRepeatKind, TaskStatus } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { isDayWithinReach } from '@/lib/dateKeys'
import { isRecord } from '@/lib/isRecord'
import { type PlainFields, readPlainFields } from '../model/record'
import { storedRepeatRule } from '../model/repeatRule'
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
const maxRelations = 20_000
const maxLabels = 100
export const TASK_BACKUP_MAX_FILE_BYTES = 10 * 2 ** 20
/** The server's limits, so that no text is truncated. */
const maxTitleLength = 20_000
const maxDescriptionLength = 1_000_000

const statuses = byWord<TaskStatus>([
  ['todo', 'todo|to do|open|not started|待办|待处理|未开始|未完成'],
  ['doing', 'doing|in-progress|in progress|进行中'],
  ['blocked', 'blocked|阻塞|已阻塞'],
  ['done', 'done|completed|complete|已完成|完成'],
])
const priorities = byWord<TaskPriority>([
  [1, '1|low|低'],
  [2, '2|medium|normal|中'],
  [3, '3|high|高'],
])
const repeatKinds: readonly string[] = ['daily', 'weekly', 'monthly', 'yearly', 'custom']
const yes = ['1', 'true', 'yes', 'y', 'done', 'completed', '是', '已完成']

function byWord<T>(values: readonly [T, string][]): ReadonlyMap<string, T> {
  return new Map(values.flatMap(([value, words]) => words.split('|').map((word): [string, T] => [word, value])))
}

export function cleanText(value: unknown, longest: number): string {
  if (value === null || value === undefined) return ''
  return String(value).replaceAll('\u0000', '').slice(0, longest)
}

export const cleanOptionalText = (value: unknown, longest = 128) => cleanText(value, longest).trim() || null

export const normalizeMatchKey = (text: string) => text.trim().replace(/\s+/g, ' ').toLocaleLowerCase()

const wordOf = (value: unknown) => cleanText(value, 200).trim().toLowerCase()

/** Both return undefined for unknown words. */
export const readTaskStatus = (value: unknown) => statuses.get(wordOf(value))
export const readTaskPriority = (value: unknown) => priorities.get(wordOf(value))

export const normalizeTaskStatus = (value: unknown) => readTaskStatus(value) ?? 'todo'

export const normalizeTaskPriority = (value: unknown) => readTaskPriority(value) ?? 2

export const parseYesFlag = (value: unknown) => (yes.includes(wordOf(value)) ? 1 : 0)

export function normalizeRepeatKind(value: unknown): TaskRepeatKind {
  const word = wordOf(value)
  return repeatKinds.includes(word) ? (word as TaskRepeatKind) : 'none'
}

export function clampInteger(value: unknown, otherwise: number, least: number, most: number): number {
  const number = value === undefined ? Number.NaN : Number(value)
  return Number.isFinite(number) ? clamp(Math.round(number), least, most) : otherwise
}

/**
 * Converts a day, perhaps with a time, to the format of tasks. Accepts `2025/3/5` and a space before the time, as in
 * spreadsheets. Returns null for an empty text, and undefined if it isn't a date.
 */
export function readTaskDate(text: string | null): string | null | undefined {
  if (!text?.trim()) return null
  const parts = /^(\d{4})[-/](\d{1,2})[-/](\d{1,2})(?:[T ]+(\d{1,2}):(\d{2})(?::\d{2}(?:\.\d+)?)?)?$/.exec(text.trim())
  if (!parts) return undefined
  const two = (part = '') => part.padStart(2, '0')
  const day = `${parts[1]}-${two(parts[2])}-${two(parts[3])}`
  if (!isDayWithinReach(day)) return undefined
  if (!parts[4]) return day
  return Number(parts[4]) < 24 && Number(parts[5]) < 60 ? `${day}T${two(parts[4])}:${parts[5]}` : undefined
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
  const listOf = (name: string) => (Array.isArray(data[name]) ? (data[name] as unknown[]).map(asFields) : [])
  const lists = {
    projects: listOf('projects'),
    tasks: listOf('tasks'),
    dependencies: listOf('dependencies'),
    reminders: listOf('reminders'),
  }
  checkLimits(lists)
  const projects = lists.projects.map(readProject)
  const tasks = lists.tasks.map(readTask)
  requireUnique(projects, (id) => t('taskTransferFiles.twoProjectsShareId', { id }))
  requireUnique(tasks, (id) => t('taskTransferFiles.twoTasksShareId', { id }))
  refuseCycles(tasks)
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

function readProject(fields: Fields, index: number): TaskBackupProject {
  const name = cleanText(fields.name, 200).trim()
  if (!name) throw new Error(t('taskTransferFiles.projectHasNoName', { value: index + 1 }))
  return {
    sourceId: idOf(fields, 'sourceId', 'id') ?? `project-${index + 1}`,
    name,
    icon: cleanOptionalText(fields.icon, 20) ?? '📁',
    color: cleanOptionalText(fields.color, 32) ?? '#6366f1',
    sortOrder: orderOf(fields, index),
    ...times(fields),
  }
}

const orderOf = (fields: Fields, index: number) => clampInteger(fields.sortOrder, index, -1_000_000, 1_000_000)

function times(fields: Fields): { updatedAt?: string; createdAt?: string } {
  const createdAt = cleanOptionalText(fields.createdAt, 64)
  const updatedAt = cleanOptionalText(fields.updatedAt, 64)
  return { ...(createdAt && { createdAt }), ...(updatedAt && { updatedAt }) }
}

function idOf(fields: Fields, longName: string, shortName: string): string | null {
  return cleanOptionalText(fields[longName] ?? fields[shortName], 200)
}

function readTask(fields: Fields, index: number): TaskBackupTask {
  const title = cleanText(fields.title, maxTitleLength).trim()
  if (!title) throw new Error(t('taskTransferFiles.taskHasNoTitle', { value: index + 1 }))
  const isFlagged = parseYesFlag(fields.isCompleted)
  const status = fields.status == null ? (isFlagged ? 'done' : 'todo') : normalizeTaskStatus(fields.status)
  const isCompleted = status === 'done' || isFlagged ? 1 : 0
  const repeatRule = normalizeRepeatKind(fields.repeatRule)
  const ends = repeatRule !== 'none'
  const endCount = fields.repeatEndCount
  return {
    sourceId: idOf(fields, 'sourceId', 'id') ?? `task-${index + 1}`,
    title,
    description: cleanText(fields.description, maxDescriptionLength),
    isCompleted,
    priority: normalizeTaskPriority(fields.priority),
    dueDate: cleanOptionalText(fields.dueDate),
    dueAt: cleanOptionalText(fields.dueAt),
    startDate: cleanOptionalText(fields.startDate),
    noteId: cleanOptionalText(fields.noteId, 200),
    parentSourceId: idOf(fields, 'parentSourceId', 'parentId'),
    projectSourceId: idOf(fields, 'projectSourceId', 'projectId'),
    sortOrder: orderOf(fields, index),
    status,
    ...times(fields),
    repeatRule,
    repeatInterval: clampInteger(fields.repeatInterval, 1, 1, 999),
    repeatEndDate: ends ? cleanOptionalText(fields.repeatEndDate) : null,
    repeatEndCount: ends && endCount != null && endCount !== '' ? clampInteger(endCount, 1, 1, 999) : null,
    repeatGroupId: cleanOptionalText(fields.repeatGroupId, 200),
    repeatGeneratedFromSourceId: idOf(fields, 'repeatGeneratedFromSourceId', 'repeatGeneratedFromId'),
    repeatRuleJson: storedRepeatRule(fields.repeatRuleJson),
    ...placeInSeries(fields),
    ...labelsOf(fields),
    completedAt: normalizeCompletedAt(fields.completedAt, !!isCompleted),
    ...readPlainFields(fields),
  }
}

function labelsOf({ labels }: Fields): Pick<TaskBackupTask, 'labels'> {
  if (!Array.isArray(labels)) return {}
  const read = labels.slice(0, maxLabels).map((label) => {
    const { name, color } = asFields(label)
    return {
      name: cleanText(name, 200).trim(),
      color: /^#[0-9a-f]{3,8}$/i.test(String(color)) ? String(color) : '#6366f1',
    }
  })
  return { labels: read.filter(({ name }) => name) }
}

/** The task's position in its series, for rules with an end count or on the 31st. */
function placeInSeries(fields: Fields): Pick<TaskBackupTask, 'repeatNumber' | 'repeatSeriesDay'> {
  const number = cleanOptionalText(fields.repeatNumber)
  const seriesDay = readTaskDate(cleanOptionalText(fields.repeatSeriesDay))?.slice(0, 10)
  return {
    ...(number && { repeatNumber: clampInteger(number, 1, 1, 1_000_000) }),
    ...(seriesDay && { repeatSeriesDay: seriesDay }),
  }
}

function normalizeCompletedAt(value: unknown, isCompleted: boolean): string | null {
  if (!isCompleted || typeof value !== 'string' || !value.trim()) return null
  // The server's timestamps are in UTC without a zone.
  const isServers = /^\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}$/.test(value.trim())
  const time = new Date(isServers ? `${value.trim().replace(' ', 'T')}Z` : value)
  return Number.isNaN(time.getTime()) ? null : time.toISOString()
}

function readDependency(fields: Fields, index: number): TaskBackupDependency {
  const predecessorSourceId = idOf(fields, 'predecessorSourceId', 'predecessorTaskId')
  const successorSourceId = idOf(fields, 'successorSourceId', 'successorTaskId')
  if (!predecessorSourceId || !successorSourceId) {
    throw new Error(t('taskTransferFiles.dependencyNamesNoTask', { value: index + 1 }))
  }
  return { predecessorSourceId, successorSourceId, type: 'finish_to_start' }
}

function readReminder(fields: Fields, index: number): TaskBackupReminder {
  const taskSourceId = idOf(fields, 'taskSourceId', 'taskId')
  if (!taskSourceId) throw new Error(t('taskTransferFiles.reminderNamesNoTask', { value: index + 1 }))
  return {
    taskSourceId,
    offsetMinutes: clampInteger(fields.offsetMinutes, 0, -525_600, 525_600),
    enabled: fields.enabled === undefined ? 1 : parseYesFlag(fields.enabled),
    snoozedUntil: cleanOptionalText(fields.snoozedUntil, 64),
  }
}

function requireUnique(entries: readonly { sourceId: string }[], say: (id: string) => string): void {
  const known = new Set<string>()
  for (const { sourceId } of entries) {
    if (known.has(sourceId)) throw new Error(say(sourceId))
    known.add(sourceId)
  }
}

function refuseCycles(tasks: readonly TaskBackupTask[]): void {
  const byId = new Map(tasks.map((task) => [task.sourceId, task]))
  const isFree = new Set<string>()
  for (const task of tasks) {
    const walk: TaskBackupTask[] = []
    const seen = new Set<TaskBackupTask>()
    for (let at: TaskBackupTask | undefined = task; at && !isFree.has(at.sourceId); ) {
      if (seen.has(at)) {
        const chain = walk
          .slice(walk.indexOf(at))
          .map(({ title }) => title)
          .join(' → ')
        throw new Error(t('taskTransferFiles.tasksSubtasksOneAnother', { chain }))
      }
      walk.push(at)
      seen.add(at)
      at = at.parentSourceId ? byId.get(at.parentSourceId) : undefined
    }
    for (const { sourceId } of walk) isFree.add(sourceId)
  }
}

export function summarizeTaskBackup({ data }: TaskBackup): TaskBackupSummary {
  const { projects, tasks, dependencies, reminders } = data
  const taskIds = new Set(tasks.map(({ sourceId }) => sourceId))
  const projectIds = new Set(projects.map(({ sourceId }) => sourceId))
  const count = (is: (task: TaskBackupTask) => unknown) => tasks.filter(is).length
  const orphans = count(({ parentSourceId }) => parentSourceId && !taskIds.has(parentSourceId))
  const homeless = count(({ projectSourceId }) => projectSourceId && !projectIds.has(projectSourceId))
  const linked = count(({ noteId }) => noteId)
  const warnings = [
    orphans > 0 && t('taskTransferFiles.parentsMissing', { orphans }),
    homeless > 0 && t('taskTransferFiles.projectsMissing', { homeless }),
    linked > 0 && t('taskTransferFiles.taskSWereLinked', { linked }),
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
