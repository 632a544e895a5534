/*
 * Sets and renames task labels in two browser pages, one of which works from old data, and checks
 * that neither change overwrites the other. The task and labels are made through the API, the
 * pages do the clicking, and the result is read from both the server and the chips. The rename
 * stage continues with the dialog and labels left by the first stage, so the order of steps
 * matters.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { TaskLabel, TaskMetadata } from '@/api/routes/taskLabels'
import type { Task } from '@/api/routes/tasks'
import { createWorld, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const at = '/user-preferences/task-metadata'

it('keeps labels set by two users with outdated lists; renaming a label keeps its new colour', async () => {
  const post = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
  const { id } = await post<Task>('/tasks', { title: 'Paint the door' })
  const { label: red } = await post<{ label: TaskLabel }>(`${at}/labels`, { name: 'red' })
  await post(`${at}/labels`, { name: 'outside' })
  // Both pages open before any label is set, so `old` starts from a list in which the task has
  // none.
  const [old, other] = [await world.open({ withoutSocket: true }), await world.open()]
  const chip = (page: typeof old, name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })
  for (const page of [old, other]) {
    await page.getByRole('button', { name: 'Tasks', exact: true }).click()
    await page.getByRole('button', { name: 'Label tasks' }).click()
    await chip(page, 'red').waitFor()
  }
  await chip(other, 'red').click()
  // The first assignment must be stored before `old` clicks, or its list would not be outdated
  // yet.
  await expect.poll(async () => (await world.request<TaskMetadata>(at)).assignments[id]).toEqual([red.id])
  await chip(old, 'outside').click()
  for (const page of [old, other]) {
    for (const name of ['red', 'outside']) {
      await expect.poll(() => chip(page, name).getAttribute('aria-pressed')).toBe('true')
    }
  }

  await old.keyboard.press('Escape')
  await old.getByRole('button', { name: 'Manage labels' }).click()
  const line = old.getByRole('dialog').getByRole('listitem').filter({ hasText: 'red' })
  await line.getByRole('button', { name: 'Rename' }).click()
  // The colour changes while the rename form is open, so a save that also sent the form's earlier
  // colour would undo it.
  await world.request(`${at}/labels/${red.id}`, { method: 'PUT', body: { color: '#ef4444' } })
  await old.getByRole('dialog').getByRole('textbox', { name: 'Label name' }).last().fill('scarlet')
  await old.getByRole('dialog').getByRole('button', { name: 'Save', exact: true }).click()
  await expect
    .poll(async () => (await world.request<TaskMetadata>(at)).labels.find((label) => label.id === red.id))
    .toMatchObject({ name: 'scarlet', color: '#ef4444' })
})
