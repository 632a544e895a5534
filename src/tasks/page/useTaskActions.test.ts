/*
 * Checks which date fields are sent when a task is moved to another day.
 */
import { expect, it, vi } from 'vitest'
import type { Task } from '@/api/routes/tasks'
import type { ShownTasks } from './useShownTasks'
import { useTaskActions } from './useTaskActions'
import type { TaskList } from './useTaskList'
import type { TaskView } from './useTaskView'

it.each([
  ['later', '2026-03-12', { dueDate: '2026-03-12', dueAt: '2026-03-12T15:00' }],
  [
    'before its start',
    '2026-03-02',
    { dueDate: '2026-03-02', dueAt: '2026-03-02T15:00', startDate: '2026-03-02T09:00' },
  ],
])('a task dragged in the calendar keeps its start if it is not after the due day: %s', (_, day, expected) => {
  const task = { id: 'a', startDate: '2026-03-05T09:00', dueDate: '2026-03-09', dueAt: '2026-03-09T15:00' } as Task
  const update = vi.fn()
  const list = { tasks: [task], update } as unknown as TaskList
  const actions = useTaskActions(list, { keepListed: vi.fn() } as unknown as TaskView, {} as ShownTasks)
  actions.moveToDay('a', day)
  // The start is 5 March: a move to 12 March leaves it out, a move to 2 March sends it along, with
  // its time kept.
  expect(update.mock.lastCall?.[1]).toEqual(expected)
})
