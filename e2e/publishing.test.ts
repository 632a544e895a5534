import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const create = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
const note = (title: string, notebookId: string, content = title) =>
  create<Note>('/notes', { title, notebookId, content, contentText: content, contentFormat: 'markdown' })

async function openScope(page: Page, folder: string): Promise<void> {
  await page.getByRole('treeitem', { name: folder }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Share & publish' }).click()
  await page.getByRole('button', { name: /^(Only collaborators|Sign in and join|Open through)/ }).click()
}

it('lets somebody into a notebook by invitation, and out again when it closes', async () => {
  const account = { username: 'lin', password: 'secret-password' }
  await create('/auth/register', account)
  const above = await create<Notebook>('/notebooks', { name: 'House' })
  const folder = await create<Notebook>('/notebooks', { name: 'Garden', parentId: above.id })
  await note('Beds', folder.id)
  await note('Rent', above.id)

  const owner = await world.open()
  await openScope(owner, 'Garden')
  await owner.getByLabel('Permission on joining').click()
  await owner.getByRole('option', { name: 'Can edit' }).click()
  await owner.getByRole('button', { name: 'Turn on the invitation' }).click()
  const link = await owner.getByLabel('Invitation link').inputValue()

  const guest = await world.open({ signedIn: false, path: new URL(link).pathname })
  await guest.getByRole('button', { name: 'Sign in' }).click()
  await signIn(guest, account)
  await guest.getByRole('button', { name: 'Join the folder' }).click()
  await guest.getByRole('treeitem', { name: 'Beds' }).click()
  await editor(guest).click()
  await guest.keyboard.press('Control+End')
  await guest.keyboard.type(' and pots')
  const saved = async () => JSON.stringify(await world.request(`/notes?notebookId=${folder.id}`))
  await expect.poll(saved, { timeout: 15_000 }).toContain('and pots')
  expect(await guest.getByText(/House|Rent/).count()).toBe(0)

  await owner.getByRole('button', { name: 'Close', exact: true }).last().click()
  await owner
    .getByRole('dialog')
    .last()
    .getByRole('button', { name: /confirm|ok/i })
    .click()
  await owner.getByRole('button', { name: 'Turn on the invitation' }).waitFor()
  await guest.getByRole('treeitem', { name: 'Garden' }).waitFor({ state: 'detached' })
  await guest.goto(link)
  await guest.getByText('This link is not available').waitFor()
})

it('shows a published notebook to whoever has its access code, without the locked folder in it', async () => {
  const folder = await create<Notebook>('/notebooks', { name: 'Recipes' })
  const locked = await create<Notebook>('/notebooks', { name: 'Safe', parentId: folder.id })
  await note('Spices', folder.id, `${'salt and pepper, '.repeat(250_000)}cardamom`)
  await note('Bread', folder.id, '## Dough\n\nFlour and water.')
  await note('Secret sauce', locked.id)
  const password = `/knowledge-tree/nodes/notebook:${locked.id}/password`
  await world.request(password, { method: 'PUT', body: { newPassword: 'tulip' } })

  const owner = await world.open()
  await openScope(owner, 'Recipes')
  await owner.getByLabel('Access', { exact: true }).click()
  await owner.getByRole('option', { name: 'Access code' }).click()
  await owner.getByLabel('Access code', { exact: true }).fill('rye bread')
  await owner.getByRole('checkbox', { name: 'Allow guests to comment' }).click()
  await owner.getByRole('button', { name: 'Turn on public access' }).click()
  const link = await owner.getByLabel('Public link').inputValue()

  const guest = await world.open({ signedIn: false, path: new URL(link).pathname })
  const code = guest.getByLabel('Access code')
  await code.fill('wheat')
  await guest.keyboard.press('Enter')
  await guest.getByText('This is not right.').waitFor()
  expect(await guest.getByText(/Bread|Flour/).count()).toBe(0)
  await code.fill('rye bread')
  await guest.getByRole('button', { name: 'Open' }).click()
  await guest.getByText('Flour and water.').waitFor()
  expect(await guest.getByText(/Safe|Secret/).count()).toBe(0)
  await guest.getByRole('button', { name: 'Dough' }).waitFor()
  // The page has only the beginning of this text.
  await guest.getByLabel('Search what is published').fill('Cardamom')
  await guest.getByRole('button', { name: 'Spices' }).waitFor()
  expect(await guest.getByRole('button', { name: 'Bread' }).count()).toBe(0)
  await guest.getByLabel('Search what is published').fill('')
  await guest.getByLabel('Your nickname').fill('Jo')
  await guest.getByLabel('Write a comment…').fill('How long?')
  await guest.keyboard.press('Enter')
  await guest.getByText('How long?').waitFor()

  const joan = await create<{ token: string }>('/auth/register', { username: 'joan', password: 'secret-password' })
  const team = await fetch(`${world.url}/api/workspaces`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${joan.token}` },
    body: JSON.stringify({ name: 'Bakers' }),
  })
  const { id: lastSpace } = (await team.json()) as { id: string }
  const joined = await world.open({ signedIn: false, path: new URL(link).pathname })
  await joined.evaluate((id) => localStorage.setItem('sorna-current-workspace', id), lastSpace)
  await joined.getByLabel('Access code').fill('rye bread')
  await joined.keyboard.press('Enter')
  await joined.getByRole('button', { name: /join/i }).click()
  await signIn(joined, { username: 'joan', password: 'secret-password' })
  await joined.getByRole('button', { name: /join/i }).click()
  await joined.getByRole('treeitem', { name: 'Bread' }).waitFor()

  await owner.getByRole('button', { name: 'Refresh' }).click()
  await owner.getByText('Jo · Bread').waitFor()
  await owner.getByRole('button', { name: 'Turn off public access' }).click()
  await owner
    .getByRole('dialog')
    .last()
    .getByRole('button', { name: /confirm|ok/i })
    .click()
  await owner.getByRole('button', { name: 'Turn on public access' }).waitFor()
  await guest.reload()
  await guest.getByText('This knowledge base cannot be opened').waitFor()
})
