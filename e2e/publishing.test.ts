/*
 * Drives Playwright pages and direct API requests against one shared world to check invitations,
 * public access, settings saved from two devices, and printing. Each test prepares its notebooks
 * through the API, acts in the interface, and then checks what a page shows or what the server
 * returns. Nothing is reset between tests, so each one uses its own folder names to find its
 * entries in the tree. The world must exist before a helper runs, because the helpers read it at
 * the moment they are called.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, User } from '@/api/records'
import type { NotebookPermissionOverrides, NotebookPublication } from '@/api/routes/publication'
import { createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const create = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
/**
 * Without a third argument the title doubles as the text. The same string goes into content and
 * contentText, so Markdown marks such as ## are in both.
 */
const note = (title: string, notebookId: string, content = title) =>
  create<Note>('/notes', { title, notebookId, content, contentText: content, contentFormat: 'markdown' })

/**
 * The tree must be visible before this is called; on a phone the drawer has to be opened first.
 */
async function openScope(page: Page, folder: string): Promise<void> {
  await page.getByRole('treeitem', { name: folder }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Share & publish' }).click()
  // Locators are strict when clicked, so exactly one button may match. The alternatives let the
  // same helper open folders in different access states.
  await page.getByRole('button', { name: /^(Only collaborators|Sign in and join|Open through)/ }).click()
}

it('gives a user access to a notebook by invitation, and revokes it when sharing ends', async () => {
  const account = { username: 'lin', password: 'secret-password' }
  await create('/auth/register', account)
  const above = await create<Notebook>('/notebooks', { name: 'House' })
  // Garden lies inside House so that the test can tell access to a folder from access to its
  // parent.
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
  // The caret goes to the end first, so the text becomes "Beds and pots" wherever the click
  // landed.
  await guest.keyboard.press('Control+End')
  await guest.keyboard.type(' and pots')
  // The whole response is searched as text, so the check does not depend on the field that holds
  // the words. Saving follows the typing with a delay, hence the polling.
  const saved = async () => JSON.stringify(await world.request(`/notes?notebookId=${folder.id}`))
  await expect.poll(saved, { timeout: 15_000 }).toContain('and pots')
  // count() does not wait. The result means something only because the tree has already loaded, as
  // the click on Beds shows.
  expect(await guest.getByText(/House|Rent/).count()).toBe(0)
  // On phones the tree is in the drawer.
  const phoneAccount = { username: 'moe', password: 'secret-password' }
  await create('/auth/register', phoneAccount)
  const size = { width: 390, height: 844 }
  const phone = await world.open({ signedIn: false, path: new URL(link).pathname, viewport: size, isMobile: true })
  await phone.getByRole('button', { name: 'Sign in' }).click()
  await signIn(phone, phoneAccount)
  await phone.getByRole('button', { name: 'Join the folder' }).click()
  await phone.getByRole('heading', { name: 'Garden' }).waitFor()

  // The dialog was open the whole time.
  await owner.getByRole('button', { name: 'Back' }).click()
  // nth counts from zero, so this waits for a second entry: both accounts must be listed.
  await owner.getByText('Joined by invitation').nth(1).waitFor()
  await owner.getByRole('button', { name: /^Sign in and join/ }).click()
  // This button ends the invitation and does not merely close the dialog, so a confirmation
  // follows. The exact name excludes longer labels that contain "Close".
  await owner.getByRole('button', { name: 'Close', exact: true }).last().click()
  await owner
    .getByRole('dialog')
    .last()
    .getByRole('button', { name: /confirm|ok/i })
    .click()
  // The invitation must have ended before the guests' pages are checked.
  await owner.getByRole('button', { name: 'Turn on the invitation' }).waitFor()
  // Neither page is reloaded here, so the folder has to disappear from both while they are open.
  await guest.getByRole('treeitem', { name: 'Garden' }).waitFor({ state: 'detached' })
  await phone.getByRole('heading', { name: 'All Notes' }).waitFor()
  await guest.goto(link)
  await guest.getByText('This link is not available').waitFor()
})

it('shows a published notebook to visitors with the access code, without its locked folder', async () => {
  const folder = await create<Notebook>('/notebooks', { name: 'Recipes' })
  const locked = await create<Notebook>('/notebooks', { name: 'Safe', parentId: folder.id })
  // The repeated phrase has 17 characters, so 4,250,000 characters stand before "cardamom". The
  // word is thus far beyond the part that the page contains.
  await note('Spices', folder.id, `${'salt and pepper, '.repeat(250_000)}cardamom`)
  await note('Bread', folder.id, '## Dough\n\nFlour and water.')
  await note('Secret sauce', locked.id)
  // The node is addressed by its kind and the notebook's id, joined with a colon.
  const password = `/knowledge-tree/nodes/notebook:${locked.id}/password`
  await world.request(password, { method: 'PUT', body: { newPassword: 'tulip' } })

  const owner = await world.open()
  await openScope(owner, 'Recipes')
  // Labels match by substring unless exact is set, and "Access" would also match "Access code".
  await owner.getByLabel('Access', { exact: true }).click()
  await owner.getByRole('option', { name: 'Access code' }).click()
  await owner.getByLabel('Access code', { exact: true }).fill('rye bread')
  await owner.getByRole('checkbox', { name: 'Allow guests to comment' }).click()
  await owner.getByRole('button', { name: 'Turn on public access' }).click()
  const link = await owner.getByLabel('Public link').inputValue()

  const guest = await world.open({ signedIn: false, path: new URL(link).pathname })
  // A locator is looked up anew at each use, so this one also serves for the second prompt, after
  // the code has changed.
  const code = guest.getByLabel('Access code')
  await code.fill('wheat')
  await guest.keyboard.press('Enter')
  await guest.getByText('This is not right.').waitFor()
  // This runs after the refusal is visible, when neither the title nor the text of a note may have
  // reached the page.
  expect(await guest.getByText(/Bread|Flour/).count()).toBe(0)
  await code.fill('rye bread')
  await guest.getByRole('button', { name: 'Open' }).click()
  await guest.getByText('Flour and water.').waitFor()
  // The text of Bread is already shown, so a missing Safe or Secret is not just a page that is
  // still loading.
  expect(await guest.getByText(/Safe|Secret/).count()).toBe(0)
  await guest.getByRole('button', { name: 'Dough' }).waitFor()
  // The page only contains the beginning of this text.
  await guest.getByLabel('Search what is published').fill('Cardamom')
  // The search term has a capital letter and the note does not, so the search must also ignore
  // case.
  await guest.getByRole('button', { name: 'Spices' }).waitFor()
  expect(await guest.getByRole('button', { name: 'Bread' }).count()).toBe(0)
  await guest.getByLabel('Search what is published').fill('')
  const comment = guest.getByLabel('Write a comment…')
  await comment.click()
  await guest.keyboard.type('How long?')
  await guest.keyboard.press('Enter')
  await guest.getByText('Please enter a nickname').waitFor()
  // No field is clicked before typing, so the focus must have moved to the nickname by itself.
  await guest.keyboard.type('Jo')
  // The code was changed: the visitor has to enter the new one, and stays on the same page.
  const publication = { method: 'PUT', body: { accessMode: 'code', secret: 'oat bread' } }
  await world.request(`/notebooks/${folder.id}/publication`, publication)
  // The comment still holds "How long?". This attempt leads to the code prompt, and the second
  // Enter below sends the same text without typing it again.
  await comment.press('Enter')
  await code.fill('oat bread')
  await guest.keyboard.press('Enter')
  await comment.press('Enter')
  await guest.getByText('Jo', { exact: true }).waitFor()
  // An empty field shows that the comment was sent. Before that, the text had to survive the
  // prompt.
  expect(await comment.inputValue()).toBe('')

  const joan = await create<{ token: string }>('/auth/register', { username: 'joan', password: 'secret-password' })
  // The workspace must belong to the new account, so the request carries that account's own token.
  const team = await fetch(`${world.url}/api/workspaces`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${joan.token}` },
    body: JSON.stringify({ name: 'Bakers' }),
  })
  const { id: lastSpace } = (await team.json()) as { id: string }
  const joined = await world.open({ signedIn: false, path: new URL(link).pathname })
  // The browser now remembers another workspace as the current one, and joining must still lead to
  // the shared folder. Local storage belongs to an origin, so the page has to be open first.
  await joined.evaluate((id) => localStorage.setItem('sorna-current-workspace', id), lastSpace)
  await joined.getByLabel('Access code').fill('oat bread')
  await joined.keyboard.press('Enter')
  // The first click happens while signed out and leads to the sign-in; the join is then confirmed
  // with a second click.
  await joined.getByRole('button', { name: /join/i }).click()
  await signIn(joined, { username: 'joan', password: 'secret-password' })
  await joined.getByRole('button', { name: /join/i }).click()
  await joined.getByRole('treeitem', { name: 'Bread' }).waitFor()

  // The owner's dialog was opened before the comment was written, so its list has to be loaded
  // again.
  await owner.getByRole('button', { name: 'Refresh' }).click()
  await owner.getByText('Jo · Bread').waitFor()
  await owner.getByRole('button', { name: 'Turn off public access' }).click()
  await owner
    .getByRole('dialog')
    .last()
    .getByRole('button', { name: /confirm|ok/i })
    .click()
  await owner.getByRole('button', { name: 'Turn on public access' }).waitFor()
  // After a reload the dialog can only show what was stored, so the comment must outlive the end
  // of public access.
  await owner.reload()
  await openScope(owner, 'Recipes')
  await owner.getByText('Jo · Bread').waitFor()
  await guest.reload()
  await guest.getByText('This knowledge base cannot be opened').waitFor()
})

it('keeps a restriction set on a phone when a desktop saves an outdated dialog', async () => {
  const folder = await create<Notebook>('/notebooks', { name: 'Letters' })
  const publication = `/notebooks/${folder.id}/publication`
  const settings = { accessMode: 'link', permission: 'read', allowDownload: true }
  await world.request(publication, { method: 'PUT', body: settings })
  const invitation = `/notebooks/${folder.id}/share-link`
  await create(invitation, { role: 'editor' })
  const { user } = await create<{ user: User }>('/auth/register', { username: 'mei', password: 'secret-password' })
  const rules = `/notebooks/${folder.id}/permission-overrides`
  const rule = { permission: 'read', allowDownload: true, allowReshare: true }
  await world.request(`${rules}/${user.id}`, { method: 'PUT', body: rule })

  const desk = await world.open()
  const phone = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
  await phone.getByRole('button', { name: 'Open menu' }).tap()
  // Both dialogs load the same settings before either saves. Once the phone has saved, the
  // desktop's copy is outdated.
  for (const page of [desk, phone]) await openScope(page, 'Letters')
  await phone.getByLabel('Access', { exact: true }).tap()
  await phone.getByRole('option', { name: 'Password' }).tap()
  await phone.getByLabel('Password', { exact: true }).fill('rye bread')
  await phone.getByRole('checkbox', { name: 'Allow downloads of files' }).tap()
  await phone.getByRole('button', { name: 'Save the public settings' }).tap()
  await phone.getByText('Public access saved').waitFor()

  const mayComment = desk.getByRole('checkbox', { name: 'Allow guests to comment' })
  // The desktop changes nothing but this box, so its save may not bring back link access or
  // downloads.
  await mayComment.click()
  await desk.getByRole('button', { name: 'Save the public settings' }).click()
  await desk.getByText('Public access saved').waitFor()
  const stored = () => world.request<NotebookPublication>(publication)
  // The result combines both saves: password and no downloads from the phone, comments from the
  // desktop. Flags are sent as booleans here but read back as 0 or 1.
  expect(await stored()).toMatchObject({ accessMode: 'password', hasSecret: true, allowDownload: 0, allowComment: 1 })

  // The role changes behind the open dialog. Saving only the number of people must keep viewer and
  // not restore editor.
  await world.request(invitation, { method: 'PATCH', body: { role: 'viewer' } })
  await desk.getByLabel('Most people').fill('5')
  await desk.getByRole('button', { name: 'Save the invitation' }).click()
  await desk.getByText('Invitation saved').waitFor()
  expect(await world.request(invitation)).toMatchObject({ role: 'viewer', maxUses: 5 })

  // The restriction stays, and the dialog shows it.
  await world.request(publication, { method: 'DELETE' })
  await mayComment.click()
  // Saving outdated settings must not reopen a publication that has been deleted in the meantime.
  await desk.getByRole('button', { name: 'Save the public settings' }).click()
  await desk.getByText('This link was closed meanwhile').waitFor()
  await desk.getByRole('button', { name: 'Turn on public access' }).waitFor()
  expect([(await stored()).isActive, await mayComment.isChecked()]).toEqual([false, false])

  await desk.getByRole('button', { name: 'Back' }).click()
  await desk.getByRole('button', { name: /^Permission/ }).click()
  // Choosing an option saves at once; there is no separate button to press.
  const choose = async (permission: string) => {
    await desk.getByRole('combobox', { name: /mei/ }).click()
    await desk.getByRole('option', { name: permission }).click()
  }
  const kept = { allowDownload: false, allowReshare: false }
  // The desktop still shows the rule with both rights allowed. Changing its permission to comment
  // must leave both at 0.
  await world.request(`${rules}/${user.id}`, { method: 'PUT', body: kept })
  await choose('Can comment')
  await desk.getByText('May not download').waitFor()
  const listed = () => world.request<NotebookPermissionOverrides>(rules)
  expect((await listed()).direct).toMatchObject([{ permission: 'comment', allowDownload: 0, allowReshare: 0 }])
  await world.request(`${rules}/${user.id}`, { method: 'DELETE' })
  // A choice made on a deleted rule must not create it again, so the list stays empty.
  await choose('Can edit')
  await desk.getByText('This rule was removed meanwhile').waitFor()
  expect((await listed()).direct).toEqual([])
})

it('prints a long note completely and without the surrounding interface, for guests and members', async () => {
  const folder = await create<Notebook>('/notebooks', { name: 'Paper' })
  const { id } = await note('Scroll', folder.id, Array.from({ length: 200 }, (_, line) => `Line ${line}.`).join('\n\n'))
  const { shareToken } = await create<{ shareToken: string }>('/shares', { noteId: id, permission: 'comment' })
  const settings = { accessMode: 'link', permission: 'read', allowDownload: true }
  const publication = `/notebooks/${folder.id}/publication`
  const { token } = await world.request<NotebookPublication>(publication, { method: 'PUT', body: settings })
  const member = await world.open()
  await member.locator(`[role=option][data-note-id="${id}"]`).click()
  await member.getByTitle('Split', { exact: true }).click()
  const pages = {
    share: await world.open({ signedIn: false, path: `/share/${shareToken}` }),
    notebook: await world.open({ signedIn: false, path: `/public/${token}` }),
    member,
  }
  for (const [name, page] of Object.entries(pages)) {
    const text = page.locator('.shared-note-content, .sorna-md-preview')
    // Printing before the last paragraph is rendered would give a shorter document.
    await text.getByText('Line 199.').waitFor()
    // latin1 turns each byte into one character, so the binary PDF can be searched. The \b keeps
    // "/Type /Pages", the page tree, out of the count.
    const sheets = (await page.pdf()).toString('latin1').match(/\/Type \/Page\b/g)
    expect(sheets?.length, name).toBeGreaterThan(5)
    // pdf() uses print styles by itself, but reading the text and measuring the width need them
    // switched on.
    await page.emulateMedia({ media: 'print' })
    const shown = await page.locator('body').innerText()
    // With whitespace collapsed, the anchors leave no room for interface text before or after the
    // note; only its title may precede it.
    expect(shown.replace(/\s+/g, ' '), name).toMatch(/^(Scroll )?Line 0\. .* Line 199\.$/)
    expect((await text.boundingBox())?.width, name).toBeGreaterThan(600)
  }

  // The loop left this page in print mode, where the surrounding interface is hidden.
  await member.emulateMedia({ media: 'screen' })
  await editor(member).click()
  await member.keyboard.type('Just typed. ')
  await member.keyboard.press('Control+p')
  // Nothing waits between typing and printing, so the frame must hold the newest words as well as
  // the last line.
  await member.locator('iframe[srcdoc*="Just typed."][srcdoc*="Line 199."]').waitFor({ state: 'attached' })
})
