import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { Task } from '@/api/routes/tasks'
import { useTaskList } from './useTaskList'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('a task that somebody has changed is asked for until it is here', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time))
  const tasks = ['a', 'b'].map((id) => ({ id, title: 'old' }) as Task)
  vi.spyOn(api, 'getTasks').mockResolvedValue(tasks)
  vi.spyOn(api, 'getTaskDependencies').mockResolvedValue([])
  let isDown = true
  vi.spyOn(api, 'getTask').mockImplementation(async (id) => {
    if (isDown && id === 'b') throw new TypeError('Failed to fetch')
    return { id, title: 'new' } as Task
  })
  const { result, unmount } = renderHook(() => useTaskList(vi.fn(), vi.fn()))
  const titles = () => result.current.tasks.map(({ title }) => title)
  await pass(0)
  realtimeClient.emit('tasks:changed', { workspaceId: null, taskIds: ['a', 'b'] })
  await pass(10_000)
  expect(titles()).toEqual(['new', 'old'])
  isDown = false
  await pass(10_000)
  expect(titles()).toEqual(['new', 'new'])
  unmount()
})
