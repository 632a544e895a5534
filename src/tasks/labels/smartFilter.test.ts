/*
 * Checks the filter against four tasks and a fixed day, so the results don't depend on the clock.
 * Each table row puts its criteria over the empty filter. The expected ids stand in input order,
 * since filtering doesn't sort.
 */
import { expect, it } from 'vitest'
import type { TaskSmartFilter } from '@/api/routes/taskLabels'
import type { Task } from '@/api/routes/tasks'
import { emptyTaskSmartFilter, filterTasksBySmartFilter, isSmartFilterActive } from './smartFilter'

const task = (id: string, fields: Partial<Task> = {}) =>
  ({ id, title: id, isCompleted: 0, status: 'todo', priority: 2, projectId: null, ...fields }) as Task

/**
 * Two dates mark the end of the week: counted from 28 December, 3 January is six days ahead and
 * included, 4 January is seven and isn't. The finished task is due today, yet 'week' leaves it
 * out.
 */
const tasks = [
  task('today', { dueDate: '2024-12-28', projectId: 'p' }),
  task('newyear', { dueDate: '2025-01-03', priority: 3 }),
  task('later', { dueDate: '2025-01-04' }),
  task('done', { dueDate: '2024-12-28', isCompleted: 1 }),
]

const assignments = { today: ['a', 'b'], newyear: ['a'] }

it.each<[Partial<TaskSmartFilter>, string[]]>([
  [{ due: 'week' }, ['today', 'newyear']],
  [{ due: 'completed' }, ['done']],
  [{ statuses: ['done'] }, ['done']],
  [{ labelIds: ['a', 'b'] }, ['today', 'newyear']],
  [{ labelIds: ['a', 'b'], labelMode: 'all' }, ['today']],
  [{ projectId: null }, ['newyear', 'later', 'done']],
  [{ projectId: 'p' }, ['today']],
  [{ keyword: ' LATER ' }, ['later']],
  [{ priorities: [3] }, ['newyear']],
])('%o shows %o', (fields, ids) => {
  const filter = { ...emptyTaskSmartFilter(), ...fields }
  expect(isSmartFilterActive(filter)).toBe(true)
  expect(filterTasksBySmartFilter(tasks, filter, assignments, '2024-12-28').map(({ id }) => id)).toEqual(ids)
})

it('is inactive without any criteria', () => {
  expect(isSmartFilterActive({ ...emptyTaskSmartFilter(), keyword: '  ' })).toBe(false)
})
