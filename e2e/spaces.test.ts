/*
 * Drives the app in a browser to check that notes survive a move to another space, and a package
 * export and import, with nothing lost or duplicated. Each test prepares data through direct
 * requests, acts through the page, then compares what the server holds. One world serves the three
 * tests, so data carries over: the second meets the team made by the first in a combobox, and the
 * third counts on the plain note list being empty at its start. They therefore have to run in the
 * order written.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 15_000 }
const make = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })

/** The server processes the request, but its response and that of the automatic retry are lost. */
function loseAnswers(page: Page, address: string): Promise<void> {
  // This function runs inside the page, where the test's variables don't exist, so the address is
  // handed over as an argument. The replaced fetch lasts until the page is reloaded or left.
  return page.evaluate((address) => {
    const ask = window.fetch
    let left = 3
    window.fetch = async (asked, request) => {
      // The real request is awaited first, so the server has done its work before the page sees an
      // error. The first three matching POST requests fail this way; a fourth gets its answer.
      const answer = await ask(asked, request)
      if (left === 0 || request?.method !== 'POST' || !String(asked).includes(address)) return answer
      left -= 1
      throw new TypeError('Failed to fetch')
    }
  }, address)
}

it('moves a note to a team including the latest text', async () => {
  const team = await make<{ id: string }>('/workspaces', { name: 'Garden club' })
  await make('/notebooks', { name: 'Beds', workspaceId: team.id })
  const { page } = await openNewNote(world, 'Seeds', 'markdown')
  await editor(page).click()
  await page.keyboard.type('Tomatoes go to the south wall.')
  // No wait for a save comes between typing and moving, so the move itself has to take the last
  // keystrokes along.
  await page.getByRole('button', { name: 'Spaces' }).click()
  await page.getByRole('menuitem', { name: /Transfer across spaces/ }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('checkbox', { name: /Seeds/ }).click()
  await dialog.getByText('Move safely').click()
  await dialog.getByRole('button', { name: 'Check' }).click()
  await dialog.getByRole('button', { name: 'Move now' }).click()
  // The confirmation is a second dialog with a button of the same name, hence the last one.
  await page.getByRole('dialog').last().getByRole('button', { name: 'Move now' }).click()
  await dialog.getByText('Notes created: 1').waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Spaces' }).waitFor()
  const [moved] = await world.request<NoteListItem[]>(`/notes?workspaceId=${team.id}`)
  expect((await world.request<Note>(`/notes/${moved?.id}`)).content).toBe('Tomatoes go to the south wall.')
  // The empty list tells a move from a copy.
  expect(await world.request<NoteListItem[]>('/notes')).toEqual([])
})

it('moves and imports once, and confirms it, despite lost responses', async () => {
  const team = await make<{ id: string }>('/workspaces', { name: 'Bad line' })
  await make('/notebooks', { name: 'Shelf', workspaceId: team.id })
  await make('/notes', { title: 'Seeds', contentFormat: 'markdown' })
  const page = await world.open()
  await page.getByRole('button', { name: 'Spaces' }).click()
  await page.getByRole('menuitem', { name: /Transfer across spaces/ }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('checkbox', { name: /Seeds/ }).click()
  await dialog.getByText('Move safely').click()
  await dialog.getByRole('combobox').filter({ hasText: 'Garden club' }).click()
  await page.getByRole('option', { name: 'Bad line' }).click()
  await dialog.getByRole('button', { name: 'Check' }).click()
  await dialog.getByRole('button', { name: 'Move now' }).click()
  await loseAnswers(page, '/note-transfers')
  await page.getByRole('dialog').last().getByRole('button', { name: 'Move now' }).click()
  await dialog.getByText('Notes created: 1').waitFor()
  expect(await world.request<NoteListItem[]>(`/notes?workspaceId=${team.id}`)).toHaveLength(1)
  expect(await world.request<NoteListItem[]>('/notes')).toEqual([])
})

it('exports a space as a package, imports it as a second space, and undoes the import', async () => {
  const folder = await make<Notebook>('/notebooks', { name: 'House' })
  await make('/notes', { notebookId: folder.id, title: 'Rent', contentFormat: 'markdown' })
  const page = await world.open()
  await page.getByRole('button', { name: 'Settings' }).click()
  await page
    .getByRole('button', { name: 'Data', exact: true })
    .or(page.getByRole('tab', { name: 'Data' }))
    .first()
    .click()
  // Listening starts before the click, because a download that begins before anyone listens would
  // be missed.
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Sorna package' }).click()
  const file = await (await download).path()

  await page.getByRole('tab', { name: 'Import' }).click()
  await page.getByText('Sorna package', { exact: true }).click()
  await page.locator('#sorna-package-import-input').setInputFiles(file)
  await page.getByText('House (2)').waitFor()
  await loseAnswers(page, '/import-batches/package')
  await page.getByRole('button', { name: 'Confirm independent copy' }).click()
  await page.getByRole('button', { name: 'Undo this import' }).waitFor()
  const titles = async () => (await world.request<NoteListItem[]>('/notes')).map(({ title }) => title)
  // One title is the original and one the copy. A repeated request that imported again would add a
  // third.
  expect(await titles()).toEqual(['Rent', 'Rent'])

  await page.getByRole('button', { name: 'Undo this import' }).click()
  // Names match as substrings by default, so without exact this would match "Undo this import" as
  // well.
  await page.getByRole('button', { name: 'Undo', exact: true }).click()
  await page.getByText('This import has been undone').waitFor()
  await expect.poll(titles, patient).toEqual(['Rent'])
})
