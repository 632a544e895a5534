import type { Task, TaskChange, TaskMergeMetadata } from '@/api/routes/tasks'
import { clamp } from '@/lib/clamp'

/* Days and times are texts without a zone, "2024-05-06" and "2024-05-06T09:30". They sort in the order of time. */

type DateText = string | null | undefined

export const taskDatePart = (value: DateText) => (value ?? '').replace(' ', 'T').split('T')[0] ?? ''

export const taskTimePart = (value: DateText) => ((value ?? '').replace(' ', 'T').split('T')[1] ?? '').slice(0, 5)

export function withTimeOf(earlier: DateText, day: string): string {
  const time = taskTimePart(earlier)
  return time ? `${day}T${time}` : day
}

type TaskDates = Pick<Task, 'startDate' | 'dueDate' | 'dueAt'>

export const isAllDayTask = (task: TaskDates) => taskScheduleKind(task) === 'all-day'

function taskScheduleKind({ startDate, dueDate, dueAt }: TaskDates): 'unscheduled' | 'timed' | 'all-day' {
  const dates = [startDate, dueDate, dueAt]
  if (!dates.some(taskDatePart)) return 'unscheduled'
  return dates.some(hasTimeOfDay) ? 'timed' : 'all-day'
}

const hasTimeOfDay = (value: DateText) => /[T ]\d{2}:\d{2}/.test(value ?? '')

export function composeStartDate(date: string, time: string): string | null {
  if (!date) return null
  return time ? `${date}T${time.slice(0, 5)}` : date
}

export const composeDueAt = (date: string, time: string) => (date && time ? `${date}T${time.slice(0, 5)}` : null)

export function isStartAfterDue(start: DateText, dueDate: DateText, dueAt: DateText): boolean {
  const from = (start ?? '').replace(' ', 'T')
  const to = (dueAt || dueDate || '').replace(' ', 'T')
  if (!from || !to) return false
  if (from.slice(0, 10) !== to.slice(0, 10)) return from.slice(0, 10) > to.slice(0, 10)
  return from.includes('T') && to.includes('T') && from > to
}

export function taskDueDay({ dueAt, dueDate }: Pick<Task, 'dueAt' | 'dueDate'>): string | null {
  return taskDatePart(dueAt) || taskDatePart(dueDate) || null
}

/** Keeps the time of day when the date changes; clearing the date also ends the repetition. */
export function buildDueDatePatch(task: Pick<Task, 'dueAt' | 'repeatRule'>, date: string): TaskChange {
  if (date) {
    return { dueDate: date, ...(hasTimeOfDay(task.dueAt) && { dueAt: composeDueAt(date, taskTimePart(task.dueAt)) }) }
  }
  const repeats = task.repeatRule && task.repeatRule !== 'none'
  return {
    dueDate: null,
    dueAt: null,
    ...(repeats && { repeatRule: 'none', repeatInterval: 1, repeatEndDate: null, repeatEndCount: null }),
  }
}

export function clampTaskInteger(value: unknown, min: number, max: number, fallback: number): number {
  const number = parseNumber(value)
  return Number.isFinite(number) ? clamp(Math.trunc(number), min, max) : fallback
}

/** Parses a number from imported records, which may contain any type; NaN if it isn't one. */
function parseNumber(value: unknown): number {
  const isNumber = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '')
  return isNumber ? Number(value) : Number.NaN
}

export function normalizeWeekdays(value: unknown): number[] {
  if (!Array.isArray(value)) return []
  const days = value.map(parseNumber).filter((day) => Number.isInteger(day) && day >= 0 && day <= 6)
  return [...new Set(days)].sort((a, b) => a - b)
}

export function withoutMergeMetadata<T extends object>(fields: T): T {
  const {
    titleStep: _title,
    descriptionStep: _description,
    descriptionBase: _base,
    descriptionWriter: _descriptionWriter,
    writer: _writer,
    ...change
  } = fields as T & TaskMergeMetadata
  return change as T
}

/** Fields that are only merged as a whole: mixing two users' values would give a rule that neither has set. */
export const atomicFieldGroups = [
  ['repeatRule', 'repeatInterval', 'repeatRuleJson'],
  ['repeatEndDate', 'repeatEndCount'],
] as const

/** Extends a change to whole field groups, and returns the previous values as its merge base. */
export function toAtomicChange(task: Task, fields: TaskChange): { fields: TaskChange; base: TaskChange } {
  const pick = (names: readonly string[]) =>
    Object.fromEntries(names.map((name) => [name, task[name as keyof Task]])) as TaskChange
  const groupFields = atomicFieldGroups.filter((names) => names.some((name) => name in fields)).flat()
  const due = 'dueDate' in fields || 'dueAt' in fields ? ['dueDate', 'dueAt'] : []
  return { fields: { ...pick(groupFields), ...fields }, base: pick([...Object.keys(fields), ...groupFields, ...due]) }
}
