import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { createWorld, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

it('what the tree does with a note reaches the server and the note on screen', async () => {
  const { page, note } = await openNewNote(world, 'Seen from the tree', 'tiptap-json')
  const stored = () => world.request<Note>(`/notes/${note.id}`)
  const row = page.getByRole('treeitem', { name: /Seen from the tree|Renamed/ })
  const choose = async (name: string) => {
    await row.click({ button: 'right' })
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  await page.keyboard.type('words on their way')
  await choose('Rename')
  await page.getByRole('dialog').getByRole('textbox').fill('Renamed')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByPlaceholder(/title/i).first().inputValue(), { timeout: 15_000 }).toBe('Renamed')
  await choose('Pin')
  const now = async () => {
    const { title, contentText, isPinned } = await stored()
    return [title, contentText, isPinned]
  }
  await expect.poll(now, { timeout: 15_000 }).toEqual(['Renamed', 'words on their way', 1])
})

it('a click with Ctrl opens a document beside the open one, and a low window shows all of its menu', async () => {
  const { page } = await openNewNote(world, 'At the left', 'markdown')
  const body = { title: 'At the right', content: 'Beside', contentFormat: 'markdown' }
  await world.request('/notes', { method: 'POST', body })
  const row = page.getByRole('treeitem', { name: 'At the right' })
  await row.getByText('At the right').click({ modifiers: ['Control'] })
  await expect.poll(() => page.locator('.cm-content').count(), { timeout: 15_000 }).toBe(2)
  await page.setViewportSize({ width: 1000, height: 320 })
  // A list that scrolls closes its menu.
  await row.scrollIntoViewIfNeeded()
  await page.waitForTimeout(500)
  await row.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Export', exact: true }).hover()
  const { y = 0, height = 0 } = (await page.getByRole('menuitem', { name: 'PDF', exact: true }).boundingBox()) ?? {}
  expect(y).toBeGreaterThan(0)
  expect(y + height).toBeLessThan(320)
})

it('a note in the trash says so, and comes back from there; the keyboard is on the next one', async () => {
  const other = await world.request<Note>('/notes', { method: 'POST', body: { title: 'Thrown after it' } })
  const { page, note } = await openNewNote(world, 'Thrown away', 'markdown')
  for (const { id } of [other, note]) await world.request(`/notes/${id}`, { method: 'PUT', body: { isTrashed: 1 } })
  await page.getByRole('button', { name: 'Trash' }).first().click()
  await page.locator('[role=option][data-note-id]', { hasText: 'Thrown away' }).click()
  await page.getByText("This note is in the trash and can't be edited.").waitFor()
  await page.getByRole('button', { name: 'Restore' }).click()
  await expect.poll(async () => (await world.request<Note>(`/notes/${note.id}`)).isTrashed, { timeout: 15_000 }).toBe(0)
  await page.locator('[role=option]:focus', { hasText: 'Thrown after it' }).waitFor()
})

it('a document below another one is made once, though the first answer got lost and its name has changed since', async () => {
  const { page } = await openNewNote(world, 'Above it', 'markdown')
  let tries = 0
  await page.route('**/api/knowledge-tree/nodes?*', async (route) => {
    if (route.request().method() !== 'POST') return route.continue()
    tries += 1
    // The page itself tries once more.
    if (tries > 2) return route.continue()
    await route.fetch()
    await route.abort()
  })
  await page.getByRole('treeitem', { name: 'Above it' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'New', exact: true }).hover()
  await page.getByRole('menuitem', { name: 'Markdown note' }).click()
  await page.keyboard.type('Below')
  await page.keyboard.press('Enter')
  await page.locator('[data-knowledge-tree-inline-create] [role=alert]').waitFor()
  await page.keyboard.type(' it')
  await page.keyboard.press('Enter')
  await page.getByRole('treeitem', { name: 'Below it' }).waitFor()
  const made = (await world.request<Note[]>('/notes')).filter(({ title }) => title.startsWith('Below'))
  expect([tries, made.map(({ title }) => title)]).toEqual([3, ['Below it']])
})
