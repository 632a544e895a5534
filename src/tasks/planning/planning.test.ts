/*
 * Checks the date rules shared by the planning views: overdue tasks, resized bars, dependency
 * arrows, day plans, time blocks and time formats. The cases call the functions directly with
 * small hand-made tasks and a fixed `now`, so the results don't depend on the current date.
 */
import { describe, expect, it } from 'vitest'
import type { Task } from '@/api/routes/tasks'
import { isTaskOverdue } from '../model/filter'
import { normalizeDayPlanIds, orderDayPlanTasks, suggestMyDayTasks } from './myDay'
import { clipToDay, findOverlappingBlocks, formatDurationMinutes, nextHalfHourStart } from './planner'
import { parseDateValue } from './stats'
import { buildDependencyConnectorPoints, resizeGanttTask } from './timeline'

/**
 * The cast hides the fields left out here, so a function that starts to read another field needs a
 * default for it in this helper.
 */
const task = (id: string, fields: Partial<Task> = {}) =>
  ({ id, isCompleted: 0, priority: 2, startDate: null, dueDate: null, dueAt: null, ...fields }) as Task

describe('planning', () => {
  it('treats times as overdue to the minute, and days after they have ended', () => {
    const now = '2024-05-06T10:00'
    // A task without a time stays on time for the whole of its due day.
    expect(isTaskOverdue(task('a', { dueDate: '2024-05-06' }), now)).toBe(false)
    expect(isTaskOverdue(task('a', { dueDate: '2024-05-05' }), now)).toBe(true)
    // With a time, one minute past is enough, even though the due day is still today.
    expect(isTaskOverdue(task('a', { dueDate: '2024-05-06', dueAt: '2024-05-06T09:59' }), now)).toBe(true)
    expect(isTaskOverdue(task('a', { dueDate: '2024-05-05', isCompleted: 1 }), now)).toBe(false)
  })

  it('keeps the time of day of a resized bar, which never ends before it starts', () => {
    const due = task('a', { dueDate: '2025-06-20' })
    // The task has no start date, so its bar begins at the due day until the resize gives it one.
    expect(resizeGanttTask(due, 'start', '2025-06-18')).toEqual({ startDate: '2025-06-18', dueDate: '2025-06-20' })
    expect(resizeGanttTask(due, 'start', '2025-06-21')).toBeNull()
    const timed = task('a', { startDate: '2025-06-18T09:30', dueDate: '2025-06-20' })
    // The start moves by a day, and its 09:30 is carried over.
    expect(resizeGanttTask(timed, 'start', '2025-06-19')?.startDate).toBe('2025-06-19T09:30')
  })

  it('bends a dependency arrow after the end of the earlier bar', () => {
    const from = { left: 0, width: 100, row: 0 }
    // Bars in the same row need just a straight line.
    expect(buildDependencyConnectorPoints(from, { left: 200, width: 50, row: 0 })).toHaveLength(2)
    // Rows are 32 high, so the centres are 16 for row 0 and 2 × 32 + 16 = 80 for row 2. The bend
    // lies 8 behind the bar's end at 100.
    expect(buildDependencyConnectorPoints(from, { left: 200, width: 50, row: 2 })).toEqual([
      { x: 100, y: 16 },
      { x: 108, y: 16 },
      { x: 108, y: 80 },
      { x: 200, y: 80 },
    ])
  })

  it('limits a day plan to 200 tasks and three focus tasks', () => {
    const ids = Array.from({ length: 205 }, (_, index) => `${index}`)
    // The 206 ids hold '0' twice, which leaves 205, and the cut at 200 drops '204'. That id
    // therefore can't be a focus task, the second '1' is a duplicate, and '4' exceeds the limit of
    // three.
    const plan = normalizeDayPlanIds(['0', ...ids], ['204', '1', '1', '2', '3', '4'])
    expect([plan.taskIds.length, plan.focusTaskIds]).toEqual([200, ['1', '2', '3']])
    const tasks = [task('0'), task('1'), task('2', { isCompleted: 1 })]
    // Task '2' is completed but has focus, so it precedes '0'. The planned ids without a task
    // vanish.
    expect(orderDayPlanTasks(tasks, plan).map(({ id }) => id)).toEqual(['1', '2', '0'])
  })

  it('suggests overdue tasks first', () => {
    const tasks = [
      task('today', { dueDate: '2024-05-06', priority: 3 }),
      task('late', { dueDate: '2024-05-01', priority: 1 }),
      task('planned', { dueDate: '2024-05-06' }),
      task('later', { dueDate: '2024-05-07' }),
    ]
    // 'late' wins despite its lower priority, and 'later' is neither overdue nor due on this day.
    expect(suggestMyDayTasks(tasks, '2024-05-06', ['planned']).map(({ id }) => id)).toEqual(['late', 'today'])
  })

  it('does not treat adjacent blocks as overlapping', () => {
    const block = (id: string, from: string, to: string) => ({
      id,
      taskId: id,
      startAt: `2024-05-06T${from}:00Z`,
      endAt: `2024-05-06T${to}:00Z`,
    })
    const nine = block('nine', '09:00', '10:00')
    // The later block is passed first to show that the order of the input doesn't matter.
    expect(findOverlappingBlocks([block('ten', '10:00', '11:00'), nine]).size).toBe(0)
    expect([...findOverlappingBlocks([block('half', '09:30', '11:00'), nine])].sort()).toEqual(['half', 'nine'])
  })

  it('splits a block across midnight between both days', () => {
    // Built from local time (month 4 is May), so midnight falls inside the block in whatever time
    // zone the test runs.
    const at = (day: number, hours: number) => new Date(2024, 4, day, hours).toISOString()
    const night = [{ startAt: at(6, 23), endAt: at(7, 1) }]
    expect(clipToDay(night, '2024-05-06')).toEqual([{ startAt: at(6, 23), endAt: at(7, 0) }])
    expect(clipToDay(night, '2024-05-07')).toEqual([{ startAt: at(7, 0), endAt: at(7, 1) }])
  })

  it('formats and suggests times', () => {
    expect([0, 90, 120].map((minutes) => formatDurationMinutes(minutes))).toEqual([
      '0 分钟',
      '1 小时 30 分钟',
      '2 小时',
    ])
    expect([0, 90, 120].map((minutes) => formatDurationMinutes(minutes, false))).toEqual(['0m', '1h 30m', '2h'])
    const at = (hours: number, minutes: number) => nextHalfHourStart(new Date(2024, 4, 6, hours, minutes))
    // Exactly 10:30 moves on to 11:00, since the suggestion lies after the given minute.
    expect([at(10, 0), at(10, 10), at(10, 30), at(10, 45), at(23, 45)]).toEqual([
      '10:30',
      '10:30',
      '11:00',
      '11:00',
      '00:00',
    ])
    // A time without a zone is read as UTC, but a bare day as local midnight.
    expect(parseDateValue('2024-05-06 10:00')?.toISOString()).toBe('2024-05-06T10:00:00.000Z')
    expect(parseDateValue('2024-05-06')?.getHours()).toBe(0)
  })
})
