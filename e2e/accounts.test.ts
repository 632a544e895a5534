/*
 * Drives the desktop and phone shells against one real server, to check how accounts are kept,
 * switched and signed in again. All tests share that server and the user vera, whom `beforeAll`
 * registers. The desktop tests change `shell.accounts` and `shell.login` directly to bring about
 * states such as an ended session, then act through the page and see how it copes.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { TwoFactorSetup } from '@/api/routes/accounts'
import type { SignedIn } from '@/auth/loginFlow'
import { codeAt, currentStep } from '../server/rights/secondFactor'
import { openDesktopShell, openPhoneShell } from './shells'
import { admin, createWorld, editor, signIn, type World } from './world'

const vera = { username: 'vera', password: 'first-password' }

let world: World
beforeAll(async () => {
  world = await createWorld()
  await world.request('/auth/register', { method: 'POST', body: vera })
})
afterAll(() => world.close())

it('loses no text when switching accounts in the desktop shell right after typing', async () => {
  const { page, shell } = await openDesktopShell(world)
  const accounts = page.getByRole('button', { name: 'Signed-in accounts' })
  const saved = (name: string) => page.getByRole('button', { name: `@${name}` })
  await signIn(page, vera)
  await page.getByRole('button', { name: 'New note' }).first().click()
  await page.getByRole('menuitem').first().click()
  await editor(page).click()
  // Nothing waits for a save between typing and switching, here or for the administrator below, so
  // the switch itself must not drop the text.
  await page.keyboard.type('Before another account')
  await accounts.click()
  await page.getByRole('button', { name: 'Sign in to another account' }).click()

  await page.getByText('Recent accounts').waitFor()
  await signIn(page)
  await page.getByRole('button', { name: 'New note' }).first().click()
  await page.getByRole('menuitem').first().click()
  await editor(page).click()
  await page.keyboard.type('The last words of the administrator')
  await accounts.click()
  await saved('vera').click()
  await page.getByText('Before another account').first().waitFor()
  // Asked of the server and not of the page, and without polling: by the time vera's note is
  // visible again, the administrator's text must already have been stored.
  const notes = await world.request<{ contentText: string }[]>('/notes')
  expect(notes.map(({ contentText }) => contentText)).toContain('The last words of the administrator')

  // The session has expired, but the administrator's password is stored: the shell signs in automatically.
  const administrator = () => shell.accounts.find(({ username }) => username === admin.username)!
  // The server doesn't know this token, so the next switch to the account is refused and has to
  // fall back on the stored password.
  administrator().token = 'ended'
  await accounts.click()
  await saved('admin').click()
  await page.getByText('The last words of the administrator').first().waitFor()

  // This account's password isn't stored.
  shell.accounts.find(({ username }) => username === 'vera')!.token = 'ended'
  await page.keyboard.press('Escape')
  await accounts.click()
  await saved('vera').click()
  await page.getByRole('alert').filter({ hasText: 'This session has expired' }).waitFor()
  // The form has to come up with the name filled in, so that only the password is left to type.
  const username = page.locator('input[autocomplete="username"]')
  expect(await username.inputValue()).toBe('vera')
  await page.locator('input[autocomplete="current-password"]').fill(vera.password)
  await page.keyboard.press('Enter')
  await page.getByText('Before another account').first().waitFor()
  // Exactly two entries, neither marked: signing in again has renewed vera's entry and not added a
  // third.
  expect(shell.accounts.map(({ requiresReauth }) => requiresReauth)).toEqual([false, false])
})

it('asks for the second factor when a saved account signs in automatically', async () => {
  const linus = { username: 'linus', password: 'first-password' }
  const { token, user } = await world.request<SignedIn>('/auth/register', { method: 'POST', body: linus })
  // Sends with linus's own token, because the second factor has to be set up for his account.
  const ask = async (path: string, body: object) => {
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    return (await fetch(`${world.url}/api${path}`, { method: 'POST', headers, body: JSON.stringify(body) })).json()
  }
  const { secret, pending } = (await ask('/auth/2fa/setup', {})) as TwoFactorSetup
  await ask('/auth/2fa/activate', { pending, code: codeAt(secret, currentStep()) })

  const { page, shell } = await openDesktopShell(world)
  await signIn(page, vera)
  // Vera's entry has to be in the list before linus's is added by hand, or the list could still
  // change under the test.
  await expect.poll(() => shell.accounts.length).toBe(1)
  const saved = { serverUrl: world.url, userId: user.id, displayName: '', avatarUrl: '', lastUsedAt: 1 }
  // An ended token together with a stored password: the switch must sign in with the password, and
  // that is where the server asks for the code.
  shell.accounts.push({ ...saved, id: 'linus', username: 'linus', token: 'ended', requiresReauth: false })
  shell.login = { ...linus, serverUrl: world.url, autoLogin: false }
  await page.getByRole('button', { name: 'Signed-in accounts' }).click()
  await page.getByRole('button', { name: '@linus' }).click()
  await page.getByText('Signing in as linus').waitFor()
  // The page reloads behind the dialog.
  await page.locator('input[autocomplete="current-password"]').waitFor()
  // The code of the following time step, since activation has already used that of the current
  // one. If both happen in step 100, activation sends the code of 100 and this sends that of 101,
  // so the test relies on the server accepting a code one step early.
  await page.locator('#two-factor-login-code').fill(codeAt(secret, currentStep() + 1))
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Signed-in accounts' }).click()
  await page.getByRole('button', { name: 'linus Current' }).waitFor()
})

it('keeps sessions and the last password in the phone’s secure storage only', async () => {
  const { page, phone } = await openPhoneShell(world)
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page, vera)
  // The keys are sorted because the order in which they were written doesn't matter. The list is
  // compared as a whole, so an additional secret fails the test too.
  await expect
    .poll(() => [...phone.secrets.keys()].sort())
    .toEqual(['sorna_rememberLogin.v1', 'sorna_sorna.accountHistory.secureRecords'])
  // All of `localStorage` as one string, so the password is found under whichever key or however
  // deeply it is nested.
  const stored = await page.evaluate(() => JSON.stringify(localStorage))
  expect(stored).not.toContain(vera.password)
})
