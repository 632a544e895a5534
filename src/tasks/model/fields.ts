import type { Task, TaskChange, TaskMergeMetadata } from '@/api/routes/tasks'
import { clamp } from '@/lib/clamp'

/*
 * Days and times of a task are texts without a zone: "2024-05-06", and "2024-05-06T09:30" with a time of day. Both sort
 * in the order of time.
 */

type DateText = string | null | undefined

export const taskDatePart = (value: DateText) => (value ?? '').replace(' ', 'T').split('T')[0] ?? ''

export const taskTimePart = (value: DateText) => ((value ?? '').replace(' ', 'T').split('T')[1] ?? '').slice(0, 5)

/** The day, with the time that was there before. */
export function withTimeOf(earlier: DateText, day: string): string {
  const time = taskTimePart(earlier)
  return time ? `${day}T${time}` : day
}

/** What a task of its own needs no server for: whether it is due, starts or repeats. */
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

/** null: due on a whole day, or not at all. */
export const composeDueAt = (date: string, time: string) => (date && time ? `${date}T${time.slice(0, 5)}` : null)

export function isStartAfterDue(start: DateText, dueDate: DateText, dueAt: DateText): boolean {
  const from = (start ?? '').replace(' ', 'T')
  const to = (dueAt || dueDate || '').replace(' ', 'T')
  if (!from || !to) return false
  if (from.slice(0, 10) !== to.slice(0, 10)) return from.slice(0, 10) > to.slice(0, 10)
  return from.includes('T') && to.includes('T') && from > to
}

/** The task's due day in one word, whichever of the two fields holds it. */
export function taskDueDay({ dueAt, dueDate }: Pick<Task, 'dueAt' | 'dueDate'>): string | null {
  return taskDatePart(dueAt) || taskDatePart(dueDate) || null
}

/** A time of day stays when the day changes; without a day, nothing can repeat. */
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
  const number = numberIn(value)
  return Number.isFinite(number) ? clamp(Math.trunc(number), min, max) : fallback
}

/** Records from files and other programs may hold anything in its place. */
function numberIn(value: unknown): number {
  const isNumber = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '')
  return isNumber ? Number(value) : Number.NaN
}

export function normalizeWeekdays(value: unknown): number[] {
  if (!Array.isArray(value)) return []
  const days = value.map(numberIn).filter((day) => Number.isInteger(day) && day >= 0 && day <= 6)
  return [...new Set(days)].sort((a, b) => a - b)
}

/** The fields of the task itself, without what tells the server where its words come from. */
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

/** Half of one person's and half of another's would be a rule that nobody has chosen. */
export const atomicFieldGroups = [
  ['repeatRule', 'repeatInterval', 'repeatRuleJson'],
  ['repeatEndDate', 'repeatEndCount'],
] as const

/** Some fields of a task that is shown, with all that belongs to them, and what they were before. */
export function toAtomicChange(task: Task, fields: TaskChange): { fields: TaskChange; base: TaskChange } {
  const pick = (names: readonly string[]) =>
    Object.fromEntries(names.map((name) => [name, task[name as keyof Task]])) as TaskChange
  const wholes = atomicFieldGroups.filter((names) => names.some((name) => name in fields)).flat()
  const due = 'dueDate' in fields || 'dueAt' in fields ? ['dueDate', 'dueAt'] : []
  return { fields: { ...pick(wholes), ...fields }, base: pick([...Object.keys(fields), ...wholes, ...due]) }
}
