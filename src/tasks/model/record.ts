import type { Task } from '@/api/routes/tasks'
import { clampTaskInteger } from './fields'

type ReadOnlyField =
  ('id' | 'userId' | 'workspaceId' | 'createdAt' | 'updatedAt') | ('activeReminderCount' | 'creatorName' | 'clientKey')

/** Fields that depend on others or refer to records: requests, backups and tables validate them separately. */
type SpecialField =
  | ('title' | 'description' | 'priority' | 'sortOrder' | 'noteId' | 'parentId' | 'projectId')
  | ('status' | 'isCompleted' | 'completedAt' | 'startDate' | 'dueDate' | 'dueAt')
  | `repeat${string}`
  | `capture${string}`

/** All writable task fields with their defaults. Server columns and device copies are derived from this. */
export const newTask: Required<Omit<Task, ReadOnlyField>> = {
  title: '',
  description: '',
  priority: 2,
  status: 'todo',
  isCompleted: 0,
  completedAt: null,
  startDate: null,
  dueDate: null,
  dueAt: null,
  noteId: null,
  parentId: null,
  projectId: null,
  sortOrder: 0,
  repeatRule: 'none',
  repeatInterval: 1,
  repeatRuleJson: null,
  repeatEndDate: null,
  repeatEndCount: null,
  repeatGroupId: null,
  repeatGeneratedFromId: null,
  repeatNumber: 1,
  repeatSeriesDay: null,
  estimatedMinutes: null,
  captureSourceType: null,
  captureSourceTitle: null,
}

/** All other fields, each with a function that normalizes values from requests, backups and table cells. */
const plainFields = {
  estimatedMinutes(value: unknown): number | null {
    const minutes = clampTaskInteger(value, 0, 100_000, -1)
    return minutes < 0 ? null : minutes
  },
} satisfies {
  [Name in Exclude<keyof typeof newTask, SpecialField>]: (value: unknown) => (typeof newTask)[Name]
}

export type PlainFields = { [Name in keyof typeof plainFields]: ReturnType<(typeof plainFields)[Name]> }

export const plainFieldNames = Object.keys(plainFields) as (keyof PlainFields)[]

export function readPlainFields(record: object): Partial<PlainFields> {
  const values = record as Record<string, unknown>
  const present = plainFieldNames.filter((name) => name in values)
  return Object.fromEntries(present.map((name) => [name, plainFields[name](values[name])]))
}
