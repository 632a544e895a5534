/*
 * Checks that entries land in the intended space and that people who share a folder see each
 * other's changes. The tests create their data through make, act in the pages, and read the result
 * back from the server, which shows where something was stored and not just what a page displays.
 * In the second test two people have the same note open, and neither page is reloaded, so changes
 * have to reach the other one by themselves.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, User } from '@/api/records'
import type { DiaryTimeline } from '@/api/routes/diary'
import { createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const make = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })

async function enter(page: Page, space: string) {
  // The button's name goes on with text that varies, so only its beginning is compared.
  await page.getByRole('button', { name: /^Workspace:/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: space }).first().click()
}

it('keeps a personal moment out of the team space that is open', async () => {
  const team = await make<{ id: string }>('/workspaces', { name: 'Garden club' })
  // This entry is the marker for the view. It has to appear in the journal of the team and
  // disappear in the personal one.
  await make(`/diary?workspaceId=${team.id}`, { contentText: 'The club meets at five.' })
  const page = await world.open()
  await enter(page, 'Garden club')
  await page.getByRole('button', { name: 'Daily records', exact: true }).click()
  await page.getByRole('button', { name: "Today's journal" }).click()
  await page.getByText('The club meets at five.').waitFor()
  await page.getByRole('button', { name: 'Personal journal' }).click()
  // The view must have changed before anything is recorded. The team space itself stays open,
  // which is the case where a moment could end up in the wrong place.
  await page.getByText('The club meets at five.').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Record a moment' }).click()
  await page.getByPlaceholder("What's on your mind...").fill('I would rather stay at home.')
  await page.getByRole('button', { name: 'Post', exact: true }).click()
  await page.getByRole('article').getByText('I would rather stay at home.').waitFor()
  // Without a workspace in the query, the timeline is the personal one. Both lists are compared in
  // full, so a moment stored in both places would fail as well.
  const textsIn = async (query: string) =>
    (await world.request<DiaryTimeline>(`/diary/timeline${query}`)).items.map(({ contentText }) => contentText)
  expect(await textsIn(`?workspaceId=${team.id}`)).toEqual(['The club meets at five.'])
  expect(await textsIn('')).toEqual(['I would rather stay at home.'])
})

it('offers notes and tags of the shared space to its editors, and shows changes to the owner at once', async () => {
  const account = { username: 'lin', password: 'secret-password' }
  const { user } = await make<{ user: User }>('/auth/register', account)
  const travel = await make<Notebook>('/notebooks', { name: 'Travel' })
  // The membership is for the folder, and it gives access to both notes inside it.
  await make(`/notebooks/${travel.id}/members`, { userId: user.id, role: 'editor' })
  const route = await make<Note>('/notes', { title: 'Route', notebookId: travel.id, contentFormat: 'markdown' })
  const hotels = await make<Note>('/notes', { title: 'Hotels', notebookId: travel.id, contentFormat: 'markdown' })
  const owner = await world.open()
  const guest = await world.open({ signedIn: false })
  await signIn(guest, account)
  // The owner opens the note before the tag exists, so the tag can't come from the first loading.
  for (const page of [owner, guest]) await page.getByRole('treeitem', { name: 'Route' }).click()

  const tags = guest.getByRole('combobox', { name: 'Add tag' })
  await tags.fill('mountains')
  await tags.press('Enter')
  await owner.getByTitle('mountains').first().waitFor()
  // The guest has just added a tag to the open note, so a count of 0 means that the button is not
  // offered, not that the note is still loading.
  expect(await guest.getByRole('button', { name: 'Favorite', exact: true }).count()).toBe(0)

  await editor(guest).click()
  // The typed letters match the beginning of Hotels in lower case. The offer to create a note
  // appears as well, but Enter has to choose the existing one, which the stored id confirms.
  await guest.keyboard.type('[[hot')
  await guest.getByRole('option', { name: 'Create "hot"' }).waitFor()
  await guest.keyboard.press('Enter')
  await guest.getByRole('option', { name: 'Link the whole note' }).click()
  // The compared text stops after the id, so whatever follows it inside the link doesn't matter.
  await expect
    .poll(async () => (await world.request<Note>(`/notes/${route.id}`)).content)
    .toContain(`[[note:${hotels.id}`)
  for (const page of [owner, guest]) await page.context().close()
})
