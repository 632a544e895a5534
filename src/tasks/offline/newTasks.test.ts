/*
 * Runs new tasks through the offline layer against a mocked server. The tests cover a task that is
 * stored and later sent, one the server rejects, and one that device storage has no room for.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { NewTask, Task } from '@/api/routes/tasks'
import { createTaskOffline } from './api'
import type { ServerApi } from './replay'

const createTask = vi.fn(async (task: NewTask) => ({ ...task, id: 'stored' }) as Task)
const updateTask = vi.fn(async (id: string, change: Partial<Task>) => ({
  task: { ...change, id } as Task,
  generatedTask: null,
}))
const server = { createTask, updateTask, createTaskReminder: vi.fn(async () => {}) }
const openPage = () =>
  createTaskOffline(server as unknown as ServerApi, { getServerUrl: () => '', getWorkspaceId: () => '' })

beforeEach(() => {
  // The queue lives in localStorage, so a leftover entry would be sent by the next test's page.
  localStorage.clear()
  vi.clearAllMocks()
})

it('shows a new task before the server responds, and sends later changes after it', async () => {
  const { newTasks, members, listStoredTasks } = openPage()
  const { task, serverTask } = newTasks.addTask({ title: 'Trip' }, [30])
  expect(listStoredTasks()).toMatchObject([{ id: task?.id, title: 'Trip', activeReminderCount: 1 }])
  await members.updateTask(task?.id ?? '', { priority: 3 }, { priority: 2 })
  expect(await serverTask).toMatchObject({ id: 'stored' })
  expect(listStoredTasks()).toMatchObject([{ id: 'stored', priority: 3 }])
  // The change made under the local id causes no second creation, and the reminder is sent with
  // the server's id.
  expect([createTask.mock.calls.length, server.createTaskReminder.mock.calls]).toEqual([1, [['stored', 30]]])
})

it('removes a rejected task, and sends a new one directly if device storage is full', async () => {
  const { newTasks, listStoredTasks } = openPage()
  createTask.mockRejectedValueOnce(Object.assign(new Error('Too long'), { status: 413 }))
  await expect(newTasks.addTask({ title: 'Trip' }, []).serverTask).rejects.toThrow('Too long')
  expect(listStoredTasks()).toEqual([])
  // A failing `setItem` makes queueing throw, so `addTask` returns no local task and sends the
  // creation directly.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  const { task, serverTask } = newTasks.addTask({ title: 'Trip' }, [])
  expect([task, await serverTask]).toMatchObject([null, { id: 'stored' }])
  // `clearAllMocks` forgets calls but keeps implementations, so the full storage has to be undone
  // here.
  full.mockRestore()
})
