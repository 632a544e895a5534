/*
 * Renders the planner against an in-memory list of blocks and checks what survives when tasks, the
 * date or the blocks change around the user. The mocked requests share the `blocks` array:
 * creating pushes to it and loading reads it, so later tests also see what earlier ones added.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import type { PlannedBlock } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import { startI18n } from '@/i18n'
import type { TaskList } from '../page/useTaskList'
import { TaskTimePlanner } from './TaskTimePlanner'

const startAt = new Date().toISOString()
const blockOf = (id: string): PlannedBlock => ({
  id: `hour ${id}`,
  taskId: id,
  startAt,
  endAt: startAt,
  taskTitle: id,
  isCompleted: 0,
  estimatedMinutes: null,
})
const blocks = ['Seeds', 'Fence', 'Gate'].map(blockOf)
// `vi.mock` is hoisted above the declaration of `blocks`, so the array may only be read when the
// request is called.
vi.mock('../planning/requests', () => ({ listTimeBlocks: async () => ({ response: { blocks }, isFresh: true }) }))
vi.mock('@/api/routes/taskPlans', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  createTimeBlock: async (times: object) => {
    const block = { ...blockOf('Gate'), ...times, id: 'planned' }
    // The planner loads the day again after a change, and that answer must contain the new block.
    blocks.push(block)
    return block
  },
}))

startI18n()
afterEach(cleanup)

it('shows changes by others, but keeps the edited time block and the selected task', async () => {
  const taskOf = (id: string, title = id) => ({ id, title, priority: 2, isCompleted: 0 }) as Task
  const screenOf = (tasks: Task[]) => (
    <TaskTimePlanner standalone list={{ tasks, state: 'ready' } as unknown as TaskList} toServerId={(id) => id} />
  )
  const { rerender } = render(screenOf(['Seeds', 'Fence', 'Gate'].map((id) => taskOf(id))))
  const hours = () => screen.queryAllByRole('listitem').map(({ textContent }) => textContent)
  await waitFor(() => expect(hours()).toHaveLength(3))
  const choice = screen.getByLabelText<HTMLSelectElement>('Task')
  expect(choice.value).toBe('Seeds')
  fireEvent.click(screen.getAllByRole('button', { name: 'Adjust' })[0] as HTMLElement)
  // Removes Seeds and Fence and renames Gate. Fence's block disappears with its task, while that
  // of Seeds stays because its fields are open.
  rerender(screenOf([taskOf('New'), taskOf('Gate', 'Garden gate')]))
  expect(hours()).toEqual([expect.stringContaining('Seeds'), expect.stringContaining('Garden gate')])
  // Seeds is no longer offered, and `New` must not be selected in its place.
  expect(choice.value).toBe('')
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(hours()).toEqual([expect.stringContaining('Garden gate')])
})

it('switches to the new day when left open overnight', async () => {
  // Fakes only `Date`, so that the timers behind the waiting queries keep running.
  vi.useFakeTimers({ now: new Date(2025, 5, 11, 15), toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { findByText } = render(
    <TaskTimePlanner standalone list={{ tasks: [], state: 'ready' } as unknown as TaskList} toServerId={(id) => id} />,
  )
  await findByText(/Jun 11/)
  vi.setSystemTime(new Date(2025, 5, 12, 8))
  fireEvent.focus(window)
  await findByText(/Jun 12/)
})

it('stays on the day of a block that ends at midnight', async () => {
  vi.useFakeTimers({ now: new Date(2025, 5, 11, 23, 5), toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const tasks = [{ id: 'Gate', title: 'Gate', priority: 2, isCompleted: 0 }] as Task[]
  render(<TaskTimePlanner standalone list={{ tasks, state: 'ready' } as unknown as TaskList} toServerId={(id) => id} />)
  fireEvent.click(await screen.findByRole('button', { name: 'Schedule' }))
  // 23:30 plus 30 minutes ends at 00:00 on the next day, so the form keeps its start instead of
  // moving on to the end of the block.
  await screen.findByText('00:00 · 30m')
  screen.getByText(/Jun 11/)
  expect(screen.getByLabelText<HTMLInputElement>('Start').value).toBe('23:30')
})
