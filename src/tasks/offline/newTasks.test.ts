import { beforeEach, expect, it, vi } from 'vitest'
import type { NewTask, Task } from '@/api/routes/tasks'
import { createTaskOfflineMembers } from './api'
import type { ServerMembers } from './replay'

const createTask = vi.fn(async (task: NewTask) => ({ ...task, id: 'stored' }) as Task)
const updateTask = vi.fn(async (id: string, change: Partial<Task>) => ({
  task: { ...change, id } as Task,
  generatedTask: null,
}))
const server = { createTask, updateTask, createTaskReminder: vi.fn(async () => {}) }
const openPage = () =>
  createTaskOfflineMembers(server as unknown as ServerMembers, { getServerUrl: () => '', getWorkspaceId: () => '' })

beforeEach(() => {
  localStorage.clear()
  vi.clearAllMocks()
})

it('shows a new task before the server responds, and sends later changes after it', async () => {
  const { extras, members, listKept } = openPage()
  const { task, isSent } = extras.makeTask({ title: 'Trip' }, [30])
  expect(listKept()).toMatchObject([{ id: task?.id, title: 'Trip', activeReminderCount: 1 }])
  await members.updateTask(task?.id ?? '', { priority: 3 }, { priority: 2 })
  expect(await isSent).toMatchObject({ id: 'stored' })
  expect(listKept()).toMatchObject([{ id: 'stored', priority: 3 }])
  expect([createTask.mock.calls.length, server.createTaskReminder.mock.calls]).toEqual([1, [['stored', 30]]])
})

it('removes a rejected task, and sends a new one directly if device storage is full', async () => {
  const { extras, listKept } = openPage()
  createTask.mockRejectedValueOnce(Object.assign(new Error('Too long'), { status: 413 }))
  await expect(extras.makeTask({ title: 'Trip' }, []).isSent).rejects.toThrow('Too long')
  expect(listKept()).toEqual([])
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  const { task, isSent } = extras.makeTask({ title: 'Trip' }, [])
  expect([task, await isSent]).toMatchObject([null, { id: 'stored' }])
  full.mockRestore()
})
