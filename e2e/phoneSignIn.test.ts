/*
 * Checks quick login on a phone from being switched on to being revoked. The single test keeps one
 * page and one phone throughout, so the phone's secrets outlive the page's own storage. It first
 * loses the token while the session is valid, then again after the session was ended on the
 * server. Finally another user signs in on the same phone.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openPhoneShell } from './shells'
import { createWorld, editor, signIn, type World } from './world'

const vera = { username: 'vera', password: 'first-password' }
const secret = 'Only for the administrator'

let world: World
beforeAll(async () => {
  world = await createWorld()
  await world.request('/auth/register', { method: 'POST', body: vera })
})
afterAll(() => world.close())

const fingerprint = {
  'BiometricAuthNative.checkBiometry': () => ({ isAvailable: true, deviceIsSecure: true, biometryType: 3, reason: '' }),
  'BiometricAuthNative.internalAuthenticate': () => {},
}

it('unlocks the notes with a fingerprint, and shows none of them to the next user', async () => {
  const { page, phone } = await openPhoneShell(world, { members: fingerprint })
  const asked = () => phone.calls.filter(({ name }) => name.endsWith('internalAuthenticate')).length
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page)
  await page.getByRole('button', { name: 'Use fingerprint or face' }).click()
  await expect.poll(() => phone.secrets.get('sorna_sorna.quickLogin.enabled')).toBeTruthy()
  await page.getByRole('button', { name: 'New note' }).first().click()
  await page.getByRole('menuitem').first().click()
  await editor(page).click()
  await page.keyboard.type(secret)
  // The note must be on the server before the reload, which is expected to show it again.
  await expect.poll(async () => JSON.stringify(await world.request('/notes'))).toContain(secret)

  // The web view's storage was cleared, as phones do when storage is low.
  const loseToken = () => page.evaluate(() => localStorage.removeItem('sorna-token'))
  await loseToken()
  await page.reload()
  await page.getByText(secret).filter({ visible: true }).first().waitFor()
  // Counted since the shell was opened, so prompts from switching the feature on are included with
  // those after the reload.
  expect(asked()).toBe(2)

  // The app is closed when its session ends; otherwise it would be notified at once.
  await loseToken()
  await page.goto('about:blank')
  await world.request('/auth/sessions?keepCurrent=0', { method: 'DELETE' })
  await page.goto(world.url)
  await page.getByRole('alert').filter({ hasText: 'This sign-in is no longer valid' }).waitFor()
  // A rejected session must also remove the stored login from the phone, or the next start would
  // offer it again.
  expect([...phone.secrets.keys()].filter((key) => key.includes('quickLogin'))).toEqual([])
  await page.getByRole('button', { name: 'Sign in with the password' }).click()
  await page.getByRole('alert').filter({ hasText: 'This session has expired' }).waitFor()
  await signIn(page, vera)
  // Waiting for the empty list first keeps the count below from passing merely because the list
  // has not loaded.
  await page.getByText('No notes').first().waitFor()
  expect(await page.getByText(secret).count()).toBe(0)
})
