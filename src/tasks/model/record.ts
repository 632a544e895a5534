import type { Task } from '@/api/routes/tasks'
import { clampTaskInteger } from './fields'

/** What only the server says of a task. */
type GivenField =
  ('id' | 'userId' | 'workspaceId' | 'createdAt' | 'updatedAt') | ('activeReminderCount' | 'creatorName' | 'clientKey')

/** They depend on one another, or name something: requests, backups and tables have a rule of their own for each. */
type RuledField =
  | ('title' | 'description' | 'priority' | 'sortOrder' | 'noteId' | 'parentId' | 'projectId')
  | ('status' | 'isCompleted' | 'completedAt' | 'startDate' | 'dueDate' | 'dueAt')
  | `repeat${string}`
  | `capture${string}`

/** What a new task has, and all that can be written in one: the server's columns and the copies on devices follow. */
export const newTask: Required<Omit<Task, GivenField>> = {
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

/** All others. Each makes its exact form of whatever a request, a backup or the cell of a table holds; all three follow. */
const plainFields = {
  estimatedMinutes(value: unknown): number | null {
    const minutes = clampTaskInteger(value, 0, 100_000, -1)
    return minutes < 0 ? null : minutes
  },
} satisfies { [Name in Exclude<keyof typeof newTask, RuledField>]: (value: unknown) => (typeof newTask)[Name] }

export type PlainFields = { [Name in keyof typeof plainFields]: ReturnType<(typeof plainFields)[Name]> }

export const plainFieldNames = Object.keys(plainFields) as (keyof PlainFields)[]

/** Those that the record has. */
export function readPlainFields(record: object): Partial<PlainFields> {
  const values = record as Record<string, unknown>
  const present = plainFieldNames.filter((name) => name in values)
  return Object.fromEntries(present.map((name) => [name, plainFields[name](values[name])]))
}
