/*
 * Checks on a running test server that one member of a workspace hears of label changes made by
 * another. Ann makes the changes, while Ben, who joined by an invite, listens and reads the labels
 * after each event. Each expected pair therefore shows both that the event arrived and what Ben
 * then sees.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { TaskLabel, TaskMetadata } from '@/api/routes/taskLabels'
import type { Task } from '@/api/routes/tasks'
import { startTestServer, type TestServer } from '../tests/testServer'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

it('notifies other members about created, used and deleted labels', async () => {
  const [ann, ben] = [await server.register('ann'), await server.register('ben')]
  const post = async <T>(path: string, body: object, visitor = ann) =>
    (await visitor.ask<T>(path, { method: 'POST', body })).body
  const { id: workspaceId } = await post<{ id: string }>('/workspaces', { name: 'Garden' })
  const { code } = await post<{ code: string }>(`/workspaces/${workspaceId}/invites`, { role: 'editor' })
  await post('/workspaces/join', { code }, ben)
  const at = '/user-preferences/task-metadata'
  const task = await post<Task>('/tasks', { title: 'Mow', workspaceId })
  // Listening starts before the first label exists, so that its event can't be missed.
  const listener = await ben.listen()
  // Takes one event per call, so it has to be called once after each change. It returns the label
  // names and the ids of the tasks that have labels.
  const listed = async () => {
    expect(await listener.next('taskLabels:changed')).toMatchObject({ workspaceId })
    const { labels, assignments } = (await ben.ask<TaskMetadata>(`${at}?workspaceId=${workspaceId}`)).body
    return [labels.map(({ name }) => name), Object.keys(assignments)]
  }
  const { label } = await post<{ label: TaskLabel }>(`${at}/labels`, { name: 'outside', workspaceId })
  expect(await listed()).toEqual([['outside'], []])
  await ann.ask(`${at}/tasks/${task.id}/labels`, { method: 'PUT', body: { labelIds: [label.id], base: {} } })
  expect(await listed()).toEqual([['outside'], [task.id]])
  await ann.ask(`${at}/labels/${label.id}`, { method: 'DELETE' })
  // Deleting the label also ends its assignment to the task.
  expect(await listed()).toEqual([[], []])
  listener.close()
})
