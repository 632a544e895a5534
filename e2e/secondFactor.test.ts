/*
 * Checks signing in with a second factor, the time limit for entering the code, and a password
 * change that reloads the page. Codes are calculated with the server's own functions from the
 * secret that the page shows, so no authenticator app is needed. The tests share one world, and
 * the first one disables the second factor again at its end. The second replaces the login answer
 * in the browser, and the third registers its own account, so the administrator's password stays
 * as it was.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { codeAt, currentStep } from '../server/rights/secondFactor'
import { admin, createWorld, editor, enterPassword, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

async function openSecurity(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Security' }).click()
}

const answer = async (page: Page, code: string) => {
  // The field has the same autocomplete value during setup, at sign-in and when disabling, so this
  // helper serves all three.
  await page.locator('input[autocomplete="one-time-code"]').fill(code)
  await page.keyboard.press('Enter')
}

it('is set up, required at the next sign-in, replaced by a recovery code once, and disabled', async () => {
  const page = await world.open()
  await openSecurity(page)
  await page.getByRole('button', { name: 'Enable 2FA' }).click()
  await page.getByRole('button', { name: 'Show secret' }).click()
  const secret = await page.getByText(/^[A-Z2-7]{32}$/).innerText()
  // A code from 20 steps ago is too old to be accepted. The dialog has to stay usable after the
  // error, as the right code goes into the same field.
  await answer(page, codeAt(secret, currentStep() - 20))
  await page.getByRole('alert').filter({ hasText: 'The code is wrong' }).waitFor()
  await answer(page, codeAt(secret, currentStep()))
  await page.getByText('Recovery codes left: 10').waitFor()
  // The recovery codes are read while the list is on the page, since they are needed later for
  // signing in and for disabling.
  const codes = await page
    .getByRole('listitem')
    .filter({ hasText: /^\w{5}-\w{5}$/ })
    .allInnerTexts()

  const next = await world.open({ signedIn: false })
  await enterPassword(next)
  // The code of the current step was already used in the setup, so this one belongs to the next
  // step. The test therefore needs a server that accepts codes one step ahead.
  await answer(next, codeAt(secret, currentStep() + 1))
  await next.getByRole('button', { name: 'Settings' }).waitFor()

  const withoutPhone = await world.open({ signedIn: false })
  await enterPassword(withoutPhone)
  // A recovery code goes into the same field as a calculated one. Using it up lowers the count
  // from 10 to 9.
  await answer(withoutPhone, codes[0]!)
  await openSecurity(withoutPhone)
  await withoutPhone.getByText('Recovery codes left: 9').waitFor()
  const again = await world.open({ signedIn: false })
  await enterPassword(again)
  await answer(again, codes[0]!)
  await again.getByRole('alert').waitFor()

  // The session that sends this stays signed in, while the page in next has to return to the
  // sign-in form without any action there.
  await withoutPhone.getByRole('button', { name: 'Sign out all other sessions' }).click()
  await withoutPhone.getByRole('button', { name: 'OK' }).click()
  await next.locator('input[autocomplete="username"]').waitFor()

  await withoutPhone.getByRole('button', { name: 'Disable 2FA' }).click()
  // The first recovery code is used up, so the second one is taken. Disabling also asks for the
  // password.
  await answer(withoutPhone, codes[1]!)
  await withoutPhone.locator('input[type=password]').last().fill(admin.password)
  await withoutPhone.keyboard.press('Enter')
  await withoutPhone.getByText('Not enabled yet').waitFor()
  // No code is entered after the password, so reaching the settings shows that none is required
  // any more.
  await signIn(next)
  await next.getByRole('button', { name: 'Settings' }).waitFor()
  expect(codes).toHaveLength(10)
})

it('asks for the password again when the code is entered too late, even after sleep mode', async () => {
  const page = await world.open({ signedIn: false })
  // The answer is made up in the browser, so no account needs a second factor here. The limit is
  // 30 seconds, and the ticket is not redeemed because no code is entered.
  const challenge = { requires2FA: true, ticket: 'ticket', expiresIn: 30 }
  await page.route('**/api/auth/login', (route) => route.fulfill({ json: challenge }))
  // The clock has to be replaced before the password is entered, so that the timer for the limit
  // runs on it.
  await page.clock.install()
  const code = page.locator('input[autocomplete="one-time-code"]')
  // The first way passes 31 seconds, one more than the limit, and lets timers fire. The second
  // only moves the time. The page's clock is already about 31 seconds ahead by then, so setting it
  // to 120 seconds ahead adds about 89, still well over 30.
  const expiries = [
    () => page.clock.runFor(31_000),
    async () => {
      // Timers are paused in sleep mode.
      await page.clock.setSystemTime(Date.now() + 120_000)
      // With no timer firing, the page has to compare the times when it becomes visible again.
      await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    },
  ]
  for (const expire of expiries) {
    await enterPassword(page)
    await code.waitFor()
    // The wait for the load starts together with the expiry, since the reload could be over before
    // a later wait began.
    await Promise.all([page.waitForEvent('load'), expire()])
    await page.locator('input[autocomplete="username"]').waitFor()
    expect(await code.count()).toBe(0)
  }
})

it('keeps the latest text when a password change reloads the page', async () => {
  const vera = { username: 'vera', password: 'first-password' }
  await world.request('/auth/register', { method: 'POST', body: vera })
  const page = await world.open({ signedIn: false })
  await signIn(page, vera)
  await page.getByRole('button', { name: 'New note' }).first().click()
  await page.getByRole('menuitem').first().click()
  await editor(page).click()
  // Nothing waits for the text to be saved, so the change of password can meet unsaved words.
  await page.keyboard.type('The last words')
  await openSecurity(page)
  await page.getByLabel('Current Password').fill(vera.password)
  await page.getByLabel('New Password (optional)').fill('second-password')
  await page.getByLabel('Confirm New Password').fill('second-password')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Updated successfully' }).waitFor()
  // The dialog goes away with the reload, so the text found afterwards belongs to the reloaded
  // page.
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByText('The last words').first().waitFor()

  // A separate sign-in shares no browser state with the first page, so the text has to come from
  // the server.
  const elsewhere = await world.open({ signedIn: false })
  await signIn(elsewhere, { ...vera, password: 'second-password' })
  await elsewhere.getByText('The last words').first().waitFor()
})
