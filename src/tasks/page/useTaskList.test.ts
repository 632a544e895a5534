/*
 * Runs `useTaskList` against mocked `api` calls and checks the tasks it lists and the requests it
 * sends. The tests drive it from outside through realtime events and announcements, or call the
 * returned actions. They share the `offline` holder, which replaces the code that `taskOffline`
 * loads and is cleared after each test.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { Task } from '@/api/routes/tasks'
import { getCurrentWorkspace, setCurrentWorkspace } from '@/api/session'
import { announce } from '@/lib/events'
import { useTaskList } from './useTaskList'

/**
 * Hoisted, because `vi.mock` runs before ordinary declarations of the module are initialized.
 */
const offline = vi.hoisted(() => ({ load: undefined as (() => Promise<unknown>) | undefined }))
vi.mock('../offline/install', async (original) => ({
  ...(await original<object>()),
  // Reads `load` at call time, so a test can set it after rendering. While it is undefined,
  // `create` gets no offline code and resolves to false.
  taskOffline: () => offline.load?.(),
}))

afterEach(() => {
  offline.load = undefined
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('retries loading a task that another user has changed', async () => {
  // Only the timeout functions are faked; dates and intervals stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time))
  const tasks = ['a', 'b'].map((id) => ({ id, title: 'old' }) as Task)
  vi.spyOn(api, 'getTasks').mockResolvedValue(tasks)
  vi.spyOn(api, 'getTaskDependencies').mockResolvedValue([])
  // While this is true, loading 'b' fails and loading 'a' succeeds, so one event yields a partial
  // result.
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
  // No second event is emitted, so the new title of 'b' can only come from a retry.
  await pass(10_000)
  expect(titles()).toEqual(['new', 'new'])
  unmount()
})

it('adds a task captured on this page to the list', async () => {
  vi.spyOn(api, 'getTasks').mockResolvedValue([{ id: 'a' } as Task])
  vi.spyOn(api, 'getTaskDependencies').mockResolvedValue([])
  vi.spyOn(api, 'getTask').mockImplementation(async (id) => ({ id }) as Task)
  const { result, unmount } = renderHook(() => useTaskList(vi.fn(), vi.fn()))
  const ids = () => result.current.tasks.map(({ id }) => id).sort()
  // The first load must be finished, or 'b' could arrive with it instead of through the
  // announcement.
  await waitFor(() => expect(ids()).toEqual(['a']))
  // The first one is still pending.
  announce('sorna:task-inbox-changed', { taskId: 'capture:1' })
  // The mocked `getTask` answers for any id, so the expected list also shows that 'capture:1'
  // wasn't added.
  announce('sorna:task-inbox-changed', { taskId: 'b' })
  await waitFor(() => expect(ids()).toEqual(['a', 'b']))
  unmount()
})

it('creates a task in the space where it was typed, even if the user switches while code is loading', async () => {
  vi.spyOn(api, 'getTasks').mockResolvedValue([])
  vi.spyOn(api, 'getTaskDependencies').mockResolvedValue([])
  const { result, unmount } = renderHook(() => useTaskList(vi.fn(), vi.fn()))
  await waitFor(() => expect(result.current.state).toBe('ready'))
  // The stored id is the workspace that is current when `addTask` runs, which makes that workspace
  // visible to `onShown`. As `task` is null, `onShown` runs only after `serverTask` resolves.
  const addTask = vi.fn(() => ({
    task: null,
    serverTask: Promise.resolve({ id: getCurrentWorkspace() } as Task),
  }))
  offline.load = async () => ({ newTasks: { addTask } })
  setCurrentWorkspace('garden')
  const onShown = vi.fn()
  const created = result.current.create({ title: 'Water the roses' }, { reminders: [], onShown })
  // `create` has already noted 'garden' and is waiting for the offline code when the space
  // changes.
  setCurrentWorkspace('kitchen')
  await act(() => created)
  expect(onShown).toHaveBeenCalledWith('garden')
  unmount()
})

it('shows tasks in their new order', async () => {
  // `taskOf` reads this object on each call, so changing it later changes what the mocked server
  // returns.
  const places = { a: 0, b: 1, c: 2 }
  const taskOf = (id: string) => ({ id, sortOrder: places[id as 'a'] }) as Task
  vi.spyOn(api, 'getTasks').mockResolvedValue(Object.keys(places).map(taskOf))
  vi.spyOn(api, 'getTaskDependencies').mockResolvedValue([])
  vi.spyOn(api, 'getTask').mockImplementation(async (id) => taskOf(id))
  const { result, unmount } = renderHook(() => useTaskList(vi.fn(), vi.fn()))
  const ids = () => result.current.tasks.map(({ id }) => id).join('')
  await waitFor(() => expect(ids()).toBe('abc'))
  Object.assign(places, { b: 2, c: 1 })
  realtimeClient.emit('tasks:changed', { workspaceId: null, taskIds: ['b', 'c'] })
  await waitFor(() => expect(ids()).toBe('acb'))
  unmount()
})

it('sends the listed values as the merge base, including whole field groups', async () => {
  const task = { id: 'a', repeatRule: 'weekly', repeatInterval: 1, repeatRuleJson: null, dueDate: '2026-03-05' }
  // `dueAt` is listed but never edited below; it must still turn up in the merge base of
  // `dueDate`.
  const due = { dueDate: '2026-03-05', dueAt: '2026-03-05T09:00' }
  vi.spyOn(api, 'getTasks').mockResolvedValue([{ ...task, ...due } as Task])
  vi.spyOn(api, 'getTaskDependencies').mockResolvedValue([])
  const update = vi.spyOn(api, 'updateTask').mockResolvedValue({ task: {} as Task, generatedTask: null })
  const { result, unmount } = renderHook(() => useTaskList(vi.fn(), vi.fn()))
  await waitFor(() => expect(result.current.tasks).toHaveLength(1))
  await act(() => result.current.update('a', { repeatInterval: 2 }))
  await act(() => result.current.update('a', { dueDate: '2026-03-06' }))
  // The interval goes from 1 to 2, yet all three rule fields are sent, with their former values as
  // base. The due date is sent alone, but its base holds `dueAt` too.
  const rule = { repeatRule: 'weekly', repeatInterval: 1, repeatRuleJson: null }
  expect(update.mock.calls).toEqual([
    ['a', { ...rule, repeatInterval: 2 }, rule],
    ['a', { dueDate: '2026-03-06' }, due],
  ])
  unmount()
})
