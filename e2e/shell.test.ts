/*
 * Runs the client in a simulated phone or desktop shell and checks how it reacts to events and
 * calls of that shell. One world with the note "Letters" is created before the tests and shared by
 * them, while each test opens its own shell and signs in through the page. Tests send events with
 * `tell`, then look at the page or at what the shell has recorded. Notes written by one test stay
 * for the next, so "Letters" is found by its title and not by its position.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { openDesktopShell, openPhoneShell } from './shells'
import { admin, createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
  const notebook = await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Desk' } })
  const body = { notebookId: notebook.id, title: 'Letters', content: 'To be written', contentFormat: 'markdown' }
  await world.request<Note>('/notes', { method: 'POST', body })
})
afterAll(() => world.close())

it('closes the top layer with the phone’s back button, returns to the list, and exits on two quick presses', async () => {
  const { page, phone } = await openPhoneShell(world)
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page)
  // Resolves once the page's listeners have been called, not when the page has finished reacting.
  // That is why a wait follows each single press.
  const back = () => phone.tell('App', 'backButton')
  const exits = () => phone.calls.filter(({ name }) => name === 'App.exitApp').length
  const letters = page.locator('[role=option][data-note-id]', { hasText: 'Letters' })
  await letters.click()
  await editor(page).waitFor()

  await page.getByRole('button', { name: 'More' }).first().click()
  // Accepts either role, so the test doesn't depend on which one the menu uses.
  const menu = page.getByRole('dialog').or(page.getByRole('menu'))
  await menu.first().waitFor()
  await back()
  await menu.first().waitFor({ state: 'hidden' })
  // The editor must still be there: the press closed the menu and did not leave the note as well.
  await editor(page).waitFor()
  await back()
  await letters.waitFor()

  await page.getByRole('button', { name: 'Open menu' }).click()
  const drawer = page.getByRole('dialog', { name: 'Navigation' })
  // Settings open on top of the drawer, which gives two layers. The next two presses must close
  // them one at a time, from the top.
  await drawer.getByRole('button', { name: 'Settings' }).click()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.waitFor()
  await back()
  await settings.waitFor({ state: 'hidden' })
  await back()
  await drawer.waitFor({ state: 'hidden' })
  // None of the four single presses so far may have counted towards leaving the app.
  expect(exits()).toBe(0)
  // Sent together, without waiting for the page in between, so that the presses are close enough
  // to count as a pair. The resulting call reaches the record later, hence the polling.
  await Promise.all([back(), back()])
  await expect.poll(exits).toBe(1)
})

it('ends above the phone’s keyboard, and keeps the tag field open during typing', async () => {
  const { page, phone } = await openPhoneShell(world)
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page)
  await page.locator('[role=option][data-note-id]', { hasText: 'Letters' }).click()
  await page.getByLabel('Add tag').click()
  // The keyboard appears while the tag field is open, before anything is typed. If the new layout
  // closed the field, "post" would be lost and no tag would appear.
  await phone.tell('Keyboard', 'keyboardWillShow', { keyboardHeight: 300 })
  await page.keyboard.type('post')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Remove tag post' }).waitFor()
  const endOfPage = () => page.locator('.app-layout').evaluate((layout) => layout.getBoundingClientRect().bottom)
  // The simulated screen is 844 high and the keyboard takes 300, so the layout has to end at 544.
  expect(await endOfPage()).toBe(544)
  await phone.tell('Keyboard', 'keyboardWillHide')
  await expect.poll(endOfPage).toBe(844)
})

it('works in an older phone app, except for features that the app lacks', async () => {
  // A bare plug-in name removes each of its methods, so the page isn't told that the plug-in
  // exists. `CapacitorHttp` and `SplashScreen` remain.
  const { page } = await openPhoneShell(world, { without: ['SecureStorage', 'StatusBar', 'Keyboard', 'App'] })
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page)
  await page.locator('[role=option][data-note-id]', { hasText: 'Letters' }).click()
  await editor(page).waitFor()
})

it('deletes the stored password when the user chooses to sign in again', async () => {
  // Requests through the native layer are made outside the page, where `page.route` below can't
  // stop them. This makes them fail too.
  const answerNothing = () => {
    throw new Error('No connection')
  }
  const { page, phone } = await openPhoneShell(world, { members: { 'CapacitorHttp.request': answerNothing } })
  const hasPassword = () => [...phone.secrets.values()].some((secret) => secret.includes(admin.password))
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page)
  await page.locator('[role=option][data-note-id]').first().waitFor()
  // Must be true first, or its absence at the end would prove nothing.
  await expect.poll(hasPassword).toBe(true)
  await page.route('**/api/**', (route) => route.abort())
  // Aborted requests alone don't make the browser fire this event.
  await page.evaluate(() => window.dispatchEvent(new Event('offline')))
  await page.getByRole('button', { name: 'Open menu' }).click()
  await page.getByRole('button', { name: 'Trash' }).click()
  await page.getByRole('button', { name: 'Re-login / change server' }).click()
  const username = page.locator('input[autocomplete="username"]')
  await username.waitFor()
  await page.getByLabel('Server Address').waitFor()
  // Read once, without polling: the password must be gone by the time the form is shown.
  expect(hasPassword()).toBe(false)
  expect(await username.inputValue()).toBe('')
})

it('shows a note created on another device at once, even right after the start', async () => {
  const { page, phone } = await openPhoneShell(world)
  const cards = page.locator('[role=option][data-note-id]')
  const write = (title: string) => world.request('/notes', { method: 'POST', body: { title } })
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page)
  await cards.first().waitFor()
  await write('Right after the sign-in')
  // Before the lists loaded at start-up expire.
  await cards.getByText('Right after the sign-in').waitFor()
  await page.reload()
  await cards.first().waitFor()
  await write('Right after the start')
  await cards.getByText('Right after the start').waitFor()
  // Searches the arguments of a call as text, wherever in them the name occurs.
  const isRecord = ({ given }: { given: unknown[] }) => JSON.stringify(given).includes('mobile-bootstrap')
  expect(phone.calls.some(isRecord)).toBe(true)
})

it('answers the menus of the desktop shell, and opens the files it is given', async () => {
  const { page, shell } = await openDesktopShell(world)
  await signIn(page)
  const letters = page.locator('[role=option][data-note-id]', { hasText: 'Letters' })
  await letters.waitFor()
  await shell.tell('file:open', { name: 'Recipes.md', content: '# Soup' })
  await editor(page).getByText('Soup').waitFor()
  // Puts the focus into the editor, so that the menu command has to move it.
  await editor(page).click()
  await shell.tell('menu:focus-note-list')
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('data-note-id'))).toBeTruthy()
  await shell.tell('menu:open-settings')
  await page.getByRole('dialog', { name: 'Settings' }).waitFor()
  // The program was started by opening the file.
  await page.reload()
  // The reload dropped the page's listeners. `tell` holds the event back until the client listens
  // again.
  await shell.tell('file:open', { name: 'Cakes.md', content: '# Lemon cake' })
  await editor(page).getByText('Lemon cake').waitFor()
})
