/*
 * Tests that ticked tasks keep their places until five seconds after the last tick, and that
 * another view ends this at once. `showList` renders the hook and gives each test a way to tick
 * and to read the rows as one string.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Task } from '@/api/routes/tasks'
import { orderTasksIncompleteFirst } from '../model/tree'
import { useSteadyOrder } from './useSteadyOrder'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const open = (...ids: string[]) => ids.map((id) => ({ id, isCompleted: 0 }) as Task)
const done = (...ids: string[]) => ids.map((id) => ({ id, isCompleted: 1 }) as Task)

/**
 * The hook's third argument makes `own` the only id that counts as added by the user.
 */
function showList(tasks: readonly Task[]) {
  const { result, rerender } = renderHook(({ tasks, view }) => useSteadyOrder(tasks, view, new Set(['own'])), {
    initialProps: { tasks, view: 'all' },
  })
  return {
    // `hold()` has to run before the new tasks are rendered, because it saves the list that is
    // shown at that moment.
    tick: (next: readonly Task[], view = 'all') => {
      act(() => result.current.hold())
      rerender({ tasks: next, view })
    },
    /** Ticked tasks have a "+". */
    rows: () =>
      result.current
        .orderSteadily((all) => orderTasksIncompleteFirst(all))
        .map(({ id, isCompleted }) => (isCompleted ? `${id}+` : id))
        .join(' '),
  }
}

// The columns are the case, the tasks after the tick, the rows while the order is held, and the
// rows once it has settled.
it.each([
  ['a ticked task stays until then', [...done('a'), ...open('b', 'c')], 'a+ b c', 'b c a+'],
  ['so does one ticked by a colleague', [...done('a', 'b'), ...open('c')], 'a+ b+ c', 'c a+ b+'],
  ['the next task of a routine waits', [...open('next'), ...done('a'), ...open('b', 'c')], 'a+ b c', 'next b c a+'],
  [
    'a new task of the user is shown at once, and stays when it is ticked',
    [...done('own', 'a'), ...open('b', 'c')],
    'own+ a+ b c',
    'b c own+ a+',
  ],
  ['a dragged task moves at once', [...done('a'), ...open('c', 'b')], 'a+ c b', 'c b a+'],
  ['a deleted task vanishes at once', [...done('a'), ...open('c')], 'a+ c', 'c a+'],
])('orders a list five seconds after the last tick: %s', (_, next, before, after) => {
  const list = showList(open('a', 'b', 'c'))
  list.tick(next)
  act(() => void vi.advanceTimersByTime(4900))
  // The second tick restarts the delay. The rows are read 9800 ms after the first tick but only
  // 4900 ms after the second, so they are still held. The last 100 ms complete the 5000.
  list.tick(next)
  act(() => void vi.advanceTimersByTime(4900))
  expect(list.rows()).toBe(before)
  act(() => void vi.advanceTimersByTime(100))
  expect(list.rows()).toBe(after)
})

it('orders the list at once when the user goes to another view', () => {
  const list = showList(open('a', 'b'))
  // No time passes here, so only the changed view can have released the order.
  list.tick([...done('a'), ...open('b')], 'completed')
  expect(list.rows()).toBe('b a+')
})
