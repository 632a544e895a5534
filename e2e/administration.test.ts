/*
 * Tests the management of users from two sides. The first test works in browser pages: the
 * administrator's page changes accounts while the pages of the users concerned show the effect.
 * The second talks to the API alone and stops the server in the middle of a deletion, to see that
 * a transfer is never left half done. Both share one server, so the usernames must differ between
 * them.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, User } from '@/api/records'
import { admin, createWorld, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const password = 'secret-password'

async function openUsers(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Users' }).click()
}

const entry = (page: Page, name: string) => page.getByRole('listitem').filter({ hasText: `@${name}` })

/**
 * Answers the password question that comes before a sensitive action. A test can pass a wrong
 * password to see it refused.
 */
async function confirm(page: Page, typed = admin.password): Promise<void> {
  await page.getByLabel('Current password').fill(typed)
  await page.keyboard.press('Enter')
}

/** Registers a user, and returns functions that send requests as this user. */
async function register(username: string) {
  const body = { username, password }
  const { token, user } = await world.request<{ token: string; user: User }>('/auth/register', { method: 'POST', body })
  const headers = { Authorization: `Bearer ${token}` }
  // The note is spread last, so a caller can replace the default format.
  const write = async (note: Partial<Note>) => {
    const answer = await fetch(`${world.url}/api/notes`, {
      method: 'POST',
      headers: { ...headers, 'Content-Type': 'application/json' },
      body: JSON.stringify({ contentFormat: 'markdown', ...note }),
    })
    return (await answer.json()) as Note
  }
  // No content type is set here: `fetch` adds it for a form, with the boundary that separates the
  // parts.
  const upload = async (noteId: string) => {
    const form = new FormData()
    form.append('noteId', noteId)
    form.append('file', new File(['picture'], 'picture.png'))
    const answer = await fetch(`${world.url}/api/attachments`, { method: 'POST', headers, body: form })
    return (await answer.json()) as Attachment
  }
  // Returns the bare response, because callers also check for refusals. Unlike in `write`, the
  // path has to include `/api`.
  const read = (path: string) => fetch(world.url + path, { headers })
  return { id: user.id, write, upload, read }
}

it('creates, disables and enables an account, and transfers its notes to another user', async () => {
  const page = await world.open()
  await openUsers(page)
  for (const name of ['lena', 'ivo']) {
    await page.getByRole('button', { name: 'Create User' }).click()
    await page.keyboard.type(name)
    await page.getByLabel(/^Password/).fill(password)
    await page.getByLabel('Confirm Password').fill(password)
    await page.keyboard.press('Enter')
    await entry(page, name).waitFor()
  }

  const lena = await world.open({ signedIn: false })
  await signIn(lena, { username: 'lena', password })
  await lena.getByRole('button', { name: 'New note' }).first().click()
  await lena.getByRole('menuitem').first().click()
  await lena.locator('.ProseMirror, .cm-content').first().click()
  await lena.keyboard.type('Where the keys are')
  await lena.getByRole('option', { name: 'Where the keys are' }).waitFor()
  await lena.getByRole('button', { name: 'Settings' }).click()
  await lena.getByRole('tab', { name: 'Security' }).waitFor()
  // `count` doesn't wait. The Security tab was awaited first, so the tabs are known to be there
  // and a count of 0 means that Users is missing, not that it is late.
  expect(await lena.getByRole('tab', { name: 'Users' }).count()).toBe(0)

  await entry(page, 'lena').getByRole('button', { name: 'Disable Account' }).click()
  // A wrong password must leave the question open, as the next line answers it again without
  // another click on the button.
  await confirm(page, 'not the password')
  await page.getByRole('alert').filter({ hasText: 'The password is wrong' }).waitFor()
  await confirm(page)
  await entry(page, 'lena').getByText('Disabled').waitFor()
  // Lena's page is still open from before. Disabling her account has to bring it back to the
  // sign-in form without any action of hers.
  await lena.locator('input[autocomplete="username"]').waitFor()
  await entry(page, 'lena').getByRole('button', { name: 'Enable Account' }).click()
  await entry(page, 'lena').getByText('Active').waitFor()

  await page.getByPlaceholder('Search username').fill('lena')
  await entry(page, 'ivo').waitFor({ state: 'detached' })
  await entry(page, 'lena').getByRole('button', { name: 'Delete User' }).click()
  // Transferring must be the choice made beforehand, so that nobody deletes the notes by just
  // going on.
  expect(await page.getByRole('radio', { name: 'Transfer data to another user' }).isChecked()).toBe(true)
  await page.getByRole('combobox', { name: 'Please select a recipient' }).click()
  await page.getByRole('option', { name: 'ivo' }).click()
  await page.getByRole('button', { name: 'Transfer & delete' }).click()
  // The password is required again, although it was entered a moment ago.
  await confirm(page)
  await page.getByText('Data of "lena" was transferred').waitFor()
  await entry(page, 'lena').waitFor({ state: 'detached' })

  const ivo = await world.open({ signedIn: false })
  await signIn(ivo, { username: 'ivo', password })
  await ivo.getByText('Where the keys are').first().waitFor()
})

it('transfers all notes or none if the server crashes during the transfer', async () => {
  const heir = await register('heir')
  const { token } = await world.request<{ token: string }>('/auth/login', { method: 'POST', body: admin })
  // Milliseconds from sending the deletion to stopping the server: one stop soon after the
  // request, one much later. The test doesn't assume which of the two outcomes either leads to.
  for (const wait of [6, 400]) {
    const leaver = await register(`leaver-${wait}`)
    const notes = []
    for (let count = 0; count < 25; count += 1) {
      // Each note is 300,000 characters long (five times 60,000), so 25 of them make 7.5 million.
      // That gives the transfer enough work for a stop to fall into it.
      const note = await leaver.write({ title: `${wait}: ${count}`, content: 'word '.repeat(60_000) })
      notes.push({ id: note.id, file: (await leaver.upload(note.id)).id })
    }
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    const body = JSON.stringify({ password: admin.password })
    // The deletion needs a second token, which the server hands out for the administrator's
    // password. A new one is fetched in each round.
    const sudo = await fetch(`${world.url}/api/auth/sudo`, { method: 'POST', headers, body })
    const { sudoToken } = (await sudo.json()) as { sudoToken: string }
    // Not awaited here, since the server has to stop while the request is under way. The
    // connection may break then, and the `catch` keeps that from failing the test.
    const deletion = fetch(`${world.url}/api/users/${leaver.id}?transferTo=${heir.id}`, {
      method: 'DELETE',
      headers: { ...headers, 'X-Sudo-Token': sudoToken },
    }).catch(() => null)
    await new Promise((resolve) => setTimeout(resolve, wait))
    await world.stopServer()
    await deletion
    await world.startServer()

    // If the leaver can still sign requests, nothing may have moved; otherwise everything must
    // belong to the heir. Every note and its file is then checked against that one owner, so a
    // transfer of 10 out of 25 notes fails in either case.
    const isThere = (await leaver.read('/api/me')).ok
    const [owner, other] = isThere ? [leaver, heir] : [heir, leaver]
    for (const { id, file } of notes) {
      expect((await owner.read(`/api/notes/${id}`)).status).toBe(200)
      expect(await (await owner.read(`/api/attachments/${file}`)).text()).toBe('picture')
      // Only `ok` is checked, because the refusal differs: an heir doesn't find the note, while a
      // deleted leaver isn't let in at all.
      expect((await other.read(`/api/notes/${id}`)).ok).toBe(false)
    }
  }
})
