import type { Task } from '@/api/routes/tasks'
import {
  atomicFieldGroups,
  composeDueAt,
  composeStartDate,
  taskDatePart,
  taskDueDay,
  taskTimePart,
} from '@/tasks/model/fields'
import { type Input, inputOf, textOf } from '../requests/input'
import { createSaveMerger } from '../requests/saveMerger'
import type { Database, Principal } from '../types'

type Stored = Pick<Task, 'id' | 'title' | 'description' | 'isCompleted' | 'startDate' | 'dueDate' | 'dueAt'>

/** Merges concurrent changes of a task. Returns the fields that the sender changed, merged with others' changes. */
export function createTaskSaveMerger(db: Database) {
  const changesOf = createSaveMerger(db)

  return function changesIn(user: Principal, stored: Stored, input: Input): Input {
    const { descriptionBase, descriptionWriter, ...sent } = input
    if (descriptionBase !== undefined) {
      // Older clients send a base only for the description.
      const { description, descriptionStep, ...others } = sent
      const base = { description: descriptionBase }
      const words = { description, descriptionStep, base, writer: descriptionWriter }
      return { ...changesIn(user, stored, others), ...changesIn(user, stored, words) }
    }
    const { title, description } = stored
    const change = changesOf(user, `task ${stored.id}`, sent, { title, description })
    if (!sent.base) return change
    const base = inputOf(sent.base)
    for (const whole of atomicFieldGroups) {
      if (!whole.some((name) => name in change)) continue
      for (const name of whole) if (name in sent) change[name] = sent[name]
    }
    if ('startDate' in change && 'startDate' in base) Object.assign(change, startAfter(stored, sent, base))
    if (('dueDate' in change || 'dueAt' in change) && ('dueDate' in base || 'dueAt' in base)) {
      Object.assign(change, dueAfter(stored, sent, base))
    }
    // The task was completed in the meantime, so moving it on an outdated board doesn't reopen it.
    const isOpen = ({ status }: Input) => status !== undefined && status !== 'done'
    if (stored.isCompleted && isOpen(base) && isOpen(sent)) {
      delete change.status
      delete change.isCompleted
    }
    return change
  }
}

interface Moment {
  day: string
  time: string
}

const momentOf = (value: string | null | undefined): Moment => ({ day: taskDatePart(value), time: taskTimePart(value) })

/** Merges concurrent changes of the day and the time of a due date. */
function joinMoments(before: Moment, own: Moment, now: Moment): Moment {
  if (!now.day) return own
  return { day: own.day === before.day ? now.day : own.day, time: own.time === before.time ? now.time : own.time }
}

function startAfter({ startDate }: Stored, sent: Input, base: Input): Partial<Task> {
  const [before, own] = [base, sent].map((fields) => momentOf(textOf(fields, 'startDate')))
  const { day, time } = joinMoments(before as Moment, own as Moment, momentOf(startDate))
  return { startDate: composeStartDate(day, time) }
}

function dueAfter(stored: Stored, sent: Input, base: Input): Partial<Task> {
  const dueOf = (fields: Input) => ({
    dueDate: textOf(fields, 'dueDate') ?? null,
    dueAt: textOf(fields, 'dueAt') ?? null,
  })
  const before = { day: taskDueDay(dueOf(base)) ?? '', time: taskTimePart(dueOf(base).dueAt) }
  const { dueDate, dueAt } = dueOf(sent)
  const own = {
    day: taskDatePart(dueAt) || ('dueDate' in sent ? taskDatePart(dueDate) : before.day),
    time: 'dueAt' in sent ? taskTimePart(dueAt) : before.time,
  }
  const { day, time } = joinMoments(before, own, { day: taskDueDay(stored) ?? '', time: taskTimePart(stored.dueAt) })
  return { dueDate: day || null, dueAt: composeDueAt(day, time) }
}
