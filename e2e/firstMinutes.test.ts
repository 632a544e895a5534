/*
 * Follows people through their first steps: signing in, writing a note, sharing it, adding a task,
 * joining a shared notebook and starting in an empty team. Accounts, links and workspaces are
 * prepared through the API, and the rest happens in the browser, on a desktop or phone screen.
 * Where the result matters beyond the page, the tests ask the server, polling because saving takes
 * time. They share one world, so each account needs its own name.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook } from '@/api/records'
import type { Workspace } from '@/api/routes/accounts'
import { createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }

/**
 * Creates the account through the API and then signs in with the form, so the page belongs to the
 * new user while world.request keeps its own account.
 */
async function openAs(username: string, options: object) {
  await world.request('/users', { method: 'POST', body: { username, password: 'journey-password' } })
  const page = await world.open({ signedIn: false, ...options })
  await signIn(page, { username, password: 'journey-password' })
  return page
}

// Each row supplies the place and the browser options. The place also serves as the user name,
// which keeps the two accounts apart.
it.each([
  ['desk', {}],
  ['phone', phone],
])('guides new users (%s) from sign-in to a note, a task and a share', async (place, options) => {
  const page = await openAs(place, { storageState: undefined, ...options })
  await page.getByRole('button', { name: 'Got it' }).click()
  if (place === 'phone') await page.getByRole('button', { name: 'New Note' }).last().click()
  else await page.getByRole('button', { name: 'or create a new note' }).click()
  await editor(page).click()
  await page.keyboard.type('My very first words')
  // "My very first words" has four words, so the counter shows that the editor has taken in the
  // whole text before the reload.
  await page.getByText('4 words').first().waitFor()
  await page.reload()
  // The text has to come back after the reload, which proves that it was kept outside the page's
  // memory.
  await editor(page).getByText('My very first words').waitFor()

  // On a phone, the button for sharing is reached through this menu.
  if (place === 'phone') await page.getByRole('button', { name: 'More' }).first().click()
  await page.getByRole('button', { name: 'Share Note' }).click()
  await page.getByRole('button', { name: 'Create link' }).click()
  await page.getByText('Valid', { exact: true }).waitFor()
  // The dialog has to go before the navigation behind it can be used.
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click()

  if (place === 'phone') {
    await page.getByRole('button', { name: 'Back' }).first().click()
    // The menu's button takes its place, where a faster click would be the second one of a double click.
    await page.waitForTimeout(500)
    await page.getByRole('button', { name: 'Menu' }).first().click()
  }
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await page.getByLabel('Add a new task').fill('Water the plants')
  await page.keyboard.press('Enter')
  await page.locator('[data-task-id]', { hasText: 'Water the plants' }).waitFor()
})

it('opens a notebook after joining it, also on a phone, where its notes can be edited', async () => {
  // This notebook belongs to the account behind world.request, so the guest can reach its note
  // only through the link.
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const fields = { method: 'POST', body: { notebookId: notebook?.id, title: 'Seeds to buy' } }
  await world.request('/notes', fields)
  const link = await world.request<{ token: string }>(`/notebooks/${notebook?.id}/share-link`, {
    method: 'POST',
    body: { role: 'editor' },
  })
  const page = await openAs('guest', phone)
  await page.goto(`${world.url}/notebook-share/${link.token}`)
  await page.getByRole('button', { name: 'Join the folder' }).click()
  const seeds = page.locator('[role=option][data-note-id]', { hasText: 'Seeds to buy' })
  await seeds.waitFor()
  // The notebook must still be open after a reload, not just directly after joining.
  await page.reload()
  await seeds.waitFor()
  await page.getByRole('button', { name: 'New Note' }).last().click()
  await editor(page).click()
  // Asked with the owner's account: the stored note plus the guest's new one make 2, so the
  // guest's note has reached the server.
  await expect.poll(async () => (await world.request<unknown[]>(`/notes?notebookId=${notebook?.id}`)).length).toBe(2)
})

it('creates a folder together with the first note of a new team', async () => {
  const { id } = await world.request<Workspace>('/workspaces', { method: 'POST', body: { name: 'Crew' } })
  const page = await world.open()
  // Selects the new workspace by its stored id. The page reads it on the reload, and clearing the
  // session removes what the first visit left there.
  await page.evaluate((space) => {
    sessionStorage.clear()
    localStorage.setItem('sorna-current-workspace', space)
  }, id)
  await page.reload()
  await page.getByRole('button', { name: 'or create a new note' }).click()
  await editor(page).click()
  // Limited to the new workspace, so folders from the other tests do not count.
  const notebooks = () => world.request<Notebook[]>(`/notebooks?workspaceId=${id}`)
  // The new team starts without a folder. Comparing the whole list also rules out a second folder
  // or a note counted twice.
  await expect
    .poll(async () => (await notebooks()).map(({ name, noteCount }) => [name, noteCount]))
    .toEqual([['Notes', 1]])
})
