/*
 * Reconciles a sent task with what is stored by now, before the result is validated and saved. The
 * general save merger first decides which of the sent fields count as changes. If the input has a
 * `base`, the values that the sender started from, this result is refined: fields that belong
 * together stay together, dates are merged by day and time, and an outdated status is dropped.
 */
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
  const mergeSave = createSaveMerger(db)

  return function mergeTaskSave(user: Principal, stored: Stored, input: Input): Input {
    const { descriptionBase, descriptionWriter, ...sent } = input
    if (descriptionBase !== undefined) {
      // Older clients send a base only for the description.
      const { description, descriptionStep, ...others } = sent
      const base = { description: descriptionBase }
      const descriptionChange = { description, descriptionStep, base, writer: descriptionWriter }
      // The description is merged by itself, so that its base isn't taken for that of the other
      // fields. Neither part contains `descriptionBase`, so the recursion ends after one level.
      return { ...mergeTaskSave(user, stored, others), ...mergeTaskSave(user, stored, descriptionChange) }
    }
    const { title, description } = stored
    const change = mergeSave(user, `task ${stored.id}`, sent, { title, description })
    if (!sent.base) return change
    const base = inputOf(sent.base)
    for (const group of atomicFieldGroups) {
      if (!group.some((name) => name in change)) continue
      // Once one field of a group counts as changed, all sent fields of the group are taken, so
      // that the sender's combination isn't torn apart.
      for (const name of group) if (name in sent) change[name] = sent[name]
    }
    if ('startDate' in change && 'startDate' in base) Object.assign(change, mergeStart(stored, sent, base))
    if (('dueDate' in change || 'dueAt' in change) && ('dueDate' in base || 'dueAt' in base)) {
      Object.assign(change, mergeDue(stored, sent, base))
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

interface DayAndTime {
  day: string
  time: string
}

const dayAndTimeOf = (value: string | null | undefined): DayAndTime => ({
  day: taskDatePart(value),
  time: taskTimePart(value),
})

/** Merges concurrent changes of the day and the time of a due date. */
function mergeDayAndTime(base: DayAndTime, sent: DayAndTime, stored: DayAndTime): DayAndTime {
  // Without a stored day there is nothing to merge with, and a merged time could end up without a
  // day.
  if (!stored.day) return sent
  // If the base is the 10th at 09:00, one person sends 11:00 and another has stored the 12th, the
  // result is the 12th at 11:00.
  return { day: sent.day === base.day ? stored.day : sent.day, time: sent.time === base.time ? stored.time : sent.time }
}

function mergeStart({ startDate }: Stored, sent: Input, base: Input): Partial<Task> {
  const [baseStart, sentStart] = [base, sent].map((fields) => dayAndTimeOf(textOf(fields, 'startDate')))
  const { day, time } = mergeDayAndTime(baseStart as DayAndTime, sentStart as DayAndTime, dayAndTimeOf(startDate))
  return { startDate: composeStartDate(day, time) }
}

function mergeDue(stored: Stored, sent: Input, base: Input): Partial<Task> {
  const dueOf = (fields: Input) => ({
    dueDate: textOf(fields, 'dueDate') ?? null,
    dueAt: textOf(fields, 'dueAt') ?? null,
  })
  const baseDue = { day: taskDueDay(dueOf(base)) ?? '', time: taskTimePart(dueOf(base).dueAt) }
  const { dueDate, dueAt } = dueOf(sent)
  // The day in `dueAt` takes precedence over `dueDate`. A field that wasn't sent counts as
  // unchanged and takes its value from the base.
  const sentDue = {
    day: taskDatePart(dueAt) || ('dueDate' in sent ? taskDatePart(dueDate) : baseDue.day),
    time: 'dueAt' in sent ? taskTimePart(dueAt) : baseDue.time,
  }
  const { day, time } = mergeDayAndTime(baseDue, sentDue, {
    day: taskDueDay(stored) ?? '',
    time: taskTimePart(stored.dueAt),
  })
  return { dueDate: day || null, dueAt: composeDueAt(day, time) }
}
