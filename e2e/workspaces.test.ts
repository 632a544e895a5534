/*
 * Checks what members of a shared workspace see and keep when its owner changes their rights,
 * switches modules off or removes them. The administrator acts as the owner, partly in a window
 * and partly through `world.request`, while other accounts work in browser profiles of their own.
 * Polling the API then shows where their text has ended up. The tests share one server and its
 * data, so workspaces and accounts made by one test still exist in the next, and their names have
 * to differ.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import type { Workspace, WorkspaceFeatures, WorkspaceInvite, WorkspaceMember } from '@/api/routes/accounts'
import { createWorld, editor, fetchAhead, holdRequests, signIn, type World } from './world'

const lin = { username: 'lin', password: 'secret-password' }

let world: World
beforeAll(async () => {
  world = await createWorld()
  await world.request('/auth/register', { method: 'POST', body: lin })
})
afterAll(() => world.close())

/**
 * The label holds the name of the current workspace, so the pattern finds the button whichever one
 * is open.
 */
const switcher = (page: Page) => page.getByRole('button', { name: /^Workspace:/ })
const patient = { timeout: 15_000 }

it('creates a team, and removes a member without losing text', async () => {
  const owner = await world.open()
  await switcher(owner).click()
  await owner.getByRole('button', { name: 'Create team workspace' }).click()
  await owner.getByRole('textbox', { name: 'Name' }).fill('Garden')
  await owner.keyboard.press('Enter')
  // `and` demands that one element matches both locators, so the click waits until the switcher
  // itself shows Garden.
  await switcher(owner)
    .and(owner.getByRole('button', { name: 'Workspace: Garden' }))
    .click()
  await owner.getByRole('button', { name: 'Manage members' }).click()
  await owner.getByRole('tab', { name: /Invite codes/ }).click()
  await owner.getByRole('button', { name: 'Create invite code' }).click()
  await owner.getByRole('button', { name: 'Generate code' }).click()
  const code = await owner.getByTitle('Click to copy').innerText()
  await owner.getByRole('button', { name: 'Close', exact: true }).first().click()
  // Relies on Garden being the first entry of the administrator's list.
  const [team] = await world.request<Workspace[]>('/workspaces')
  const body = { title: 'Beds', content: '', contentText: '', contentFormat: 'markdown', workspaceId: team!.id }
  const note = await world.request<Note>('/notes', { method: 'POST', body })

  const guest = await world.open({ signedIn: false })
  await signIn(guest, lin)
  await switcher(guest).click()
  await guest.getByRole('button', { name: 'Join with an invite code' }).click()
  // Entered in lower case to check that the case of the code doesn't matter.
  await guest.getByRole('textbox', { name: 'Invite code' }).fill(code.toLowerCase())
  await guest.keyboard.press('Enter')
  await guest.getByRole('treeitem', { name: 'Beds' }).click()
  await editor(guest).click()
  // The trailing space separates this sentence from the one typed later; `stored` trims it before
  // comparing.
  await guest.keyboard.type('Beans in the south. ')
  const stored = async () => (await world.request<Note>(`/notes/${note.id}`)).contentText.trim()
  await expect.poll(stored, patient).toBe('Beans in the south.')

  // A module disabled by the owner disappears for all members at once.
  const tasks = guest.getByRole('navigation', { name: /navigation/i }).getByRole('button', { name: 'Tasks' })
  await tasks.waitFor()
  // Same profile, so this window shares the guest's sign-in.
  const beside = await world.openBeside(guest)
  await beside.getByRole('button', { name: 'Tasks', exact: true }).click()
  // Left unsubmitted: the draft must still be in the field after the module was switched off and
  // on.
  await beside.getByLabel('Add a new task').fill('Sharpen the')
  const offer = (body: Partial<WorkspaceFeatures>) =>
    world.request(`/workspaces/${team!.id}/features`, { method: 'PUT', body })
  // The windows aren't reloaded, so they have to learn of the change by themselves.
  await offer({ tasks: false })
  await tasks.waitFor({ state: 'detached' })
  await beside.getByText('This is switched off in this workspace.').waitFor()
  await offer({ tasks: true })
  await beside.getByLabel('Add a new task').waitFor()
  expect(await beside.getByLabel('Add a new task').inputValue()).toBe('Sharpen the')

  // Users with read-only access see no actions that the server would reject.
  const [, { userId }] = await world.request<[WorkspaceMember, WorkspaceMember]>(`/workspaces/${team!.id}/members`)
  const give = (role: string) =>
    world.request(`/workspaces/${team!.id}/members/${userId}`, { method: 'PUT', body: { role } })
  const newNote = guest.getByRole('button', { name: 'New note' }).first()
  // The disabled state is part of the query, so waiting for the locator waits for the state to
  // change.
  const pin = (disabled: boolean) => guest.getByRole('button', { name: 'Pin', exact: true, disabled })
  await give('viewer')
  await newNote.waitFor({ state: 'detached' })
  await pin(true).waitFor()
  const newTask = beside.getByLabel('Add a new task')
  await newTask.waitFor({ state: 'detached' })
  await give('editor')
  await newTask.waitFor()
  await beside.close()
  await newNote.waitFor()
  await pin(false).waitFor()

  // The same applies to all members while notes are disabled.
  await offer({ notes: false })
  // The two checks below read the state once, without retrying, so this wait must come first.
  await pin(true).waitFor()
  expect(await guest.getByRole('button', { name: 'Share Note' }).isDisabled()).toBe(true)
  expect(await guest.getByRole('combobox', { name: 'Add tag' }).isDisabled()).toBe(true)
  await guest.getByRole('button', { name: 'Trash', exact: true, disabled: true }).waitFor()
  await offer({ notes: true })
  await pin(false).waitFor()

  await editor(guest).click()
  // Nothing waits for this sentence to be saved: the removal may come before or after it reaches
  // the server.
  await guest.keyboard.type('Peas in the north.')
  await switcher(owner).click()
  await owner.getByRole('button', { name: 'Manage members' }).click()
  await owner.getByRole('button', { name: 'Remove member' }).click()
  await owner.getByRole('button', { name: 'Remove', exact: true }).click()
  await guest.getByRole('button', { name: 'Workspace: My notes' }).waitFor()
  await guest.getByRole('treeitem', { name: 'Beds' }).waitFor({ state: 'detached' })
  // Joins the guest's own notes with the team's note, because the sentence counts as kept in
  // either place. For example, it may be stored in Beds just before the removal, or turn up in a
  // personal note afterwards.
  const everywhere = async () => {
    // Runs in the page, where the guest's token lies in local storage; `world.request` would ask
    // as the administrator.
    const kept = await guest.evaluate(async () => {
      const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
      const notes: Note[] = await (await fetch('/api/notes', { headers })).json()
      return notes.map(({ contentText }) => contentText).join(' ')
    })
    return kept + (await stored())
  }
  await expect.poll(everywhere, patient).toContain('Peas in the north.')
})

it('leaves the tree in place while the name of the workspace loads', async () => {
  await world.request('/workspaces', { method: 'POST', body: { name: 'Meadow' } })
  const page = await world.open()
  await switcher(page).click()
  await page.getByRole('button', { name: /Meadow/ }).click()
  await page.getByRole('button', { name: 'Workspace: Meadow' }).waitFor()
  const add = page.getByRole('button', { name: 'Create at the top level' })
  const place = await add.boundingBox()
  // The `$` restricts this to the list itself, so requests for paths below it, such as a
  // workspace's members, go through.
  const release = await holdRequests(page, /\/api\/workspaces$/, 'GET')
  await page.reload()
  // While the list is held, the switcher shows My notes, although Meadow is selected. The tree
  // must not move in this state.
  await page.getByRole('button', { name: 'Workspace: My notes' }).waitFor()
  expect(await add.boundingBox()).toEqual(place)
  release()
  await page.getByRole('button', { name: 'Workspace: Meadow' }).waitFor()
})

it('moves all that a member wrote offline to their personal space once the workspace is closed to them', async () => {
  const member = { username: 'mia', password: lin.password }
  const { token, user } = await world.request<{ token: string; user: { id: string } }>('/auth/register', {
    method: 'POST',
    body: member,
  })
  // Sends requests as the member, since `world.request` uses the administrator's token. A body
  // makes it a POST; without one, spreading undefined adds nothing and `fetch` sends a GET.
  const ask = async <T>(path: string, body?: object): Promise<T> => {
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    const answer = await fetch(`${world.url}/api${path}`, {
      headers,
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    })
    return (await answer.json()) as T
  }
  const { id: workspaceId } = await world.request<Workspace>('/workspaces', {
    method: 'POST',
    body: { name: 'Orchard' },
  })
  const invite = { method: 'POST', body: { role: 'editor' } }
  await ask('/workspaces/join', await world.request<WorkspaceInvite>(`/workspaces/${workspaceId}/invites`, invite))
  const texts = { title: 'Trees', content: 'Pears', contentText: 'Pears', contentFormat: 'markdown' }
  await world.request('/notes', { method: 'POST', body: { ...texts, workspaceId } })

  const page = await world.open({ signedIn: false })
  await signIn(page, member)
  await switcher(page).click()
  await page
    .getByRole('button', { name: /Orchard/ })
    .first()
    .click()
  await page.getByRole('treeitem', { name: 'Trees' }).click()
  await editor(page).waitFor()
  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByRole('menuitem', { name: 'Note Comments' }).click()
  await page.getByRole('textbox', { name: 'Enter a comment…' }).fill('Which pears?')
  const show = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  // Must come before the connection is cut, as the views opened offline below need their data
  // loaded.
  await fetchAhead(page)
  await show('Mind Maps')
  await page.getByRole('button', { name: 'New Mind Map' }).first().click()
  await page.getByRole('button', { name: /Project Plan/ }).click()
  // The map has to exist on the server first, so that the offline change concerns a saved map.
  await page.getByText('Saved', { exact: true }).waitFor()

  await page.context().setOffline(true)
  await page.locator('[data-mindmap-node-id=n1]').click()
  await page.keyboard.press('Tab')
  await page.keyboard.type('Graft the pears')
  await page.keyboard.press('Enter')
  await page.getByText('Not saved yet').waitFor()
  await show('Tasks')
  await page.getByLabel('Add a new task').fill('Prune the pears')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+Shift+A')
  await page.getByRole('dialog').getByLabel('Task', { exact: true }).fill('Ask about pears')
  await page.getByRole('button', { name: 'Add to Inbox' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await show('Daily records')
  await page.getByPlaceholder("What's on your mind...").fill('Pears in blossom')
  await show('Post')

  // Sent from the test process, which `setOffline` doesn't affect, so the page can learn of the
  // removal only once it is back online.
  await world.request(`/workspaces/${workspaceId}/members/${user.id}`, { method: 'DELETE' })
  await page.context().setOffline(false)
  await page.getByText('Your unsent content was moved to your personal space.').first().waitFor(patient)
  // Collects the member's personal data as one string to search. The first map is also fetched by
  // its id, in addition to the list; before a map has arrived, `map` is undefined and its place
  // becomes null in the JSON.
  const everything = async () => {
    const lists = ['/mindmaps', '/tasks', '/user-preferences/task-inbox', '/diary/timeline', '/notes']
    const answers = await Promise.all(lists.map((path) => ask(path)))
    const [map] = answers[0] as { id: string }[]
    return JSON.stringify([...answers, map && (await ask(`/mindmaps/${map.id}`))])
  }
  for (const text of ['Graft the pears', 'Prune the pears', 'Ask about pears', 'Pears in blossom', 'Which pears?']) {
    await expect.poll(everything, { timeout: 30_000 }).toContain(text)
  }
})

// Each row holds the interface texts of one language, so the same steps run twice. `locale` goes
// into the test's name, and the remaining fields become `words`.
it.each([
  {
    locale: 'en-US',
    manage: 'Manage members',
    removeMember: 'Remove member',
    question: 'One invite code that they may know ends with it.',
    remove: 'Remove',
    signUp: 'Sign Up',
    confirmation: 'Confirm Password',
    join: 'Join with an invite code',
    code: 'Invite code',
    refused: 'This invite code is unknown, expired or used up.',
  },
  {
    locale: 'zh-CN',
    manage: '管理成员',
    removeMember: '移除成员',
    question: '对方可能知道的 1 个邀请码将随之失效',
    remove: '移除',
    signUp: '注册',
    confirmation: '确认密码',
    join: '使用邀请码加入',
    code: '邀请码',
    refused: '邀请码无效、已过期或已用尽',
  },
])('gives a removed administrator no access after a new registration ($locale)', async ({ locale, ...words }) => {
  // The locale keeps the names apart, because both runs use the same server.
  const admin = { username: `admin-${locale}`, password: lin.password }
  const { token } = await world.request<{ token: string }>('/auth/register', { method: 'POST', body: admin })
  const team = await world.request<Workspace>('/workspaces', { method: 'POST', body: { name: `Team ${locale}` } })
  const invite = { method: 'POST', body: { role: 'admin' } }
  const { code } = await world.request<WorkspaceInvite>(`/workspaces/${team.id}/invites`, invite)
  // Joins as the new account, hence plain `fetch`. From here on, this account knows a code that
  // others could use as well.
  await fetch(`${world.url}/api/workspaces/join`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ code }),
  })

  const owner = await world.open({ locale })
  const space = (page: Page) => page.getByRole('button', { name: /^(Workspace|工作区)/ }).first()
  await space(owner).click()
  // Narrows the search to this team's row, as the owner's list can also hold the workspaces of the
  // other tests.
  await owner.getByRole('listitem').filter({ hasText: team.name }).getByRole('button', { name: words.manage }).click()
  await owner.getByRole('button', { name: words.removeMember }).click()
  await owner.getByText(words.question).waitFor()
  await owner.getByRole('button', { name: words.remove, exact: true }).click()
  // The removal has to be complete before the code is tried again.
  await owner.getByText(admin.username, { exact: true }).waitFor({ state: 'detached' })

  const again = await world.open({ locale, signedIn: false })
  await again.getByRole('tab', { name: words.signUp }).click()
  await again.locator('input[autocomplete="username"]').fill(`again-${locale}`)
  // Two fields take a new password: the first is the password itself, and the confirmation is
  // found by its label.
  await again.locator('input[autocomplete="new-password"]').first().fill(lin.password)
  await again.getByLabel(words.confirmation).fill(lin.password)
  await again.keyboard.press('Enter')
  await space(again).click()
  await again.getByRole('button', { name: words.join }).click()
  // The code that let the first account in must now be refused.
  await again.getByRole('textbox', { name: words.code }).fill(code)
  await again.keyboard.press('Enter')
  await again.getByText(words.refused).waitFor()
})
