/*
 * Checks in browser pages what happens to open notes and typed text when rights or passwords
 * change on the server. The tests share one world, so folders, notes and Vera's account stay from
 * test to test, and titles have to differ for the tree lookups to hit a single item. Rights are
 * changed through world.request while the page acts as the affected user, and the tests then wait
 * until the page or the stored notes agree. Both tests about typing start from writeTogether,
 * which returns only after the first sentence is on the server.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, User } from '@/api/records'
import { createWorld, editor, signIn, type World } from './world'

const vera = { username: 'vera', password: 'first-password' }

let world: World
let veraId: string
let notebook: Notebook
// The id from the registration becomes the subject of the permission changes later. The notes go
// into the first notebook of the list, so a new world has to contain at least one.
beforeAll(async () => {
  world = await createWorld()
  const { user } = await world.request<{ user: User }>('/auth/register', { method: 'POST', body: vera })
  veraId = user.id
  notebook = (await world.request<Notebook[]>('/notebooks'))[0]!
})
afterAll(() => world.close())

/** Opens a note of the administrator in which Vera is typing a sentence. */
async function writeTogether(title: string, contentFormat: string) {
  // The note starts empty, so the stored text can be compared exactly with what was typed.
  const body = { notebookId: notebook.id, title, content: '', contentText: '', contentFormat }
  const note = await world.request<Note>('/notes', { method: 'POST', body })
  const permissions = `/knowledge-tree/nodes/note:${note.id}/permissions`
  const give = (rolePreset: string) =>
    world.request(permissions, { method: 'PUT', body: { subject: veraId, rolePreset } })
  // The role is given before Vera signs in, so the note is in her tree when she looks for it.
  await give('editor')
  const page = await world.open({ signedIn: false })
  await signIn(page, vera)
  await page.getByRole('treeitem', { name: title }).click()
  await editor(page).click()
  await page.keyboard.type('Written together. ')
  // This request doesn't go through Vera's page, so it still works after she has lost her rights.
  // The trim removes the space typed after the full stop.
  const stored = async () => (await world.request<Note>(`/notes/${note.id}`)).contentText.trim()
  // The first sentence must be saved while Vera is still an editor. Otherwise a test could
  // withdraw the right before the first save, and the shared text would be unpredictable.
  await expect.poll(stored, { timeout: 15_000 }).toBe('Written together.')
  return { page, stored, give, take: () => world.request(`${permissions}/${veraId}`, { method: 'DELETE' }) }
}

const ownNotes = (page: Page) =>
  page.evaluate(async () => {
    // The code runs in the page and sends the token stored there, so the list is what the server
    // returns to the user signed in on that page.
    const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
    const notes: Note[] = await (await fetch('/api/notes', { headers })).json()
    return notes.map(({ contentText }) => contentText.trim())
  })

// The format is part of the title, so the second run doesn't find the note of the first.
it.each(['tiptap-json', 'markdown'])('keeps a sentence when write access is revoked (%s)', async (format) => {
  const { page, stored, give } = await writeTogether(`Read only from now on, ${format}`, format)
  // There is no wait after this, so the words may or may not be saved when the role changes.
  await page.keyboard.type('A sentence that ')
  await give('readonly')
  await page.keyboard.type('goes on')
  await page.getByText('What you wrote is kept in your personal space').waitFor()
  // Shared notes are updated with each keystroke.
  expect('Written together. A sentence that').toContain(await stored())
  // The kept copy has to hold the whole text, with the part written before the change. On an
  // array, toContain needs one element that equals the full string.
  await expect.poll(() => ownNotes(page)).toContain('Written together. A sentence that goes on')
  await expect.poll(() => editor(page).innerText()).not.toContain('goes on')
})

it('keeps a sentence when read access is revoked during typing', async () => {
  const { page, take } = await writeTogether('Gone from now on', 'tiptap-json')
  // Deleting the entry takes away reading too, so unlike in the test above there is no shared
  // version to fall back to.
  await take()
  await page.keyboard.type('The end.')
  await page.getByText('What you wrote is kept in your personal space').waitFor()
  await expect.poll(() => ownNotes(page)).toContain('Written together. The end.')
})

it('asks for the password when a link leads into a locked folder', async () => {
  const { id: notebookId } = await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Safe' } })
  const make = (fields: object) => world.request<Note>('/notes', { method: 'POST', body: fields })
  // The link needs the id of the letter, so the letter is created first. The password comes last,
  // when the notes are in place.
  const letter = await make({ title: 'Letter', notebookId, content: 'Dear Mia', contentFormat: 'markdown' })
  const link = { type: 'text', text: 'the letter', marks: [{ type: 'link', attrs: { href: `note:${letter.id}` } }] }
  const content = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: [link] }] })
  await make({ title: 'Drawer', notebookId: notebook.id, content, contentText: 'the letter' })
  const password = `/knowledge-tree/nodes/notebook:${notebookId}/password`
  await world.request(password, { method: 'PUT', body: { newPassword: 'tulip' } })

  const page = await world.open()
  await page.getByRole('treeitem', { name: 'Drawer' }).click()
  const target = editor(page).getByText('the letter')
  await target.hover()
  await page.getByText('may not be read').waitFor()
  await target.click()
  await page.getByRole('dialog', { name: 'Unlock "Safe"' }).waitFor()
  // Declining the password must leave the linking note open, since the same link is clicked again
  // below.
  await page.keyboard.press('Escape')
  expect(await editor(page).innerText()).toContain('the letter')
  await target.click()
  await page.getByRole('textbox', { name: 'Password' }).fill('tulip')
  await page.keyboard.press('Enter')
  await expect.poll(() => editor(page).innerText()).toContain('Dear Mia')
})

it('keeps a note open when the password of its folder is removed', async () => {
  const { id: notebookId } = await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Desk' } })
  const fields = { title: 'Draft', notebookId, content: 'Dear Ben', contentFormat: 'markdown' }
  await world.request<Note>('/notes', { method: 'POST', body: fields })
  const password = `/knowledge-tree/nodes/notebook:${notebookId}/password`
  await world.request(password, { method: 'PUT', body: { newPassword: 'tulip' } })

  const page = await world.open()
  const desk = page.getByRole('treeitem', { name: 'Desk' })
  await desk.click()
  await page.getByRole('textbox', { name: 'Password' }).fill('tulip')
  await page.keyboard.press('Enter')
  await page.getByRole('treeitem', { name: 'Draft' }).click()
  // The note has to be open before the password goes, as this is the state under test.
  await editor(page).getByText('Dear Ben').waitFor()
  await desk.click({ button: 'right' })
  await page.getByRole('menuitem', { name: /password/i }).click()
  await page.getByRole('textbox', { name: 'Current password' }).fill('tulip')
  const remove = page.getByRole('button', { name: 'Remove password' })
  await remove.click()
  await page.getByRole('button', { name: 'OK' }).click()
  // The button disappears when the removal is done. The text is then read once without polling, so
  // a note that was closed by the removal makes the test fail.
  await remove.waitFor({ state: 'detached' })
  expect(await editor(page).innerText()).toContain('Dear Ben')
})
