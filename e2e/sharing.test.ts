/*
 * Checks sharing from both sides: what a member, a guest with a link or a token may reach, and
 * what happens when rights are changed while a dialog still shows the old ones. Data is created
 * with requests to the server, and the pages then act as owner or guest. For the outdated dialogs
 * the order matters: open the dialog, change the rights behind it, then save, and compare the
 * stored result with both changes. The world is shared, so accounts and folders of earlier tests
 * are still there in later ones.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, User } from '@/api/records'
import type { PersonalAccessToken } from '@/api/routes/accounts'
import type { NoteShare } from '@/api/routes/sharing'
import { createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * Names match as parts of a longer name and regardless of case, so a folder or note must not have
 * a name that contains another one used here.
 */
const treeItem = (page: Page, name: string) => page.getByRole('treeitem', { name })

it('shares a folder with a user who edits it, and revokes the access', async () => {
  const guestAccount = { username: 'lin', password: 'secret-password' }
  await world.request('/auth/register', { method: 'POST', body: guestAccount })
  const create = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
  // Travel lies inside Secret, and only Travel gets shared. The parent folder and the note next to
  // it therefore have to stay hidden from the guest.
  const secret = await create<Notebook>('/notebooks', { name: 'Secret' })
  const shared = await create<Notebook>('/notebooks', { name: 'Travel', parentId: secret.id })
  const text = { content: 'over the mountains', contentText: 'over the mountains', contentFormat: 'markdown' }
  await create<Note>('/notes', { title: 'Route', notebookId: shared.id, ...text })
  await create<Note>('/notes', { title: 'Diary', notebookId: secret.id, ...text })

  const owner = await world.open()
  const guest = await world.open({ signedIn: false })
  await signIn(guest, guestAccount)
  // The guest's tree is loaded before anything is shared, so the folder has to appear later
  // without a reload.
  await guest.getByRole('treeitem', { name: 'My notes' }).waitFor()

  // Uses only the keyboard once the dialog is open.
  await treeItem(owner, 'Travel').click({ button: 'right' })
  await owner.getByRole('menuitem', { name: 'Members & rights' }).click()
  // The selector matches the button once it is enabled, so the key is not pressed too early.
  await owner.locator('button:enabled', { hasText: 'Add member' }).press('Enter')
  await owner.keyboard.type('li')
  await owner.getByRole('option', { name: 'lin' }).waitFor()
  // Escape may close just the list of suggestions. If it closed the dialog too, the arrow key
  // could not open the list again.
  await owner.keyboard.press('Escape')
  await owner.getByRole('option', { name: 'lin' }).waitFor({ state: 'detached' })
  await owner.keyboard.press('ArrowDown')
  // Enter takes the selected option, so the selection has to be there before the key is pressed.
  await owner.getByRole('option', { name: 'lin', selected: true }).waitFor()
  await owner.keyboard.press('Enter')
  await owner.getByRole('combobox', { name: 'Role of the new member' }).press('Enter')
  await owner.getByRole('option', { name: 'Editor' }).press('Enter')
  // The list has to be gone before the next key goes to the button behind it.
  await owner.getByRole('option', { name: 'Editor' }).waitFor({ state: 'detached' })
  await owner.getByRole('button', { name: 'Add', exact: true }).press('Enter')
  // The field for the member's role appears once the member has been added, so the guest's page is
  // checked only after that.
  await owner.getByRole('combobox', { name: 'Role of lin' }).waitFor()

  await treeItem(guest, 'Travel').click()
  await treeItem(guest, 'Route').click()
  await guest.getByRole('heading', { name: 'Travel' }).waitFor()
  // The heading was awaited first, since counting doesn't wait and an empty page would also give
  // 0.
  expect(await guest.getByText(/Secret|Diary/).count()).toBe(0)

  // A new note is created in the open folder, where the owner can read it.
  await guest.getByRole('button', { name: 'New Note' }).first().click()
  await guest.getByRole('menuitem').first().click()
  const title = guest.getByPlaceholder(/title/i).first()
  // The note Route is open until the new one replaces it. Without waiting for the default title,
  // the text could go into the title of Route.
  await expect.poll(() => title.inputValue(), { timeout: 15_000 }).toBe('Untitled Note')
  await title.fill('Tickets')
  await editor(guest).click()
  await guest.keyboard.type('Tickets are booked.')
  // The dialog for the members is still open and would block the clicks on the tree.
  await owner.keyboard.press('Escape')
  await treeItem(owner, 'Travel').click()
  await treeItem(owner, 'Tickets').click()
  await editor(owner).getByText('Tickets are booked.').waitFor()

  await treeItem(owner, 'Travel').click({ button: 'right' })
  await owner.getByRole('menuitem', { name: 'Members & rights' }).click()
  await owner.getByRole('button', { name: 'Inherit again lin' }).click()
  // The confirming button has the same words without the name of the member. The exact match keeps
  // it apart from the button pressed before.
  await owner.getByRole('button', { name: 'Inherit again', exact: true }).click()
  // The guest does nothing here. The folder leaves the tree by itself, and the view that showed it
  // goes back to the list of notes.
  await treeItem(guest, 'Travel').waitFor({ state: 'detached' })
  await guest.getByRole('heading', { name: 'All Notes' }).waitFor()
})

it('gives a guest access with a link’s password, and keeps a comment until it is sent', async () => {
  const create = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
  const notebook = await create<Notebook>('/notebooks', { name: 'Guests' })
  const text = { content: 'Bring a tent.', contentText: 'Bring a tent.', contentFormat: 'markdown' }
  const { id: noteId } = await create<Note>('/notes', { title: 'Camp', notebookId: notebook.id, ...text })
  const link = await create<NoteShare>('/shares', { noteId, permission: 'comment', password: 'open sesame' })

  const guest = await world.open({ signedIn: false, path: `/share/${link.shareToken}` })
  const password = guest.getByLabel('Enter the access password')
  // A wrong password comes first. The alert shows that the answer has arrived, so the text of the
  // note is searched for at the right time.
  await password.fill('open says me')
  await guest.keyboard.press('Enter')
  await guest.getByRole('alert').waitFor()
  expect(await guest.getByText('Bring a tent.').count()).toBe(0)
  // The form has to accept another attempt after the error, without a new loading of the page.
  await password.fill('open sesame')
  await guest.keyboard.press('Enter')
  await guest.getByText('Bring a tent.').waitFor()

  const comments = guest.getByRole('button', { name: 'Comments' })
  const field = guest.getByLabel('Enter a comment…')
  await comments.click()
  await field.fill('And a lamp?')
  // The same button closes the comments, and the field is removed from the page with them. The
  // typed text must therefore be kept elsewhere.
  await comments.click()
  await field.waitFor({ state: 'detached' })
  await comments.click()
  // Nothing is typed again, so the comment that is sent can only be the kept one.
  await field.press('Enter')
  // A guest has no account, so a name is asked for before the comment is sent. The name is typed
  // without a click, which needs the focus to be in the dialog already.
  await guest.getByRole('dialog').waitFor()
  await guest.keyboard.type('Jonas')
  await guest.keyboard.press('Enter')
  await guest.getByRole('article').filter({ hasText: 'Jonas' }).getByText('And a lamp?').waitFor()
  // Once the comment is sent, the kept text must be gone, or it could be sent a second time.
  expect(await field.inputValue()).toBe('')
  // The list has to match in length too, so a comment that was stored twice would fail.
  expect(await world.request(`/shares/note/${noteId}/comments`)).toMatchObject([
    { guestName: 'Jonas', content: 'And a lamp?' },
  ])
})

it('shows a shared note to a browser that blocks all cookies, and tells others why the application needs them', async () => {
  const create = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
  const { id: noteId } = await create<Note>('/notes', { title: 'Menu', content: 'Soup', contentText: 'Soup' })
  const { shareToken } = await create<NoteShare>('/shares', { noteId, permission: 'view' })
  const page = await world.open({ signedIn: false })
  // The script runs in each document loaded from now on, before the scripts of the page. The
  // document that is already open is not affected, hence the navigation afterwards.
  await page.addInitScript(() => {
    // A browser that blocks cookies throws as soon as the property is read, before any method is
    // called. Code that checks just whether the storage exists meets this error too.
    const get = () => {
      throw new DOMException('Access is denied', 'SecurityError')
    }
    for (const name of ['localStorage', 'sessionStorage']) {
      Object.defineProperty(window, name, { get, configurable: true })
    }
  })
  await page.goto(`${world.url}/share/${shareToken}`)
  await page.getByText('Soup').waitFor()
  // The same browser gets an explanation here, because the application, unlike the shared note,
  // can't do without the storage.
  await page.goto(world.url)
  await page.getByText('This browser blocks cookies.').waitFor()
})

it('does not restore revoked permissions of a link or token from an outdated dialog', async () => {
  const create = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
  const put = (path: string, body: object, method = 'PUT') => world.request(path, { method, body })
  // The result has the form in which a token lists a folder, so it can be sent as it is and
  // compared later.
  const entry = async (name: string) => {
    const { id: notebookId } = await create<Notebook>('/notebooks', { name })
    return { notebookId, permission: 'write', includeDescendants: false }
  }
  const [beds, letters] = [await entry('Beds'), await entry('Letters')]
  const { id: noteId } = await create<Note>('/notes', { title: 'Lamp', notebookId: beds.notebookId })
  // The id addresses the link for its owner, while the share token would be the part of the
  // address for guests.
  const link = `/shares/${(await create<NoteShare>('/shares', { noteId, permission: 'edit' })).id}`
  const page = await world.open()
  await page.getByRole('button', { name: 'Share management' }).click()
  const row = page.getByRole('row', { name: /Lamp/ })
  await row.hover()
  await row.getByRole('button', { name: 'Edit share' }).click()
  await page.getByText('Edit share settings').waitFor()
  // The dialog was opened while the link allowed editing and was active. This change behind it
  // makes both values in the dialog outdated.
  await put(link, { permission: 'view', isActive: 0 })
  await page.getByLabel(/Most access sessions/).fill('7')
  await page.getByRole('button', { name: 'Save settings' }).click()
  await page.getByText('The link was switched off meanwhile, and stays off').waitFor()
  // The limit of 7 is the one value changed in the dialog, so it is saved. The other two have to
  // be those of the server, not the ones the dialog started with.
  expect(await world.request(link)).toMatchObject({ permission: 'view', isActive: 0, maxViews: 7 })
  await page.keyboard.press('Escape')

  const access = { resourceMode: 'restricted', notebookResources: [beds, letters] }
  await create('/tokens', { ...access, name: 'Reader', scopes: ['notes:read'], expiresInDays: 30 })
  // This test creates a single token, so the first one in the list is taken.
  const stored = async () => (await world.request<{ tokens: PersonalAccessToken[] }>('/tokens')).tokens[0]
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Access Tokens' }).click()
  await page.getByRole('button', { name: 'Access: Reader' }).click()
  // The open dialog still lists both folders when Letters is taken away from the token.
  await put(`/tokens/${(await stored())?.id}/resources`, { ...access, notebookResources: [beds] }, 'PATCH')
  // The first checkbox belongs to Beds, the folder that the token keeps, so this change is still
  // valid.
  await page
    .getByRole('checkbox', { name: /subfolders/i })
    .first()
    .click()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByText('Folders that were taken from this token meanwhile stay closed to it').waitFor()
  // The array must have exactly one element. The new choice for Beds is saved, and Letters doesn't
  // come back although the dialog still had it.
  expect((await stored())?.notebookResources).toMatchObject([{ ...beds, includeDescendants: true }])
})

it('shows a stricter setting in an outdated dialog instead of overwriting it', async () => {
  const mei = { username: 'mei', password: 'secret-password' }
  const { user } = await world.request<{ user: User }>('/auth/register', { method: 'POST', body: mei })
  const { id } = await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Poems' } })
  const put = (path: string, body: object) => world.request(`/notebooks/${id}/${path}`, { method: 'PUT', body })
  // Both paths are used twice, first for the state that the dialog loads and then for the change
  // behind it.
  const [rule, publication] = [`permission-overrides/${user.id}`, 'publication']
  await put(rule, { permission: 'read' })
  await put(publication, { accessMode: 'link', permission: 'read' })

  const page = await world.open()
  await treeItem(page, 'Poems').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Share & publish' }).click()
  await page.getByRole('button', { name: /^Permission rules/ }).click()
  const choose = async (field: string, option: string) => {
    await page.getByRole('combobox', { name: field, exact: true }).click()
    await page.getByRole('option', { name: option }).click()
  }
  const shows = (field: string, option: string) =>
    page.getByRole('combobox', { name: field, exact: true }).filter({ hasText: option }).waitFor()
  // The message can appear in more than one place, which is why the waits below take the first
  // match.
  const told = page.getByText('Someone else changed these access settings in the meantime')

  // The rule changes from read to none behind the dialog. A choice based on the old value must not
  // be stored, so the page has to show the stricter rule instead.
  await put(rule, { permission: 'none' })
  await choose('Permission of mei', 'Can comment')
  await told.first().waitFor()
  await shows('Permission of mei', 'Cannot see it')
  // After seeing the new setting, the user can change it, also twice in a row.
  await choose('Permission of mei', 'Can view')
  // The second choice follows at once. It must not be taken for a conflict with the user's own
  // first choice.
  await choose('Permission of mei', 'Can edit')
  await shows('Permission of mei', 'Can edit')
  // The stored value for this option is write. The second of the two choices has to be the one
  // that remains.
  await expect
    .poll(() => world.request(`/notebooks/${id}/permission-overrides`))
    .toMatchObject({
      direct: [{ permission: 'write' }],
    })
  // The message belongs to the earlier conflict and has to go once a change succeeds.
  await told.first().waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('button', { name: /Open through a public link/ }).click()
  // The form still shows access by link when a password becomes necessary. Saving the more open
  // choice made below would remove the password.
  await put(publication, { accessMode: 'password', secret: 'tulip' })
  await choose('Access', 'Anyone, listed in the public space')
  await page.getByRole('checkbox', { name: 'Allow re-sharing' }).click()
  await page.getByRole('button', { name: 'Save the public settings' }).click()
  await told.first().waitFor()
  await shows('Access', 'Password')
  // The two fields are treated differently. Access was changed by someone else and takes the
  // stored value, while this box was changed by the user alone and keeps the choice.
  expect(await page.getByRole('checkbox', { name: 'Allow re-sharing' }).isChecked()).toBe(true)
  // Reads the new settings. Faster clicks count as the second one of a double click.
  await page.waitForTimeout(500)
  // The second attempt starts from the settings now shown, so it is accepted.
  await page.getByRole('button', { name: 'Save the public settings' }).click()
  await page.getByText('Public access saved').waitFor()
  // The password from the other change and the permission to share again from the form are both
  // stored. The checkbox arrives as the number 1, not as a boolean.
  expect(await world.request(`/notebooks/${id}/publication`)).toMatchObject({ accessMode: 'password', allowReshare: 1 })
})
