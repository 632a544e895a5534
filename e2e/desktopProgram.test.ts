/*
 * Runs the web client inside a simulated desktop shell, whose `members` answer the calls that the
 * page makes to the program. One test leaves the server account for the program's local one while
 * a save is failing; the other installs an update while a save is slow. Both then look at the
 * server's notes to see that the typed words arrived.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { SignedIn } from '@/auth/loginFlow'
import type { DesktopAppInfo } from '@/platform/desktopBridge'
import { openDesktopShell } from './shells'
import { createWorld, editor, signIn, type World } from './world'

const vera = { username: 'vera', password: 'first-password' }

let world: World
let local: SignedIn
beforeAll(async () => {
  world = await createWorld()
  // The local account is registered on the world's own server, so the change to local mode needs
  // no second backend.
  local = await world.request<SignedIn>('/auth/register', { method: 'POST', body: vera })
})
afterAll(() => world.close())

const storedNotes = async () => JSON.stringify(await world.request('/notes'))

async function writeNote(page: Page, text: string): Promise<void> {
  await page.getByRole('button', { name: 'New note' }).first().click()
  await page.getByRole('menuitem').first().click()
  await editor(page).click()
  await page.keyboard.type(text)
}

it('returns to the program’s local account, and keeps unsent changes', async () => {
  const words = 'Written while the line was down'
  let ownAccount: SignedIn | null = null
  let info: DesktopAppInfo = { mode: 'lite' }
  // The members read `info` and `ownAccount` at the time of each call, so assigning these
  // variables later changes what the program reports.
  const { page } = await openDesktopShell(world, {
    members: {
      getAppInfo: () => info,
      'mode.switchToFull': () => ({ ok: false }),
      getLocalAuth: () => ownAccount,
      clearLocalAuth: () => ({ ok: true }),
    },
  })
  await signIn(page)
  await writeNote(page, 'First. ')
  await expect.poll(storedNotes).toContain('First.')
  const saves = /\/api\/notes\/[^/]+/
  // Reads pass and all other requests for a single note are cut off, so the words typed next stay
  // unsent.
  await page.route(saves, (route) => (route.request().method() === 'GET' ? route.continue() : route.abort()))
  await page.keyboard.type(words)
  await page.getByRole('button', { name: 'Switch back to local offline mode' }).click()
  // The program must report its local account and the backend's port before "Leave" is confirmed,
  // since the page may ask for them right after.
  ownAccount = local
  info = { mode: 'full', backendPort: Number(new URL(world.url).port) }
  await page.getByRole('dialog').getByRole('button', { name: 'Leave' }).click()
  await page.getByText('No notes').first().waitFor()
  // The local account must show nothing of the other account's unsent text.
  expect(await page.getByText(words).count()).toBe(0)
  expect(await page.getByRole('button', { name: 'Switch back to local offline mode' }).count()).toBe(0)

  // The program's local account stays signed out until the user selects it again.
  await page.unroute(saves)
  await page.getByRole('button', { name: 'Logout' }).click()
  await signIn(page)
  await expect.poll(storedNotes).toContain(words)
})

it('installs an update after the latest text was saved on the server', async () => {
  const words = 'The last words before the update'
  let storedBefore = ''
  const { page, shell } = await openDesktopShell(world, {
    members: {
      getAppInfo: () => ({ version: '1.0.0' }),
      checkForUpdates: () => ({ ok: true }),
      // Records what the server holds at the moment of installing. If the page called this before
      // the save was through, the words would be missing from the record and the poll would time
      // out.
      quitAndInstall: async () => {
        storedBefore = await storedNotes()
      },
    },
  })
  await signIn(page)
  await writeNote(page, 'First. ')
  await page.route(/\/api\/notes\/[^/]+/, async (route) => {
    // Holding each request for 1.5 seconds makes sure that the click on the install button comes
    // while the text is still unsaved.
    await new Promise((resolve) => setTimeout(resolve, 1500))
    await route.continue()
  })
  await shell.tell('updater:status', { status: 'downloaded', version: '1.1.0' })
  await page.keyboard.type(words)
  await page.getByRole('button', { name: 'Install and restart now' }).click()
  await expect.poll(() => storedBefore).toContain(words)
})
