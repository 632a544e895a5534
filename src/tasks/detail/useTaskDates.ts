/*
 * Holds editable copies of a task's start and due days and times, and turns edits into partial
 * task changes for `save`. `datesOf` splits the stored values into input strings, and an effect
 * repeats this when the stored dates change. The field setters go through `apply`, which shows the
 * new values and checks their order before saving. Switching all-day mode affects both dates at
 * once, so it does these steps itself and remembers the removed times.
 */
import { useEffect, useState } from 'react'
import type { Task, TaskChange } from '@/api/routes/tasks'
import {
  buildDueDatePatch,
  composeDueAt,
  composeStartDate,
  isAllDayTask,
  isStartAfterDue,
  taskDatePart,
  taskDueDay,
  taskTimePart,
} from '../model/fields'

/**
 * An empty string means that the day or time is not set.
 */
interface Dates {
  startDay: string
  startTime: string
  dueDay: string
  dueTime: string
}

/** Start and due dates with optional times. A start after the due date is shown as an error and not saved. */
export function useTaskDates(task: Task, save: (change: TaskChange) => void) {
  const [dates, setDates] = useState(() => datesOf(task))
  const [isAllDay, setAllDay] = useState(() => isAllDayTask(task))
  /** Times to restore when "all day" is switched off again. */
  const [times, setTimes] = useState(() => ({ startTime: dates.startTime, dueTime: dates.dueTime }))
  const [isRangeInvalid, setRangeInvalid] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: only these fields concern the inputs
  useEffect(() => {
    const next = datesOf(task)
    setDates(next)
    // Never switches on by itself: that would remove the time fields during typing.
    setAllDay((isOn) => isOn && isAllDayTask(task))
    setRangeInvalid(false)
    // Empty times are not remembered. Otherwise the times removed by `toggleAllDay` would be lost
    // as soon as its save brings the task back without them.
    if (next.startTime || next.dueTime) setTimes(next)
  }, [task.startDate, task.dueDate, task.dueAt])

  /** Shows the new dates, and saves them unless the start is after the due date. */
  const apply = (change: Partial<Dates>, patchOf: (next: Dates) => TaskChange) => {
    const next = { ...dates, ...change }
    setDates(next)
    const start = isAllDay ? next.startDay : composeStartDate(next.startDay, next.startTime)
    const dueAt = isAllDay ? null : composeDueAt(next.dueDay, next.dueTime)
    const isInvalid = isStartAfterDue(start, next.dueDay, dueAt)
    setRangeInvalid(isInvalid)
    if (!isInvalid) save(patchOf(next))
  }

  const startOf = ({ startDay, startTime }: Dates) =>
    isAllDay ? startDay || null : composeStartDate(startDay, startTime)

  return {
    dates,
    isAllDay,
    isRangeInvalid,
    canBeAllDay: dates.startDay !== '' || dates.dueDay !== '',
    // Clearing the day also clears its time. Any other day adds nothing to the change, so a start
    // at 09:00 keeps its time when moved to the next day.
    setStartDay: (startDay: string) =>
      apply({ startDay, ...(!startDay && { startTime: '' }) }, (next) => ({ startDate: startOf(next) })),
    setStartTime: (startTime: string) => {
      setTimes({ ...times, startTime })
      apply({ startTime }, (next) => ({ startDate: startOf(next) }))
    },
    setDueDay: (dueDay: string) =>
      apply({ dueDay, ...(!dueDay && { dueTime: '' }) }, (next) => {
        const dueAt = isAllDay ? null : composeDueAt(next.dueDay, next.dueTime)
        // The null must come last, to replace any `dueAt` of the patch in all-day mode.
        return { ...buildDueDatePatch({ ...task, dueAt }, dueDay), ...(isAllDay && { dueAt: null }) }
      }),
    setDueTime: (dueTime: string) => {
      setTimes({ ...times, dueTime })
      apply({ dueTime }, (next) => ({ dueDate: next.dueDay || null, dueAt: composeDueAt(next.dueDay, next.dueTime) }))
    },
    // Switching off without remembered times changes only the mode and saves nothing.
    toggleAllDay: (isOn: boolean) => {
      setAllDay(isOn)
      if (isOn) {
        if (dates.startTime || dates.dueTime) setTimes(dates)
        setDates({ ...dates, startTime: '', dueTime: '' })
        setRangeInvalid(isStartAfterDue(dates.startDay, dates.dueDay, null))
        save({ startDate: dates.startDay || null, dueDate: dates.dueDay || null, dueAt: null })
      } else if (times.startTime || times.dueTime) {
        setDates({ ...dates, ...times })
        // Uses the remembered times, because `dates` still holds the blank ones during this call.
        const startDate = composeStartDate(dates.startDay, times.startTime)
        const dueAt = composeDueAt(dates.dueDay, times.dueTime)
        setRangeInvalid(isStartAfterDue(startDate, dates.dueDay, dueAt))
        save({ startDate, dueAt })
      }
    },
  }
}

function datesOf(task: Task): Dates {
  return {
    startDay: taskDatePart(task.startDate),
    startTime: taskTimePart(task.startDate),
    dueDay: taskDueDay(task) ?? '',
    dueTime: taskTimePart(task.dueAt),
  }
}
